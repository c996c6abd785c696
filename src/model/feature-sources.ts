import { Factory, SkipFirstArgumentNewModelCreator } from '../kernel/factories';
import {
  BlobFsd,
  DatasetModel,
  JoinFsd,
  MergeFsd,
  QueryFsd,
  QueryFsdModel,
  SchemaProjectionFsd,
  UnionFsd,
} from './composed-sources';
import { byType, type Serialisable } from './kit';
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
import type { FeatureSourceModel } from './source-kit';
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

/** Which kind serves the description of a feature source, by its type. */
export const featureSourceDescriptionPatterns = byType<FeatureSourceModel>([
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
]);

/** Builds descriptions and datasets that no document holds; the first argument only selects the class. */
export const queryFsdModelFactory = new Factory<Serialisable>([
  {
    pattern: [{ type: 'dbFeatureType' }],
    creator: SkipFirstArgumentNewModelCreator(DbFeatureTypeFsd.ModelAssetBased),
  },
  { pattern: [{ type: 'wfs' }], creator: SkipFirstArgumentNewModelCreator(WfsFeatureTypeFsdModel) },
  { pattern: [{ type: 'query' }], creator: SkipFirstArgumentNewModelCreator(QueryFsdModel) },
  { pattern: [{ type: 'dataset' }], creator: SkipFirstArgumentNewModelCreator(DatasetModel) },
]);
