/*
 * Builds the events by which scripts hear about feature information and about changes of the
 * selection. `createEvent` does what they have in common: it checks the functions, hands out
 * tokens and drops answers that nobody should hear any more. Each event adds a `Listen` function,
 * which hooks a receiver to its source and turns what happens into `succeed` or `fail`. For
 * feature information the script's answer goes back to the dispatcher, whereas the selection
 * ignores it.
 */
import type { FeatureReference } from '../../data';
import type { Feature } from '../../geo';
import type { FeatureInfoResultsCollection } from '../../interaction/feature-info';
import { checkThat } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { IdGen } from '../../kernel/ids';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger } from '../../kernel/logging';
import { CallbackExecutor } from '../callbacks';
import type { AnsweredSource, ApiEvent, EventsApi } from '../contract/events';
import type { ApiFeature } from '../contract/geojson';
import type { GeoJsonOutput } from '../geojson-output';
import type { ApiRooms, ApiSharedParts } from '../inputs';
import { createMember } from '../members';
import { errbackRule, mandatory, omissible, textForm } from '../operations';

interface FoundFeatures {
  features: ApiFeature[];
}

/** One registration's functions. Both operations answer what the script does, and never fail. */
interface Receiver<Results, Details> {
  /** A failure to get the results is told instead. */
  succeed(results: Promise<Results>, details: Details): Promise<unknown>;
  fail(message: string, details: Details): unknown;
}

/** Begins to listen for one registration, and answers what ends that. */
type Listen<Results, Details> = (receiver: Receiver<Results, Details>) => () => void;

const checkCallback = mandatory('callback function is mandatory');
const checkErrback = omissible(errbackRule);

/**
 * `Details` go along with success and failure alike, while `Results` exist only on success.
 */
function createEvent<Results extends object, Details extends object = object>(
  title: string,
  loggerName: string,
  lifetime: Lifetime,
  listen: Listen<Results, Details>,
): ApiEvent<Details & Results, Details> {
  const { fireSuccessCallback, fireErrorCallback } = new CallbackExecutor(getLogger(loggerName));
  // From token to what ends the listening. An entry's presence is also what makes a registration
  // count as heard.
  const stops = new Map<string, () => void>();

  return createMember(title, {
    register(callback: unknown, errback?: unknown): string {
      checkCallback(callback);
      checkErrback(errback);
      const token = IdGen();
      // An event may be on its way when the registration ends.
      const isHeard = () => stops.has(token) && !lifetime.hasEnded;
      // Answers false once the registration has ended, which claims nothing. The details are
      // copied, so each answer is an object of its own.
      const fail = (message: string, details: Details) =>
        isHeard() && fireErrorCallback(errback, { ...details }, message);
      // The failure handler is the second argument of `then` and not a later `catch`, so it takes
      // only failures to get the results, never one from telling them.
      const succeed = (pending: Promise<Results>, details: Details) =>
        pending.then(
          (results) => isHeard() && fireSuccessCallback(callback, { ...details, ...results }),
          (failure) => fail(errorText(failure), details),
        );
      stops.set(token, listen({ succeed, fail }));
      return token;
    },

    unregister(token: string): void {
      checkThat(typeof token === 'string', 'token must be a string');
      const stop = stops.get(token);
      // A token works once: after `unregister` it is unknown, and a second call throws.
      checkThat(stop !== undefined, 'token must be a string returned by the register method');
      // From here on, answers still on their way are dropped, even if their conversion finishes
      // later.
      stops.delete(token);
      stop();
    },
  });
}

export function createEventsApi(
  { data, map, lifetime }: Pick<ApiRooms, 'data' | 'map' | 'lifetime'>,
  { featureInfoEventDispatcher }: Pick<ApiSharedParts, 'featureInfoEventDispatcher'>,
  toGeoJson: GeoJsonOutput,
): EventsApi {
  /** A truthy answer keeps the panel closed. */
  const onFeatureInfo = (listener: (results: FeatureInfoResultsCollection) => unknown) =>
    lifetime.hear(featureInfoEventDispatcher, 'featureInfoCompleted', listener);
  const output = async (features: readonly Feature[]) => ({ features: await toGeoJson(features) });

  const completed = createEvent<FoundFeatures, AnsweredSource>(
    'featureInfo.completed',
    'FeatureInfoCompleted',
    lifetime,
    ({ succeed, fail }) =>
      onFeatureInfo((results) => {
        // Made within the listener, so it is new for each event and each registration, and joins
        // the answers of all sources to one tap.
        const datasetId = IdGen();
        const answers = results.map(({ moniker, features, success, error }, index) => {
          // `isFinal` goes by the place in the list and not by time: of four sources, index 3 is
          // final, yet if it failed it can be told before the others are converted.
          const source = { id: moniker, isFinal: index === results.length - 1, datasetId };
          return success ? succeed(output(features), source) : fail(errorText(error), source);
        });
        // Only the last source's answer decides about the panel. Without any sources this is
        // undefined, and the panel is not held back.
        return answers.at(-1);
      }),
  );

  // Converts all sources side by side. If one conversion fails, the whole answer does, and the
  // script gets that one message.
  const outputAll = async (results: FeatureInfoResultsCollection) => ({
    datasets: await Promise.all(
      results.map(async ({ moniker, features }) => ({ id: moniker, features: await toGeoJson(features) })),
    ),
  });
  // Tells everything or nothing: one failed source withholds the features of the others. The
  // message has a line for each source, empty for those that succeeded, so a failure in the second
  // of three gives "\n", its text and "\n".
  const allCompleted = createEvent<Awaited<ReturnType<typeof outputAll>>>(
    'featureInfo.allCompleted',
    'FeatureInfoAllCompleted',
    lifetime,
    ({ succeed, fail }) =>
      onFeatureInfo((results) =>
        results.every(({ success }) => success)
          ? succeed(outputAll(results), {})
          : fail(results.map(({ success, error }) => (success ? '' : textForm(error))).join('\n'), {}),
      ),
  );

  // The selection holds only references, so the features are fetched from the map first. A failure
  // here rejects the promise and thus reaches the errback.
  async function outputDrawn(references: readonly FeatureReference[]) {
    const { featuresProvider } = await map.getContext();
    return output(await featuresProvider.filterFeaturesByReferences(references));
  }
  const selectionEvent = (event: 'entries-added' | 'entries-removed') =>
    createEvent<FoundFeatures>('feature.selected', 'FeaturesSelected', lifetime, ({ succeed }) =>
      // The selection waits for its listeners, but must not for a script.
      lifetime.on(data.selectedFeaturesHandle, event, (_event, references) => {
        // The braces keep the promise from being returned. It needs no `catch`, since `succeed`
        // turns a failure into a call of the errback.
        succeed(outputDrawn(references), {});
      }),
    );

  return {
    featureInfo: { isNamespace: true, completed, allCompleted },
    feature: { selected: selectionEvent('entries-added'), unselected: selectionEvent('entries-removed') },
  };
}
