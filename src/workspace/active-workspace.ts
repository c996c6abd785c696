import { checkThat, hasMethod, isObject } from '../kernel/checks';
import type { ActiveModelHandleLike } from '../kernel/contracts';
import { AnnouncingSource } from '../kernel/events';
import { ownMember } from '../kernel/objects';
import { createDeferred, type Deferred } from '../kernel/promises';
import type { SearchModel } from '../model/application/searches';
import type { WorkspaceModel } from '../model/application/workspaces';
import type { ModelProvider } from '../model/document/model-manager';
import { flattenLegendEntries, type LegendModelBase } from '../model/legends/legends';
import type { ActiveCameraPositionHandle } from './active-camera';
import type { ActiveLegendHandle } from './active-legend';
import type { MapCompositionChangeController } from './map-composition-change';

/** The handles of one kind by their names; a workspace names the model for each. */
export type HandleMap<H> = Readonly<Record<string, H>>;

interface Loadable<M> {
  loadModel(model: M): unknown;
}

export type SearchHandle = Loadable<SearchModel>;

function checkGiven(name: string, value: unknown, rule: string): void {
  if (value === null) throw new Error(`ArgumentNull: ${name} is null.`);
  checkThat(isObject(value), rule);
}

/** Holds the running workspace and loads what is active in it into the handles of the same names. */
export class ActiveWorkspaceHandle extends AnnouncingSource<{
  workspaceChanged: { readonly model: WorkspaceModel };
}> {
  private readonly firstLoad = createDeferred();
  private workspace: WorkspaceModel | undefined;
  /** The one that the handles hold. */
  private loaded: WorkspaceModel | undefined;
  private latestLoad: Deferred<undefined> | undefined;

  constructor(
    private readonly activeLegendHandles: HandleMap<ActiveLegendHandle>,
    private readonly activeCameraPositionHandles: HandleMap<ActiveCameraPositionHandle>,
    private readonly activeSearchHandles: HandleMap<SearchHandle>,
    private readonly modelManager: ModelProvider,
    private readonly mapCompositionChangeController: Pick<MapCompositionChangeController, 'wrap'>,
    private readonly activeElevationHandles?: HandleMap<ActiveModelHandleLike<unknown>>,
    private readonly activeModelHandles?: HandleMap<ActiveModelHandleLike<unknown>>,
  ) {
    super('ActiveWorkspaceHandle');
    const collaborators = {
      activeLegendHandles,
      activeCameraPositionHandles,
      modelManager,
      mapCompositionChangeController,
    };
    for (const [name, value] of Object.entries(collaborators)) {
      checkGiven(name, value, `${name} is not an object`);
    }
  }

  /** Done when the map has been drawn with the whole workspace, or when a later one has overtaken it. */
  readonly setWorkspace = (workspaceModel: WorkspaceModel): Promise<void> => {
    checkGiven('workspaceModel', workspaceModel, 'Invalid workspaceModel provided.');
    this.workspace = workspaceModel;
    this.firstLoad.resolve();
    return this.load(workspaceModel);
  };

  readonly getWorkspace = async (): Promise<WorkspaceModel> => {
    await this.firstLoad.promise;
    return this.workspace!;
  };

  readonly getActiveLegendHandles = async () => this.activeLegendHandles;
  readonly getActiveCameraPositionHandles = async () => this.activeCameraPositionHandles;
  readonly getActiveSearchHandles = async () => this.activeSearchHandles;
  readonly getActiveElevationHandles = async () => this.activeElevationHandles;
  readonly getActiveModelHandles = async () => this.activeModelHandles;

  private async load(model: WorkspaceModel): Promise<void> {
    this.logger.debug('setWorkspace [START]');
    const [earlier, overtaken] = [this.latestLoad, createDeferred<undefined>()];
    this.latestLoad = overtaken;
    const isLatest = (): boolean => this.latestLoad === overtaken;
    try {
      await this.mapCompositionChangeController.wrap(async () => {
        // The earlier change ends inside this one: a slow workspace does not keep the map from the next.
        earlier?.resolve(undefined);
        const loads = await Promise.race([this.prepare(model), overtaken.promise]);
        if (loads === undefined || !isLatest()) return;
        this.loaded = model;
        await Promise.all(loads.map((load) => load()));
      });
    } catch (error) {
      if (isLatest()) this.workspace = this.loaded ?? model;
      throw error;
    }
    if (this.loaded === model) this.announce('workspaceChanged', { model });
    this.logger.debug('setWorkspace [STOP]');
  }

  /** Nothing is loaded before all is there: a workspace that cannot be had leaves the handles as they are. */
  private async prepare(workspace: WorkspaceModel): Promise<(() => unknown)[]> {
    const loads = await Promise.all([
      prepareLoads(getLegends(workspace), this.activeLegendHandles),
      prepareLoads(workspace.getActiveCameraPositions(), this.activeCameraPositionHandles),
      prepareLoads(this.getSearches(workspace), this.activeSearchHandles),
      prepareLoads(workspace.getActiveElevations(), this.activeElevationHandles),
      prepareLoads(workspace.getActiveModels(), this.activeModelHandles),
    ]);
    return loads.flat();
  }

  private async getSearches(workspace: WorkspaceModel): Promise<Record<string, SearchModel>> {
    const searches = Object.entries(await workspace.getActiveSearches()).map(async ([name, searchables]) => [
      name,
      await this.modelManager.getModel('search', searchables),
    ]);
    return Object.fromEntries(await Promise.all(searches));
  }
}

/** The active legends. Their members are made here already: a legend that lacks one fails now, not on the map. */
async function getLegends(workspace: WorkspaceModel): Promise<Record<string, LegendModelBase>> {
  const legends = await workspace.getActiveLegends();
  const members = Object.values(legends).map(async (legend) =>
    flattenLegendEntries(await legend.getLegendEntries()),
  );
  await Promise.all(members);
  return legends;
}

async function prepareLoads<M>(
  models: Promise<Record<string, M>>,
  handles: HandleMap<Loadable<M>> | undefined,
): Promise<(() => unknown)[]> {
  return Object.entries(await models).map(([name, model]) => {
    const handle = ownMember(handles, name);
    if (!hasMethod(handle, 'loadModel')) throw new Error(`The workspace has no active handle "${name}"`);
    return () => handle.loadModel(model);
  });
}
