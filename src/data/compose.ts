/*
 * Builds the data services of one configuration load and wires them together. The offline part
 * comes first, since its store inputs and recordset patterns go into what follows. Descriptions
 * and change handles come next, then the repositories and recordsets that rest on them. One set of
 * change handles is shared throughout, so edits made by reference and reads through recordsets
 * meet in the same place.
 */
import type { Platform } from '../device/platform';
import { ActiveModelHandle, EntrySetHandle } from '../kernel/handles';
import type { Lifetime } from '../kernel/lifetime';
import type { Models } from '../model/models';
import type { Services } from '../services';
import type { Workspace } from '../workspace';
import { type BlobShell, BlobStore } from './blobs/blob-store';
import {
  CombinedFeatureSetChangeHandle,
  createChangeHandleManager,
  FeatureSetChangeHandleProvider,
} from './changes/change-handles';
import type { FeatureReference } from './feature-reference';
import { FeatureSourceDescriptionProvider } from './feature-source-descriptions';
import { createOffline } from './offline/compose';
import type { ExecuteQueryHandler } from './offline/query-hooks';
import { createChangeEmitterProvider } from './recordsets/change-emitters';
import { IdProviderRecordsetDecorator } from './recordsets/id-provider-recordset';
import { RecordsetManager, type RecordsetPattern } from './recordsets/recordset-manager';
import {
  type RecordsetDecoratorFactory,
  RecordsetProviderDecorator,
  SearchRecordsetProvider,
} from './recordsets/recordset-providers';
import { createRecordsetFactory } from './recordsets/recordset-table';
import { FeatureRepositoryProvider } from './stores/repository-provider';
import type { StoreClientPattern, StorePattern } from './stores/store';
import { createStoreRecordsetPatterns } from './stores/store-recordsets';

/**
 * Everything comes in from outside. The optional members default to empty lists, or to no handler,
 * so a plain setup gives only the first five.
 */
export interface DataInputs {
  readonly models: Models;
  readonly services: Services;
  readonly workspace: Workspace;
  readonly shell: BlobShell & { readonly platform: Platform };
  readonly lifetime: Lifetime;
  /** For further kinds of description; they stand ahead of the built-in ones. */
  readonly extendedRecordsetFactoryPatterns?: readonly RecordsetPattern[];
  /**
   * These two reach both the repositories and the recordsets of stores, since they travel in the
   * shared store inputs.
   */
  readonly extendedFeatureStoreFactoryPatterns?: readonly StorePattern[];
  readonly extendedFeatureStoreClientFactoryPatterns?: readonly StoreClientPattern[];
  /** Watches or vetoes the writes to local databases. */
  readonly executeQueryHandler?: ExecuteQueryHandler;
}

/** Where the features of one configuration load come from, and what is done to them. */
export function createData({
  models,
  services,
  workspace,
  shell,
  lifetime,
  extendedRecordsetFactoryPatterns = [],
  extendedFeatureStoreFactoryPatterns = [],
  extendedFeatureStoreClientFactoryPatterns = [],
  executeQueryHandler,
}: DataInputs) {
  const offline = createOffline({
    models,
    services,
    platform: shell.platform,
    lifetime,
    executeQueryHandler,
  });
  // Gets the main legend as well as the models, because a moniker may belong to a source that is
  // only shown and not configured.
  const featureSourceDescriptionProvider = new FeatureSourceDescriptionProvider(
    models.assetsRepository,
    models.modelManager,
    workspace.activeLegendHandleMain,
  );
  // Create this once only. The provider, the stores and the recordset factory all get the same
  // instance; with a second one, pending edits made through one of them would be unknown to the
  // others.
  const changeHandleTransitorySetManager = createChangeHandleManager();
  const featureSetChangeHandleProvider = new FeatureSetChangeHandleProvider(
    changeHandleTransitorySetManager,
    featureSourceDescriptionProvider,
  );
  const blobStore = new BlobStore(shell);
  // Gathered in one object because the repository provider and the store recordset patterns need
  // the same inputs, the blob store and the database inputs among them.
  const storeInputs = {
    models,
    services,
    blobStore,
    changeHandleTransitorySetManager,
    dbStoreInputs: offline.dbStoreInputs,
    featureSourceDescriptionProvider,
    lifetime,
    extendedFeatureStoreFactoryPatterns,
    extendedFeatureStoreClientFactoryPatterns,
  };
  const featureRepositoryProvider = new FeatureRepositoryProvider(storeInputs);
  const recordsetManager = new RecordsetManager(
    createRecordsetFactory({
      models,
      services,
      changeHandleTransitorySetManager,
      extendedRecordsetFactoryPatterns: [
        ...extendedRecordsetFactoryPatterns,
        ...offline.recordsetFactoryPatterns,
        ...createStoreRecordsetPatterns(storeInputs, featureRepositoryProvider),
      ],
    }),
    createChangeEmitterProvider(),
  );
  // Wraps a recordset with the default id provider of the services. It is applied to the search
  // provider below and also handed out, so that other providers can be wrapped in the same way.
  const idProviderRecordsetDecoratorFactory: RecordsetDecoratorFactory = {
    create: (recordset) => new IdProviderRecordsetDecorator(recordset, services.defaultIdProvider),
  };
  // The recordset manager is given out undecorated, so its recordsets do not get their ids from
  // the decorator as those of the search provider do.
  return {
    dbManager: offline.dbManager,
    gpkgImageProvider: offline.gpkgImageProvider,
    blobStore,
    featureSourceDescriptionProvider,
    featureRepositoryProvider,
    recordsetManager,
    idProviderRecordsetDecoratorFactory,
    /** All its features have ids. */
    searchRecordsetProvider: new RecordsetProviderDecorator(
      new SearchRecordsetProvider(models.crsManager, recordsetManager),
      idProviderRecordsetDecoratorFactory,
    ),
    changeHandleTransitorySetManager,
    featureSetChangeHandleProvider,
    combinedFeatureSetChangeHandle: new CombinedFeatureSetChangeHandle(featureSetChangeHandleProvider),
    selectedFeaturesHandle: new EntrySetHandle<FeatureReference>({ extractKey: (entry) => entry.getId() }),
    /** The feature whose geometry is being edited. */
    editingFeatureHandle: new ActiveModelHandle<FeatureReference>(),
  };
}

/**
 * Derived from the return value, so a member added there is part of the type at once.
 */
export type Data = ReturnType<typeof createData>;
