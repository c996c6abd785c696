/*
 * Resolves a source description to the store that writes it and to the client that reaches its
 * data. A description is matched against the store rows first; the rows for WFS features, files
 * and sets in memory then look up a client for the same description, while local tables build
 * theirs directly. Queries and joins lead back to the stores of the sources under them. The live
 * recordset skips the store rows and puts a simple store straight on a client. Extension rows
 * stand before the built-in ones in both tables, so a match there takes precedence.
 */
import { Factory, type FactoryPattern } from '../../kernel/factories';
import type { Models } from '../../model/models';
import type { DescriptionAsset, Services } from '../../services';
import type { BlobStore } from '../blobs/blob-store';
import type { ChangeHandleManager } from '../changes/change-handles';
import { DbFeatureStoreClient, type DbStoreInputs } from '../offline/db-store-client';
import { DbLocalFeatureTypeMetadataProvider } from '../offline/tables';
import { described } from '../recordsets/patterns';
import type { RecordsetCreator } from '../recordsets/recordset';
import { type BlobClient, BlobFeatureStore, BlobFeatureStoreClient } from './blob-feature-store';
import { JoinWfstFeatureStore } from './join-store';
import { LiveRemoteRecordset } from './live-recordset';
import { FeatureRepository } from './repository';
import { SimpleFeatureStore } from './simple-store';
import type {
  FeatureStore,
  FilterAddressedStoreClient,
  StoreClient,
  StoreClientPattern,
  StoreItems,
  StorePattern,
  WholeSetStoreClient,
} from './store';
import { WfstFeatureStoreClient } from './wfst-client';
import { WfstFeatureStore } from './wfst-store';
import { GeoJsonFileFeatureStoreClient, InMemoryFeatureStoreClient } from './whole-set-clients';

export interface StoreTableInputs {
  readonly models: Models;
  readonly services: Services;
  readonly blobStore: Pick<BlobStore, 'push'>;
  readonly changeHandleTransitorySetManager: ChangeHandleManager;
  readonly dbStoreInputs: DbStoreInputs;
  /**
   * These rows can replace a built-in store for a description itself, but the sides of a join are
   * looked up without them.
   */
  readonly extendedFeatureStoreFactoryPatterns: readonly StorePattern[];
  readonly extendedFeatureStoreClientFactoryPatterns: readonly StoreClientPattern[];
}

const geoJsonFile = described(['geoJsonFile'], 'geoJsonFileService');
/**
 * Makes a new, empty set at each call, so two stores created for one description share no
 * features.
 */
const inMemory = () => new InMemoryFeatureStoreClient();

/** The files that the rows of a local table name stay on the device. */
const noUploads: BlobClient = { insertFeatures: async () => {}, updateFeatures: async () => {} };

/** Which client reaches the features of which description. */
function createClientFactory(inputs: StoreTableInputs): Factory<StoreClient> {
  const wfst = (source: DescriptionAsset) => new WfstFeatureStoreClient(source, inputs);
  return new Factory<StoreClient>([
    ...inputs.extendedFeatureStoreClientFactoryPatterns,
    { pattern: described(['inMemoryStore']), creator: inMemory },
    { pattern: geoJsonFile, creator: (source) => new GeoJsonFileFeatureStoreClient(source, inputs.services) },
    { pattern: described(['wfsFeatureType'], 'wfsService'), creator: wfst },
    { pattern: described(['wfsFeatureType'], 'kvsService'), creator: inMemory },
    { pattern: described(['query', 'wfsFeatureType'], 'wfsService'), creator: wfst },
  ]);
}

/** A query has the moniker of its source, and may be all that the legend shows of it: that source's store writes. */
function withQueries<Store>(rows: readonly FactoryPattern<Store>[]): Factory<Store> {
  // The row refers to the factory that it is part of, which works because the creator runs only
  // after the assignment. It stands last so that more specific query rows win. A query over a
  // GeoJSON file, for example, matches no earlier built-in row, gives up its source here, and that
  // source then matches the file row.
  const stores: Factory<Store> = new Factory([
    ...rows,
    { pattern: described(['query']), creator: ({ source }) => stores.create(source) },
  ]);
  return stores;
}

/** Which store writes to which description. The first row that matches wins; what none can write fails. */
function createStoreFactory(inputs: StoreTableInputs): Factory<FeatureStore<StoreItems>> {
  const { filterConverter, wfsFeatureTypeMetadataProvider } = inputs.services;
  const clients = createClientFactory(inputs);
  const wfst = (source: DescriptionAsset) => {
    // The client table promises only one of two client kinds. An extension row that matches a WFS
    // description must therefore give a client that addresses features by filter.
    const client = clients.create(source) as FilterAddressedStoreClient;
    return new WfstFeatureStore(source, client, filterConverter, wfsFeatureTypeMetadataProvider);
  };
  const blob = (source: DescriptionAsset) =>
    new BlobFeatureStore(wfst(source.source!), new BlobFeatureStoreClient(source, inputs));
  // Shared by the main table and the sides of joins. A side can thus be a WFS feature type, blobs
  // over one, or a query that leads to one of these, but not a file or a local table.
  const wfsRows = [
    { pattern: described(['wfsFeatureType'], 'wfsService'), creator: wfst },
    { pattern: described(['wfsFeatureType'], 'kvsService'), creator: wfst },
    { pattern: described(['blob', 'wfsFeatureType']), creator: blob },
    { pattern: described(['query', 'wfsFeatureType'], 'wfsService'), creator: wfst },
  ];
  // Uses the same store class as a WFS, with the key field told by the local table metadata
  // instead of the service's.
  const table = (source: DescriptionAsset) => {
    const client = new DbFeatureStoreClient(source, inputs.dbStoreInputs);
    return new WfstFeatureStore(source, client, filterConverter, new DbLocalFeatureTypeMetadataProvider());
  };
  const wholeSet = (source: DescriptionAsset) =>
    new SimpleFeatureStore(clients.create(source) as WholeSetStoreClient);
  const sides = withQueries<FeatureStore>(wfsRows);
  // `create` is handed over without its factory, so it has to work as a bare function.
  const join = (source: DescriptionAsset) => new JoinWfstFeatureStore(source, sides.create, inputs);
  // A query over a join has its own row, so the join store gets the query description itself and
  // not just the join under it.
  return withQueries<FeatureStore<StoreItems>>([
    ...inputs.extendedFeatureStoreFactoryPatterns,
    { pattern: described(['dbFeatureType'], 'db'), creator: table },
    {
      pattern: described(['blob', 'dbFeatureType']),
      // The table store gets the inner description; the blob layer around it adds no upload.
      creator: ({ source }) => new BlobFeatureStore(table(source), noUploads),
    },
    { pattern: described(['inMemoryStore']), creator: wholeSet },
    { pattern: geoJsonFile, creator: wholeSet },
    ...wfsRows,
    { pattern: described(['join']), creator: join },
    { pattern: described(['query', 'join']), creator: join },
  ]);
}

/**
 * Builds the tables once, then a new repository and store for each description. Features in memory
 * last only as long as the caller keeps that repository.
 */
export function FeatureRepositoryCreator(inputs: StoreTableInputs) {
  const stores = createStoreFactory(inputs);
  return (description: DescriptionAsset) => new FeatureRepository(stores.create(description));
}

export function LiveRemoteRecordsetCreator(inputs: StoreTableInputs): RecordsetCreator {
  const clients = createClientFactory(inputs);
  return (description, _factory, options) =>
    new LiveRemoteRecordset(
      new SimpleFeatureStore(clients.create(description) as WholeSetStoreClient),
      options,
    );
}
