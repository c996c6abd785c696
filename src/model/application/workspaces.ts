/*
 * Turns the records of map compositions and workspaces into models whose members are looked up by
 * category through the model manager. Active searches are handed out while still pending, whereas
 * active models are awaited together. Processes are found by name: the base kind only throws, and
 * the asset-based class puts a working lookup in its place during construction.
 */
import { isAbsent, type PlainObject } from '../../kernel/checks';
import { keepPending } from '../../kernel/promises';
import { nullThenObject } from '../argument-checks';
import type { ModelOf } from '../document/model-manager';
import {
  derived,
  field,
  id,
  type KindModel,
  type ModelSource,
  recordKind,
  referenceOrEmpty,
  referenceRecord,
  references,
  requiredReference,
} from '../kit';

/** What belongs together on the screen: legends, camera positions and searches, and which of them are active. */

export const MapComposition = recordKind(
  'MapComposition',
  { checks: nullThenObject() },
  {
    id,
    name: field<string>(),
    iconUrl: field<string>(),
    legend: requiredReference('legend'),
    cameraPosition: requiredReference('cameraPosition'),
    search: referenceOrEmpty('search').kept(),
  },
);
export type MapCompositionModelBase = KindModel<typeof MapComposition>;

/** Each search is still on its way: one that cannot be had does not keep the others back. */
const activeSearches = derived(
  ({ value, modelManager }): Record<string, Promise<ModelOf<'searchable'>>[]> =>
    Object.fromEntries(
      Object.entries((value ?? {}) as PlainObject).map(([name, searchables]) => {
        // A name may hold one searchable or a list of them: 'a' becomes ['a'], and ['a', 'b']
        // stays as it is, since flat removes just one level.
        const models = [searchables]
          .flat()
          .map((searchable) => keepPending(modelManager.getModel('searchable', searchable)));
        // The promises sit inside an array, so awaiting the whole record does not wait for them.
        return [name, models];
      }),
    ),
);

/**
 * Here one failed lookup rejects the whole result, unlike the active searches above.
 */
const activeModels = derived(async ({ value, modelManager }) => {
  // Every entry names its own category: { main: { category: 'legend', asset: 'a' } } leads to
  // getModel('legend', 'a') under the key main. A missing value gives an empty record.
  const entries = Object.entries((value ?? {}) as Record<string, { category: string; asset: unknown }>);
  const models = entries.map(async ([name, { category, asset }]) => [
    name,
    await modelManager.getModel(category, asset),
  ]);
  return Object.fromEntries(await Promise.all(models)) as Record<string, unknown>;
});

const Workspace = recordKind(
  'Workspace',
  { checks: nullThenObject(), form: 'fixed' },
  {
    id,
    name: field<string>().sync(),
    legends: references('legend'),
    cameraPositions: references('cameraPosition'),
    activeLegends: referenceRecord('legend'),
    mapCompositions: references('mapComposition'),
    searchables: references('dataset'),
    activeCameraPositions: referenceRecord('cameraPosition'),
    activeSearches,
    activeElevations: referenceRecord('elevation'),
    activeModels,
  },
  {
    // Throws at the call itself instead of returning a rejected promise.
    getProcess: (_model: object, _name: string): Promise<ModelOf<'process'>> => {
      throw new Error('NotImplemented');
    },
  },
);

export const WorkspaceModelBase = Workspace.ModelBase;
export type WorkspaceModel = KindModel<typeof Workspace>;

export class WorkspaceModelAssetBased extends Workspace.ModelAssetBased {
  override readonly getProcess: (name: string) => Promise<ModelOf<'process'>>;

  /**
   * The lookup is assigned here because it closes over the record and the model manager.
   */
  constructor(asset: { readonly processes?: PlainObject }, modelManager: ModelSource) {
    super(asset, modelManager);
    this.getProcess = (name) => {
      // Tested on each call, not at construction, so a workspace without processes can still be
      // built.
      if (isAbsent(asset.processes)) {
        throw new Error('Not registered any processes in the current workspace');
      }
      // Only own keys count; a name such as 'toString', which objects inherit, is not taken for a
      // process.
      if (!Object.hasOwn(asset.processes, name)) {
        throw new Error('Process with the specified name is not registered');
      }
      return modelManager.getModel('process', asset.processes[name]);
    };
  }
}
