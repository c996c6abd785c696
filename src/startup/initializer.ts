import type { PlainObject } from '../kernel/checks';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import type { Pending } from '../kernel/promises';
import type { DomElementsRestorer } from './dom-elements-restorer';
import { logStep } from './steps';

/** What the start needs of a loaded map application. `Api` is what it offers to customization scripts. */
export interface ApplicationContext<Api> {
  /** Opens the workspace with which the configuration starts; ready when the map can be used. */
  readonly webgisApplication: { run(): void; getReadyPromise(): Promise<unknown> };
  /** Builds all that the user works with. The first tile needs none of it, so it comes behind the workspace. */
  addControls(): Promise<unknown>;
  readonly jzt: { readonly version: Api };
  readonly offline?:
    | { readonly dbManager?: { closeAllDatabases(): Promise<unknown> } | undefined }
    | undefined;
}

export interface InitializerInputs<Api> {
  /** The page's own. */
  readonly lifetime: Lifetime;
  readonly domElementsRestorer: Pick<DomElementsRestorer, 'restore'>;
  readonly loadApplication: (document: PlainObject, lifetime: Lifetime) => Promise<ApplicationContext<Api>>;
  /** Starts the registered customization scripts; answers a promise for each. */
  readonly startCustomization: (version: Api) => Pending<readonly Promise<unknown>[]>;
}

const logger = getLogger('Initializer');

/** Milliseconds that a finished map waits for the callbacks of customization scripts. */
const scriptPatience = 30_000;

/** Turns a configuration document into the running map application, in place of the one before. */
export class Initializer<Api> {
  private current: { readonly lifetime: Lifetime; readonly context?: ApplicationContext<Api> } | undefined;

  constructor(private readonly inputs: InitializerInputs<Api>) {}

  /** Whether there is a map to go back to. A load that fails leaves none: the former one has made room for it. */
  readonly isMapRunning = (): boolean => this.current?.lifetime.hasEnded === false;

  readonly initialize = async (document: PlainObject): Promise<void> => {
    // Models keep what they derive in the document's records.
    const asItCame = structuredClone(document);
    await logStep(logger, 'Ending the former map application', this.endCurrent);
    this.inputs.domElementsRestorer.restore();
    const lifetime = this.inputs.lifetime.child();
    try {
      await this.open(document, lifetime);
    } catch (error) {
      lifetime.end();
      throw error;
    } finally {
      // Nothing depends on the check, so the first tile does not wait for it.
      warnOfFaults(asItCame).catch(logFailure(logger, 'Checking the configuration'));
    }
  };

  private async open(document: PlainObject, lifetime: Lifetime): Promise<void> {
    const { loadApplication, startCustomization } = this.inputs;
    this.current = { lifetime };
    const context = await logStep(logger, 'Building the map application', () =>
      loadApplication(document, lifetime),
    );
    this.current = { lifetime, context };
    await logStep(logger, 'Opening the workspace', () => {
      context.webgisApplication.run();
      return context.webgisApplication.getReadyPromise();
    });
    await logStep(logger, 'Building the controls', context.addControls);
    await logStep(logger, 'Running the customization scripts', async () =>
      waitForScripts(await startCustomization(context.jzt.version), lifetime),
    );
  }

  /** Its databases must be closed before the next one opens them. */
  private readonly endCurrent = async (): Promise<void> => {
    const { current } = this;
    this.current = undefined;
    current?.lifetime.end();
    await current?.context?.offline?.dbManager?.closeAllDatabases();
  };
}

/** Only a warning: many documents in use have small faults that harm nothing. */
async function warnOfFaults(document: PlainObject): Promise<void> {
  const { validateConfiguration } = await import('../model/schema');
  const faults = validateConfiguration(document);
  if (faults.length === 0) return;
  logger.warn(
    'InvalidArgument: The provided configuration either has not been provided or has an invalid format',
    faults,
  );
}

/** A callback that fails in time fails the load. One that takes too long goes on beside the user. */
function waitForScripts(callbacks: readonly Promise<unknown>[], lifetime: Lifetime): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const answered = Promise.all(callbacks);
    const stopWaiting = lifetime.timeout(() => {
      logger.warn(`A customization script has not answered within ${scriptPatience} ms`);
      answered.catch(logFailure(logger, 'A customization script'));
      resolve(undefined);
    }, scriptPatience);
    answered.then(resolve, reject).then(stopWaiting);
  });
}
