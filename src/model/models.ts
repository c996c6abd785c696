/*
 * Wires up what one configuration load needs, from raw documents to models. The repository comes
 * first, since both the coordinate systems and the model manager read from it; the geometry
 * factory made with the former then goes into the model factories. Each call gives an independent
 * set.
 */
import { createGeo, type GeoInputs } from '../geo/compose';
import { ActiveModelHandle } from '../kernel/handles';
import { getLogger, logFailure } from '../kernel/logging';
import { type CategoryInputs, createModelFactories } from './categories';
import { type AssetsDescription, assetsDescription } from './document/assets-description';
import { type AssetsProvider, AssetsRepository } from './document/assets-repository';
import { LanguageProviderModel, ModelManager } from './document/model-manager';
import { assetsTransformer } from './document/schema-migration';

export interface ModelInputs
  extends Omit<GeoInputs, 'assetsRepository' | 'backendClient'>,
    Omit<CategoryInputs, 'asyncGeometryFactory'> {
  /** The documents, merged in this order. */
  readonly assetsProvider: readonly AssetsProvider[];
  /** Reads the backend's record of a coordinate system. */
  readonly backendClient: (code: string) => Promise<unknown>;
  /**
   * Spread after the built-in description, so an entry of the same name replaces the built-in one
   * whole; leaving it out adds nothing.
   */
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
  // Handed over as a function, so the factories are built when the manager calls it and not here.
  modelManager.config = () =>
    createModelFactories({ ...inputs, asyncGeometryFactory: geo.asyncGeometryFactory });
  const languageProvider = new ActiveModelHandle<LanguageProviderModel>();
  // Not awaited, which keeps `createModels` synchronous; a failure is logged instead of becoming
  // an unhandled rejection.
  languageProvider
    .loadModel(new LanguageProviderModel())
    .catch(logFailure(getLogger('models'), 'Loading the language'));
  return { assetsRepository, modelManager, languageProvider, ...geo };
}

export type Models = ReturnType<typeof createModels>;
