import { checkThat, isObject } from '../../kernel/checks';
import { EventDispatcher } from '../../kernel/events';
import { getLogger, logFailure } from '../../kernel/logging';
import type { FeatureEvent } from '../../map';
import type { DatasetModelBase } from '../../model/sources/composed-sources';
import type { Workspace } from '../../workspace';
import type { Control, ControlInputs } from '../control';
import { ModeFilter } from '../modes/mode-streams';
import { FeatureInfoCompletedEventListener, type FeatureShower, type LayerNamer } from './completion';
import { FailureAlert } from './failure-alert';
import { FeatureInfoRecordsetsProvider, type FeatureInfoResultsCollection, readSources } from './request';

export type { FeatureInfoCompletedEventListener, FoundFeatures } from './completion';
export type { FeatureInfoResult, FeatureInfoResultsCollection } from './request';

export interface FeatureInfoPanel {
  readonly featureAttributesController: FeatureShower;
  getLayout(): string;
}

export type FeatureInfo = ReturnType<typeof createFeatureInfo>;

const logger = getLogger('FeatureInfo');

/** Lets a tap ask all displayed layers what stands there, and shows their answers in the panel. */
export function createFeatureInfo(
  { shell, services, workspace, data, map, modes, lifetime }: ControlInputs,
  panel: FeatureInfoPanel,
) {
  const { featureInfoModeController } = modes;
  const featureInfoModeFilter = ModeFilter(modes.activeMapSubmodeHandle, 'featureInfo', lifetime);
  const featureInfoRecordsetsProvider = new FeatureInfoRecordsetsProvider(map, data);
  const nameLayer: LayerNamer = (dataset) => nameInLegend(dataset, workspace).catch(() => undefined);
  const featureInfoCompletedEventListener = new FeatureInfoCompletedEventListener({
    featureTypeMetadataProvider: services.featureTypeMetadataProvider,
    featureSourceDescriptionProvider: data.featureSourceDescriptionProvider,
    featureAttributesController: panel.featureAttributesController,
    nameLayer,
  });
  const failureAlert = new FailureAlert({ shell, nameLayer, lifetime });
  const featureInfoEventDispatcher = new EventDispatcher<{
    featureInfoCompleted: FeatureInfoResultsCollection;
  }>();

  /** Scripts hear the answers to every tap; the panel shows only those to the last one. */
  let latestTap: { results?: FeatureInfoResultsCollection } = {};
  /** Of the taps of the user who is signed in. The map lives on behind the sign-in screen. */
  let session = lifetime.child();
  lifetime.subscribe(shell.signOutController.signOutStream, () => {
    session.end();
    session = lifetime.child();
    latestTap = {};
    failureAlert.hide();
  });

  async function ask({ feature, position, metadata }: FeatureEvent): Promise<void> {
    checkThat(isObject(feature), 'feature must be an object');
    checkThat(isObject(position), 'position must be an object');
    const tap: typeof latestTap = {};
    latestTap = tap;
    const askedIn = session;
    failureAlert.hide();
    const sources = await featureInfoRecordsetsProvider.getFeatureInfoRecordsets(feature, position, metadata);
    if (askedIn.hasEnded) return;
    tap.results = await readSources(sources, askedIn);
    await featureInfoEventDispatcher.fireEvent('featureInfoCompleted', tap.results);
  }

  async function show(results: FeatureInfoResultsCollection): Promise<void> {
    if (results !== latestTap.results) return;
    const leftOut = await featureInfoCompletedEventListener.perform(results).catch((error) => {
      logger.error('The found features cannot be shown', error);
      return results.filter(({ features }) => features.length > 0);
    });
    const isShown = panel.getLayout() !== 'hidden';
    // The sub-mode follows the panel, so that the back button leaves the app when there is nothing to close.
    await featureInfoModeController.setMode(isShown ? 'featureInfoSelected' : 'none');
    if (results !== latestTap.results) return;
    await failureAlert.tell(
      results.filter((result) => !result.success || leftOut.includes(result)),
      isShown,
    );
  }
  featureInfoEventDispatcher.setDefaultEventListener('featureInfoCompleted', featureInfoModeFilter(show));

  const control = {
    tap: featureInfoModeFilter((event: FeatureEvent) =>
      ask(event).catch(logFailure(logger, 'Answering a tap')),
    ),
    mapSubmodes: {
      featureInfo: [
        { deactivate: () => featureInfoModeController.setMode('none') },
        { deactivate: failureAlert.hide },
      ],
    },
  } as const satisfies Control;
  return {
    ...control,
    /** A listener that answers something truthy keeps the panel as it is. */
    featureInfoEventDispatcher,
    /** Shows any features in the panel, whatever the mode. */
    featureInfoCompletedEventListener,
  };
}

/** Nothing for a dataset that no entry shows, such as that of a search. */
async function nameInLegend(dataset: DatasetModelBase, { activeLegendHandleMain, nameProvider }: Workspace) {
  const entries = await activeLegendHandleMain.getFlattenedLegendEntries();
  const datasets = await Promise.all(entries.map((entry) => entry.getDataset().catch(() => undefined)));
  const id = dataset.getId();
  const entry = entries[datasets.findIndex((shown) => shown === dataset || (id && shown?.getId() === id))];
  return entry && nameProvider.getName(entry);
}
