import { Factory, SkipFirstArgumentNewModelCreator } from '../../kernel/factories';
import type {
  FeatureTypeMetadataModel,
  FeatureTypeMetadataRecord,
} from '../attributes/feature-type-metadata';
import { byType, type KindRecord } from '../kit';
import type { AnyOf, Sketch } from '../records';
import type { ServiceModel, ServiceRecord } from '../services/services';
import {
  BlobFsd,
  DatasetModel,
  type DatasetModelBase,
  JoinFsd,
  MergeFsd,
  type ProjectionRulesFsd,
  QueryFsd,
  QueryFsdModel,
  SchemaProjectionFsd,
  UnionFsd,
  type WmsFeatureFsd,
} from './composed-sources';
import {
  BingMapsLayerFsd,
  DbTileLayerFsd,
  HereLayerFsd,
  QaptLayerFsd,
  SimpleImage,
  SlippyMapLayerFsd,
  WmsLayerFsd,
  WmsQuobeLayerFsd,
  WmtsLayerFsd,
  ZentroPlatformWmsLayerFsd,
} from './raster-sources';
import {
  CalveraCatalogDatasetFsd,
  CustomSearchDatasetFsd,
  HerePlacesDatasetFsd,
  QaptFeatureClassFsd,
  SearchBackendDatasetFsd,
} from './search-sources';
import {
  DbFeatureTypeFsd,
  FennicLayerFsd,
  GeoJsonFsd,
  InMemoryStoreFsd,
  KorrindLayerFsd,
  VectorLayer,
  VectorSetLayer,
  VectorTileLayer,
  WfsFeatureTypeFsd,
  WfsFeatureTypeFsdModel,
  ZentroPlatformGeoJson,
} from './vector-sources';

const sourceKinds = [
  DbFeatureTypeFsd,
  WfsFeatureTypeFsd,
  WmsLayerFsd,
  ZentroPlatformWmsLayerFsd,
  SimpleImage,
  WmsQuobeLayerFsd,
  GeoJsonFsd,
  InMemoryStoreFsd,
  QaptLayerFsd,
  WmtsLayerFsd,
  FennicLayerFsd,
  KorrindLayerFsd,
  SlippyMapLayerFsd,
  BingMapsLayerFsd,
  HereLayerFsd,
  SearchBackendDatasetFsd,
  UnionFsd,
  QaptFeatureClassFsd,
  MergeFsd,
  CalveraCatalogDatasetFsd,
  CustomSearchDatasetFsd,
  HerePlacesDatasetFsd,
  QueryFsd,
  ZentroPlatformGeoJson,
  DbTileLayerFsd,
  BlobFsd,
  VectorLayer,
  VectorSetLayer,
  VectorTileLayer,
  JoinFsd,
  SchemaProjectionFsd,
] as const;

/** Of the kinds that documents hold, and of the question that a tap asks. */
type KindsRecord = AnyOf<KindRecord<(typeof sourceKinds)[number] | typeof WmsFeatureFsd>>;

/** Where kinds differ in what they hold under one name, or code hands in less than a model writes. */
interface HeldRecords {
  service: ServiceRecord;
  featureTypeMetadata: FeatureTypeMetadataRecord;
  projectionRule: Sketch<KindRecord<typeof ProjectionRulesFsd>>;
}

/** The record of any description, with its service and its inner descriptions in place. */
export type SourceRecord = Omit<KindsRecord, keyof HeldRecords> & {
  readonly [K in keyof HeldRecords]?: HeldRecords[K] | undefined;
};

/** What every description offers, and what several do. For the rest, ask the kind: `JoinFsd.is(model)`. */
export interface AnySourceModel {
  toAsset(): Promise<SourceRecord>;
  getId(): string | undefined;
  getType(): Promise<string | undefined>;
  getMoniker?(): Promise<string>;
  getService?(): Promise<ServiceModel>;
  getLayerName?(): Promise<string | undefined>;
  getSource?(): Promise<AnySourceModel>;
  getSources?(): Promise<AnySourceModel[]>;
  getFeatureTypeMetadata?(): Promise<FeatureTypeMetadataModel>;
}

/** Which kind serves the description of a feature source, by its type. */
export const featureSourceDescriptionPatterns = byType<AnySourceModel>(sourceKinds);

/** Builds descriptions and datasets that no document holds; the first argument only selects the class. */
export const queryFsdModelFactory = new Factory<AnySourceModel | DatasetModelBase>([
  {
    pattern: [{ type: 'dbFeatureType' }],
    creator: SkipFirstArgumentNewModelCreator(DbFeatureTypeFsd.ModelAssetBased),
  },
  { pattern: [{ type: 'wfs' }], creator: SkipFirstArgumentNewModelCreator(WfsFeatureTypeFsdModel) },
  { pattern: [{ type: 'query' }], creator: SkipFirstArgumentNewModelCreator(QueryFsdModel) },
  { pattern: [{ type: 'dataset' }], creator: SkipFirstArgumentNewModelCreator(DatasetModel) },
]);
