/*
 * Starts the application in two steps, each kept as a promise that others can wait for.
 * `initialize` begins to read the raw asset; `run` waits for that and then hands the starting
 * workspace to the active workspace handle. `initialize` has to be called before `run`, or else
 * the ready promise rejects. The handle and the workspaces are given out only after the second
 * step has succeeded.
 */
import { getLogger, logFailure } from '../kernel/logging';
import type { WorkspaceModel } from '../model/application/workspaces';
import type { AssetsRepository } from '../model/document/assets-repository';
import type { ModelManager } from '../model/document/model-manager';
import type { ActiveWorkspaceHandle } from './active-workspace';

const logger = getLogger('WebGISApplication');

/**
 * This throws at once and returns no rejected promise, so a `catch` chained to a getter's result
 * doesn't see it.
 */
const notInitialized = (which: string): never => {
  throw new Error(`No ${which} promise pending yet. WebGIS framework has not been initialized.`);
};

/** One configuration load: reads the document's workspaces and opens the one that it starts with. */
export class WebGISApplication {
  private initPromise: Promise<this> | undefined;
  private readyPromise: Promise<this> | undefined;
  private appName: string | undefined;
  private workspaceIds: readonly string[] = [];

  constructor(
    private readonly activeWorkspaceHandle: ActiveWorkspaceHandle,
    private readonly modelManager: Pick<ModelManager, 'getModel' | 'getModelByAlias'>,
    private readonly assetsRepository: Pick<AssetsRepository, 'getRawAsset'>,
  ) {}

  readonly initialize = (): void => {
    this.initPromise = this.readStore();
    // The handler hangs on a branch of its own, which keeps a failure from going unhandled. The
    // field holds the original promise, which still rejects for whoever awaits it.
    this.initPromise.catch(logFailure(logger, 'Reading the configuration'));
  };

  readonly run = (): void => {
    this.readyPromise = this.openStartingWorkspace();
    this.readyPromise.catch(logFailure(logger, 'Opening the starting workspace'));
  };

  readonly getInitPromise = (): Promise<this> => this.initPromise ?? notInitialized('init');

  readonly getReadyPromise = (): Promise<this> => this.readyPromise ?? notInitialized('ready');

  readonly getActiveWorkspaceHandle = (): Promise<ActiveWorkspaceHandle> =>
    this.getReadyPromise().then(() => this.activeWorkspaceHandle);

  /**
   * The models come in the order of the ids, and one that fails to load rejects the whole list.
   */
  readonly getWorkspaces = (): Promise<WorkspaceModel[]> =>
    this.getReadyPromise().then(() => Promise.all(this.workspaceIds.map(this.getWorkspace)));

  /** Known once the configuration has been read. */
  readonly getAppName = (): string | undefined => this.appName;

  private readonly getWorkspace = (id: string): Promise<WorkspaceModel> =>
    this.modelManager.getModel('workspace', id);

  private async readStore(): Promise<this> {
    const { workspace, appName } = await this.assetsRepository.getRawAsset();
    // Only the ids are kept here; the models are asked for when `getWorkspaces` is called.
    this.workspaceIds = Object.keys(workspace as object);
    this.appName = appName as string | undefined;
    return this;
  }

  private async openStartingWorkspace(): Promise<this> {
    await this.getInitPromise();
    const workspace = await this.modelManager.getModelByAlias('workspace', 'startingWorkspaceId');
    // The handle gets the workspace before the camera is checked, so it has been set even when the
    // ready promise then rejects.
    await this.activeWorkspaceHandle.setWorkspace(workspace);
    const { main: camera } = await workspace.getActiveCameraPositions();
    // A missing main camera and a camera without a display CRS end in the same error, since
    // `camera?.` yields undefined for the first.
    if (!(await camera?.getDisplayCRS())) {
      throw new Error(
        'There is no map to show: the workspace needs an active camera position with a displayCRS',
      );
    }
    logger.info('WebGIS framework initialized');
    return this;
  }
}
