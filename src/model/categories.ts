import { Factory, type FactoryPattern, NewModelCreator } from '../kernel/factories';
import { attributeMetadataPatterns, DynamicEnumerationItem, EnumerationItem } from './attributes';
import {
  type AsyncGeometryFactory,
  type CameraPositionModelBase,
  CameraPositionModelCreator,
} from './camera-positions';
import {
  CameraDevice,
  ConfigurationModel,
  CustomConfiguration,
  MapCompositionsConfiguration,
  MapConfiguration,
} from './client-configuration';
import { Dataset, JoinSource, ProjectionRulesFsd } from './composed-sources';
import { constraintPatterns } from './constraints';
import { DisplayDescription, Elevation, Mode } from './display';
import type { ModelFactories } from './document/model-manager';
import {
  LegendEntryFeatureInfoStyle,
  LegendEntryImageStyle,
  LegendEntryPictogramStyle,
  LegendEntryPictogramStyleIcon,
  LegendEntryStyle,
  LegendEntryVectorFillStyle,
  LegendEntryVectorIconStyle,
  LegendEntryVectorStrokeStyle,
  TextStyle,
  vectorTextStylePatterns,
} from './entry-styles';
import { featureSourceDescriptionPatterns } from './feature-sources';
import {
  CrudPermissions,
  ReadOnlyFeatureTypeMetadata,
  ReadWriteFeatureTypeMetadata,
  TypeName,
} from './feature-type-metadata';
import { anyRecord } from './kit';
import {
  LayerMetadata,
  LayerMetadataStyle,
  LayerMetadataStyleLegendUrl,
  TileMatrixMetadata,
  TileMatrixSetLinkMetadata,
  TileMatrixSetMetadata,
  WmtsLayerMetadata,
} from './layer-metadata';
import {
  HeightBounds,
  Legend,
  LocalFileInfo,
  legendEntryPatterns,
  ScaleBoundsEntries,
  ScaleBoundsEntry,
} from './legends';
import { filterPatterns, operandPatterns } from './operands';
import { DbTileLayerFsd } from './raster-sources';
import {
  EndpointMetadata,
  GpkgContentMetadata,
  OperationMetadata,
  serviceMetadataPatterns,
  TableMetadata,
  WfsFeatureTypeMetadata,
} from './service-metadata';
import { baseServiceFactoryPatterns } from './services';
import {
  AttributeBasedVectorStyleEntry,
  featureStylePatterns,
  IncludePropertyValueStyleEntry,
  vectorStylePatterns,
} from './vector-styles';
import { MapComposition, WorkspaceModelAssetBased } from './workspaces';

/** Which kinds the records of each category are of. */
const patterns = {
  workspace: [{ creator: NewModelCreator(WorkspaceModelAssetBased) }],
  mapComposition: anyRecord(MapComposition),
  elevation: anyRecord(Elevation),
  configuration: [{ creator: NewModelCreator(ConfigurationModel) }],
  customConfiguration: anyRecord(CustomConfiguration),
  mapConfiguration: anyRecord(MapConfiguration),
  mapCompositionsConfiguration: anyRecord(MapCompositionsConfiguration),
  cameraDevice: anyRecord(CameraDevice),
  mode: anyRecord(Mode),
  displayDescription: anyRecord(DisplayDescription),
  localFileInfo: anyRecord(LocalFileInfo),
  legend: anyRecord(Legend),
  legendEntry: legendEntryPatterns,
  dbTileLayer: anyRecord(DbTileLayerFsd),
  service: baseServiceFactoryPatterns,
  featureSourceDescription: featureSourceDescriptionPatterns,
  dataset: anyRecord(Dataset),
  joinSource: anyRecord(JoinSource),
  projectionRules: anyRecord(ProjectionRulesFsd),
  filter: filterPatterns,
  operand: operandPatterns,
  serviceMetadata: serviceMetadataPatterns,
  endpointMetadata: anyRecord(EndpointMetadata),
  operationMetadata: anyRecord(OperationMetadata),
  layerMetadata: anyRecord(LayerMetadata),
  layerStyle: anyRecord(LayerMetadataStyle),
  legendUrl: anyRecord(LayerMetadataStyleLegendUrl),
  wmtsLayerMetadata: anyRecord(WmtsLayerMetadata),
  tileMatrixSetMetadata: anyRecord(TileMatrixSetMetadata),
  tileMatrixSetLinkMetadata: anyRecord(TileMatrixSetLinkMetadata),
  tileMatrixMetadata: anyRecord(TileMatrixMetadata),
  tableMetadata: anyRecord(TableMetadata),
  gpkgContentMetadata: anyRecord(GpkgContentMetadata),
  featureTypeMetadata: anyRecord(WfsFeatureTypeMetadata),
  readOnlyFeatureTypeMetadata: anyRecord(ReadOnlyFeatureTypeMetadata),
  readWriteFeatureTypeMetadata: anyRecord(ReadWriteFeatureTypeMetadata),
  typeName: anyRecord(TypeName),
  enumerationItem: anyRecord(EnumerationItem),
  dynamicEnumerationItem: anyRecord(DynamicEnumerationItem),
  crudPermission: anyRecord(CrudPermissions),
  attributeMetadata: attributeMetadataPatterns,
  constraint: constraintPatterns,
  style: anyRecord(LegendEntryStyle),
  imageStyle: anyRecord(LegendEntryImageStyle),
  pictogramStyle: anyRecord(LegendEntryPictogramStyle),
  icon: anyRecord(LegendEntryPictogramStyleIcon),
  featureInfoStyle: anyRecord(LegendEntryFeatureInfoStyle),
  featureStyle: featureStylePatterns,
  vectorStyle: vectorStylePatterns,
  vectorFillStyle: anyRecord(LegendEntryVectorFillStyle),
  vectorIconStyle: anyRecord(LegendEntryVectorIconStyle),
  vectorStrokeStyle: anyRecord(LegendEntryVectorStrokeStyle),
  vectorTextStyle: vectorTextStylePatterns,
  textStyle: anyRecord(TextStyle),
  heightBounds: anyRecord(HeightBounds),
  scaleBoundsEntries: anyRecord(ScaleBoundsEntries),
  scaleBoundsEntry: anyRecord(ScaleBoundsEntry),
  attributeBasedVectorStyleEntry: anyRecord(AttributeBasedVectorStyleEntry),
  includePropertyValueStyleEntry: anyRecord(IncludePropertyValueStyleEntry),
};

type Built<P> = P extends readonly FactoryPattern<infer M>[] ? M : never;
type BuiltModels = { [C in keyof typeof patterns]: Built<(typeof patterns)[C]> };

declare module './document/model-manager' {
  interface ModelTypes extends BuiltModels {
    cameraPosition: CameraPositionModelBase;
  }
}

export interface CategoryInputs {
  readonly asyncGeometryFactory: AsyncGeometryFactory;
  /** Further kinds of service; a type that is built in cannot be replaced. */
  readonly extendedServiceFactoryPatterns?: readonly FactoryPattern[];
  /** Categories of other rooms, and those that an edition puts in the place of the built-in ones. */
  readonly extendedModelMangerConfigProperties?: ModelFactories;
}

/** The factories that build the models of each category. */
export function createModelFactories({
  asyncGeometryFactory,
  extendedServiceFactoryPatterns = [],
  extendedModelMangerConfigProperties = {},
}: CategoryInputs): ModelFactories {
  const all: Record<string, readonly FactoryPattern[]> = {
    ...patterns,
    service: [...patterns.service, ...extendedServiceFactoryPatterns],
    cameraPosition: [{ creator: CameraPositionModelCreator(asyncGeometryFactory) }],
  };
  const factories = Object.entries(all).map(([category, rows]) => [category, new Factory(rows)]);
  return { ...Object.fromEntries(factories), ...extendedModelMangerConfigProperties };
}
