/*
 * Ties each built-in category to a model type and to the patterns that build it, and turns the
 * table of patterns into one factory per category. The types enter `ModelTypes` by declaration
 * merging, so `getModel('legend', …)` answers a typed legend with no cast at the call. The table
 * is keyed by the same interface, so a category with a type but no row, or a row but no type, does
 * not compile. `createModelFactories` adds what is known only at run time, the camera positions
 * and further services, and lays the caller's own factories over the result.
 */
import { Factory, type FactoryPattern, NewModelCreator } from '../kernel/factories';
import {
  type AsyncGeometryFactory,
  type CameraPositionModelBase,
  CameraPositionModelCreator,
} from './application/camera-positions';
import {
  CameraDevice,
  ConfigurationModel,
  CustomConfiguration,
  MapCompositionsConfiguration,
  MapConfiguration,
} from './application/client-configuration';
import { DisplayDescription, Elevation, Mode } from './application/display';
import {
  Searchable,
  type SearchableModelBase,
  type SearchModel,
  SearchModelCreator,
} from './application/searches';
import { MapComposition, type WorkspaceModel, WorkspaceModelAssetBased } from './application/workspaces';
import {
  type AttributeMetadataModel,
  attributeMetadataPatterns,
  DynamicEnumerationItem,
  EnumerationItem,
} from './attributes/attributes';
import { type ConstraintModel, constraintPatterns } from './attributes/constraints';
import {
  CrudPermissions,
  ReadOnlyFeatureTypeMetadata,
  ReadWriteFeatureTypeMetadata,
  TypeName,
} from './attributes/feature-type-metadata';
import type { ModelFactories } from './document/model-manager';
import {
  type ExpressionOperandModel,
  filterPatterns,
  type OperandModel,
  operandPatterns,
} from './filters/operands';
import { anyRecord, byType, type KindModel } from './kit';
import {
  type LabelStyleModel,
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
} from './legends/entry-styles';
import {
  HeightBounds,
  Legend,
  type LegendMember,
  LocalFileInfo,
  legendEntryPatterns,
  ScaleBoundsEntries,
  ScaleBoundsEntry,
} from './legends/legends';
import {
  AttributeBasedVectorStyleEntry,
  type FeatureStyleModelBase,
  featureStylePatterns,
  IncludePropertyValueStyleEntry,
  type VectorStyleModel,
  vectorStylePatterns,
} from './legends/vector-styles';
import {
  LayerMetadata,
  type LayerMetadataModel,
  LayerMetadataStyle,
  LayerMetadataStyleLegendUrl,
  TileMatrixMetadata,
  TileMatrixSetLinkMetadata,
  TileMatrixSetMetadata,
  WmtsLayerMetadata,
  type WmtsLayerMetadataModel,
} from './services/layer-metadata';
import { GeoprocessingProcess } from './services/processes';
import {
  EndpointMetadata,
  GpkgContentMetadata,
  OperationMetadata,
  type ServiceMetadataModel,
  serviceMetadataPatterns,
  TableMetadata,
  WfsFeatureTypeMetadata,
} from './services/service-metadata';
import { baseServiceFactoryPatterns, type ServiceModel } from './services/services';
import { Dataset, JoinSource, ProjectionRulesFsd } from './sources/composed-sources';
import { type AnySourceModel, featureSourceDescriptionPatterns } from './sources/feature-sources';
import { DbTileLayerFsd } from './sources/raster-sources';

/** Written out, not read from the table below: the kinds' own references are typed by it. */
interface BuiltInModels {
  /**
   * Callers are typed against `WorkspaceModel`, while the table constructs
   * `WorkspaceModelAssetBased`. The constructed class must stay assignable to this type.
   */
  workspace: WorkspaceModel;
  /**
   * Where `KindModel` is used, the model type is derived from the same constant that the table
   * passes on, so a changed description reaches both. Whoever swaps the constant in one place has
   * to swap it in the other.
   */
  mapComposition: KindModel<typeof MapComposition>;
  elevation: KindModel<typeof Elevation>;
  configuration: ConfigurationModel;
  customConfiguration: KindModel<typeof CustomConfiguration>;
  mapConfiguration: KindModel<typeof MapConfiguration>;
  mapCompositionsConfiguration: KindModel<typeof MapCompositionsConfiguration>;
  cameraDevice: KindModel<typeof CameraDevice>;
  mode: KindModel<typeof Mode>;
  displayDescription: KindModel<typeof DisplayDescription>;
  localFileInfo: KindModel<typeof LocalFileInfo>;
  legend: KindModel<typeof Legend>;
  /**
   * The table takes a whole list of patterns for this category, not a single kind, so this type
   * has to cover what each of those patterns creates.
   */
  legendEntry: LegendMember;
  dbTileLayer: KindModel<typeof DbTileLayerFsd>;
  /**
   * `createModelFactories` appends further patterns to this row. Those carry no model type, so the
   * compiler does not hold their models to `ServiceModel`.
   */
  service: ServiceModel;
  process: KindModel<typeof GeoprocessingProcess>;
  featureSourceDescription: AnySourceModel;
  dataset: KindModel<typeof Dataset>;
  searchable: SearchableModelBase;
  /**
   * This creator is used in the table as it stands. The one for camera positions must first be
   * called with a geometry factory, which is why that category has no row there.
   */
  search: SearchModel;
  joinSource: KindModel<typeof JoinSource>;
  projectionRules: KindModel<typeof ProjectionRulesFsd>;
  /**
   * Filters and operands have separate pattern lists although both come from the operands module.
   * The category that the caller names picks the factory before the record is looked at, so a
   * reference has to ask for the right one of the two.
   */
  filter: ExpressionOperandModel;
  operand: OperandModel;
  serviceMetadata: ServiceMetadataModel;
  endpointMetadata: KindModel<typeof EndpointMetadata>;
  operationMetadata: KindModel<typeof OperationMetadata>;
  layerMetadata: LayerMetadataModel;
  layerStyle: KindModel<typeof LayerMetadataStyle>;
  legendUrl: KindModel<typeof LayerMetadataStyleLegendUrl>;
  /**
   * The repository's test expects the same assets by id here as for `layerMetadata`. What differs
   * is the factory: one record gives one model or the other, depending on the category asked for.
   */
  wmtsLayerMetadata: WmtsLayerMetadataModel;
  tileMatrixSetMetadata: KindModel<typeof TileMatrixSetMetadata>;
  tileMatrixSetLinkMetadata: KindModel<typeof TileMatrixSetLinkMetadata>;
  tileMatrixMetadata: KindModel<typeof TileMatrixMetadata>;
  tableMetadata: KindModel<typeof TableMetadata>;
  gpkgContentMetadata: KindModel<typeof GpkgContentMetadata>;
  featureTypeMetadata: KindModel<typeof WfsFeatureTypeMetadata>;
  readOnlyFeatureTypeMetadata: KindModel<typeof ReadOnlyFeatureTypeMetadata>;
  readWriteFeatureTypeMetadata: KindModel<typeof ReadWriteFeatureTypeMetadata>;
  typeName: KindModel<typeof TypeName>;
  enumerationItem: KindModel<typeof EnumerationItem>;
  dynamicEnumerationItem: KindModel<typeof DynamicEnumerationItem>;
  crudPermission: KindModel<typeof CrudPermissions>;
  attributeMetadata: AttributeMetadataModel;
  constraint: ConstraintModel;
  style: KindModel<typeof LegendEntryStyle>;
  imageStyle: KindModel<typeof LegendEntryImageStyle>;
  pictogramStyle: KindModel<typeof LegendEntryPictogramStyle>;
  icon: KindModel<typeof LegendEntryPictogramStyleIcon>;
  featureInfoStyle: KindModel<typeof LegendEntryFeatureInfoStyle>;
  /**
   * `featureStyle` and `vectorStyle` each have a pattern list of their own, while fill, icon and
   * stroke below are single kinds that can be asked for directly.
   */
  featureStyle: FeatureStyleModelBase;
  vectorStyle: VectorStyleModel;
  vectorFillStyle: KindModel<typeof LegendEntryVectorFillStyle>;
  vectorIconStyle: KindModel<typeof LegendEntryVectorIconStyle>;
  vectorStrokeStyle: KindModel<typeof LegendEntryVectorStrokeStyle>;
  /**
   * Not interchangeable with `textStyle` below: this category chooses from
   * `vectorTextStylePatterns`, whereas that one takes any record as a `TextStyle`.
   */
  vectorTextStyle: LabelStyleModel;
  textStyle: KindModel<typeof TextStyle>;
  heightBounds: KindModel<typeof HeightBounds>;
  scaleBoundsEntries: KindModel<typeof ScaleBoundsEntries>;
  scaleBoundsEntry: KindModel<typeof ScaleBoundsEntry>;
  attributeBasedVectorStyleEntry: KindModel<typeof AttributeBasedVectorStyleEntry>;
  /**
   * A new category needs a member in this interface and a row in the table. If its creator depends
   * on an input of `createModelFactories`, it belongs beside `cameraPosition` instead.
   */
  includePropertyValueStyleEntry: KindModel<typeof IncludePropertyValueStyleEntry>;
}

/**
 * Without this augmentation the built-in names would be missing from `Category`, and `ModelOf`
 * would give `unknown` for them. The path must lead to the module that declares `ModelTypes`, or
 * the members would not merge into that interface.
 */
declare module './document/model-manager' {
  // The built-in kinds are inherited from a separate interface so that the table can be keyed by
  // them alone. Keyed by `ModelTypes`, it would also need rows for `cameraPosition` and for every
  // category that another room registers.
  interface ModelTypes extends BuiltInModels {
    /**
     * Kept out of `BuiltInModels` because its pattern exists only once a geometry factory has been
     * passed in, and the constant table is filled when the module loads.
     */
    cameraPosition: CameraPositionModelBase;
  }
}

/** Which kinds the records of each category are of. */
const patterns: { readonly [C in keyof BuiltInModels]: readonly FactoryPattern<BuiltInModels[C]>[] } = {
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
  process: byType([GeoprocessingProcess]),
  featureSourceDescription: featureSourceDescriptionPatterns,
  dataset: anyRecord(Dataset),
  searchable: anyRecord(Searchable),
  search: [{ creator: SearchModelCreator }],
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

/**
 * What a composition supplies to complete the constant table. Only the geometry factory is
 * required; the other two default to empty, which leaves the built-in services and categories as
 * they are.
 */
export interface CategoryInputs {
  /**
   * Handed to `CameraPositionModelCreator` once per call of `createModelFactories`, so the camera
   * positions built by one set of factories share it.
   */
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
  // The later `service` key replaces the one spread from the table. It holds a new array, so the
  // module's own table is not changed and a second call does not inherit the first call's
  // services. The loose type drops the link between category and model; from here on the compiler
  // no longer checks that a row fits its category.
  const all: Record<string, readonly FactoryPattern[]> = {
    ...patterns,
    service: [...patterns.service, ...extendedServiceFactoryPatterns],
    cameraPosition: [{ creator: CameraPositionModelCreator(asyncGeometryFactory) }],
  };
  // Each category gets its own `Factory`, and the caller's entries are spread last, so they
  // replace a factory whole instead of adding to it. With `{ legend: f }`, asking for a legend
  // uses `f` and none of the built-in legend patterns. An entry for `service` likewise discards
  // the extended service patterns, and a key that is present with the value `undefined` still
  // hides the built-in factory.
  const factories = Object.entries(all).map(([category, rows]) => [category, new Factory(rows)]);
  return { ...Object.fromEntries(factories), ...extendedModelMangerConfigProperties };
}
