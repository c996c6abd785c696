import { createGeo, type GeoInputs } from '../geo/compose';
import { type CategoryInputs, createModelFactories } from './categories';
import { type AssetsDescription, assetsDescription } from './document/assets-description';
import { type AssetsProvider, AssetsRepository } from './document/assets-repository';
import { ModelManager } from './document/model-manager';
import { assetsTransformer } from './document/schema-migration';

export interface ModelInputs
  extends Omit<GeoInputs, 'assetsRepository' | 'backendClient'>,
    Omit<CategoryInputs, 'asyncGeometryFactory'> {
  /** The documents, merged in this order. */
  readonly assetsProvider: readonly AssetsProvider[];
  /** Reads the backend's record of a coordinate system. */
  readonly backendClient: (code: string) => Promise<unknown>;
  readonly extendedAssetsDescription?: AssetsDescription;
}

/** What reads the configuration of one load: its records, its models and its coordinate systems. */
export function createModels({ assetsProvider, extendedAssetsDescription, ...inputs }: ModelInputs) {
  const assetsRepository = new AssetsRepository(
    { ...assetsDescription, ...extendedAssetsDescription },
    assetsProvider,
    assetsTransformer,
  );
  const geo = createGeo({ ...inputs, assetsRepository });
  const modelManager = new ModelManager(assetsRepository);
  modelManager.config = () =>
    createModelFactories({ ...inputs, asyncGeometryFactory: geo.asyncGeometryFactory });
  return { assetsRepository, modelManager, ...geo };
}

export type Models = ReturnType<typeof createModels>;
