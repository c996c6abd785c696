import type { PlainObject } from '../kernel/checks';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import { validateConfiguration } from '../model/schema';
import type { DomElementsRestorer } from './dom-elements-restorer';
import { logStep } from './steps';

/** What the start needs of a loaded map application. `Api` is what it offers to customization scripts. */
export interface ApplicationContext<Api> {
  /** Opens the workspace with which the configuration starts; ready when the map can be used. */
  readonly webgisApplication: { run(): void; getReadyPromise(): Promise<unknown> };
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
  readonly startCustomization: (version: Api) => readonly Promise<unknown>[];
}

const logger = getLogger('Initializer');

/** Turns a configuration document into the running map application, in place of the one before. */
export class Initializer<Api> {
  private current: { readonly lifetime: Lifetime; readonly context?: ApplicationContext<Api> } | undefined;

  constructor(private readonly inputs: InitializerInputs<Api>) {}

  readonly initialize = async (document: PlainObject): Promise<void> => {
    const { domElementsRestorer, loadApplication, startCustomization } = this.inputs;
    const faults = validateConfiguration(document);
    if (faults.length > 0) {
      // The load goes on: many documents in use have small faults that harm nothing.
      logger.warn(
        'InvalidArgument: The provided configuration either has not been provided or has an invalid format',
        faults,
      );
    }
    await logStep(logger, 'Ending the former map application', this.endCurrent);
    domElementsRestorer.restore();
    const lifetime = this.inputs.lifetime.child();
    this.current = { lifetime };
    const context = await logStep(logger, 'Building the map application', () =>
      loadApplication(document, lifetime),
    );
    this.current = { lifetime, context };
    await logStep(logger, 'Opening the workspace', () => {
      context.webgisApplication.run();
      return context.webgisApplication.getReadyPromise();
    });
    await logStep(logger, 'Running the customization scripts', () =>
      Promise.all(startCustomization(context.jzt.version)),
    );
  };

  /** Its databases must be closed before the next one opens them. */
  private readonly endCurrent = async (): Promise<void> => {
    const { current } = this;
    this.current = undefined;
    current?.lifetime.end();
    await current?.context?.offline?.dbManager?.closeAllDatabases();
  };
}
