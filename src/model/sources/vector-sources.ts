import {
  checkIfIsFiniteNumber,
  checkIfIsNonEmptyString,
  isObject,
  type PlainObject,
} from '../../kernel/checks';
import { nullThenObject, objectOnly, objectProvided, plainRecordWith, recordWith } from '../argument-checks';
import {
  type ArgumentCheck,
  derived,
  field,
  id,
  kept,
  recordKind,
  referenceOrEmpty,
  requiredReference,
  type,
  valueModel,
} from '../kit';
import { VectorServiceMetadata } from '../services/service-metadata';
import type { DbServiceModel } from '../services/services';
import { type AddressedService, getMonikerByLayer, layerMoniker, layerName, service } from './source-kit';
import { type ServedType, TypeMonikers, typeMonikersOf } from './type-monikers';

/** Descriptions of sources that hold features. */

export type GeometryTypeName =
  'Point' | 'LineString' | 'Polygon' | 'MultiPoint' | 'MultiLineString' | 'MultiPolygon';

const featureTypeMetadata = referenceOrEmpty('readWriteFeatureTypeMetadata');

export const WfsFeatureTypeFsd = recordKind(
  'WfsFeatureTypeFsd',
  { type: 'wfsFeatureType', checks: objectOnly('.'), keepsForm: true },
  {
    featurePrefix: field<string>(),
    featureTypeMetadata,
    geometryFieldName: field<string>(),
    geometryType: field<GeometryTypeName>(),
    id,
    primaryKeyFieldName: field<string>(),
    schema: field<unknown>(),
    service,
    type,
    typeName: requiredReference('typeName'),
    typeMonikers: derived(({ modelManager }) => typeMonikersOf(modelManager)).hidden(),
  },
  {
    getMoniker: kept(
      async (model: ServedType & { getTypeMonikers(): Promise<TypeMonikers | undefined> }): Promise<string> =>
        ((await model.getTypeMonikers()) ?? new TypeMonikers()).monikerOf(model),
    ),
  },
);

export const WfsFeatureTypeFsdModel = valueModel(
  'WfsFeatureTypeFsdModel',
  WfsFeatureTypeFsd,
  [
    'service',
    'typeName',
    'featurePrefix',
    'schema',
    'geometryFieldName',
    'featureTypeMetadata',
    'geometryType',
  ],
  {
    checks: (serviceModel, typeName) => {
      for (const [name, value] of Object.entries({ service: serviceModel, typeName })) {
        if (!isObject(value)) throw new Error(`InvalidArgument: Invalid ${name} provided.`);
      }
    },
  },
);

export const DbFeatureTypeFsd = recordKind(
  'DbFeatureTypeFsd',
  { type: 'dbFeatureType', checks: nullThenObject(), keepsForm: true },
  {
    id,
    type,
    service: requiredReference('service').of<DbServiceModel>(),
    tableName: field<string>(),
    geometryColumnName: field<string>(),
    geometryType: field<GeometryTypeName>(),
    remoteId: field<string>(),
    featureTypeMetadata,
    primaryKeyFieldName: field<string>(),
  },
  {
    getMoniker: kept(
      async (model: { getService(): Promise<DbServiceModel>; getTableName(): Promise<string | undefined> }) =>
        `{${await (await model.getService()).getConnectionString()}}${await model.getTableName()}`,
    ),
  },
);

const vectorLayerChecks = recordWith({ id: checkIfIsNonEmptyString, layerName: checkIfIsNonEmptyString });
/** The member that only one kind of vector layer has is looked at first. */
const vectorLayerWith =
  (members: Parameters<typeof plainRecordWith>[0]): ArgumentCheck =>
  (asset, modelManager) => {
    plainRecordWith(members)(asset, modelManager);
    vectorLayerChecks(asset, modelManager);
  };

const minScale = field<number>();
const maxScale = field<number>();
const tooltip = field<unknown>();

export const VectorLayer = recordKind(
  'VectorLayer',
  {
    type: 'vectorLayer',
    checks: vectorLayerChecks,
    baseName: 'VectorLayerBase',
    assetBasedName: 'VectorLayerAssetBased',
  },
  { id, layerName, maxScale, minScale, service, tooltip, type },
  getMonikerByLayer,
);

export const VectorSetLayer = recordKind(
  'VectorSetLayer',
  {
    type: 'vectorSetLayer',
    checks: vectorLayerWith({ vectorSet: checkIfIsNonEmptyString }),
    baseName: 'VectorLayerBase',
    assetBasedName: 'VectorSetLayerAssetBased',
  },
  {
    id,
    type,
    service,
    layerName,
    minScale,
    maxScale,
    vectorSet: derived(async ({ value, asset, modelManager }): Promise<PlainObject | undefined> => {
      const vectorService = await modelManager.getModel('service', asset.service);
      const metadata = await vectorService.getServiceMetadata?.();
      const vectorSets = metadata && (await VectorServiceMetadata.expect(metadata).getVectorSets());
      return vectorSets?.find((vectorSet) => vectorSet.id === value);
    }),
    tooltip,
  },
  getMonikerByLayer,
);

export const VectorTileLayer = recordKind(
  'VectorTileLayer',
  {
    type: 'vectorTileLayer',
    checks: vectorLayerWith({ cacheVersion: checkIfIsFiniteNumber }),
    baseName: 'VectorLayerBase',
    assetBasedName: 'VectorTileLayerAssetBased',
  },
  { cacheVersion: field<number>(), id, layerName, maxScale, minScale, service, tooltip, type },
  getMonikerByLayer,
);

export const GeoJsonFsd = recordKind(
  'GeoJsonFsd',
  { type: 'geoJsonFile', checks: nullThenObject() },
  { id, type, service, layerName, featureClassId: field<string>() },
  {
    getMoniker: kept(
      async (model: {
        getService(): Promise<AddressedService>;
        getLayerName(): Promise<string | undefined>;
        getFeatureClassId(): Promise<string | undefined>;
      }) => (await model.getFeatureClassId()) ?? layerMoniker(model),
    ),
  },
);

export const InMemoryStoreFsd = recordKind(
  'InMemoryStoreFsd',
  { type: 'inMemoryStore', checks: objectProvided },
  { id, name: field<string>(), type },
  { getMoniker: async (model: { getName(): Promise<string | undefined> }) => String(await model.getName()) },
);

export const ZentroPlatformGeoJson = recordKind(
  'ZentroPlatformGeoJson',
  { type: 'zentroPlatformGeoJsonFile', checks: nullThenObject(''), form: 'fixed' },
  {
    id,
    type,
    service,
    zentroPlatformId: field<string>(),
    displayName: field<string>(),
    isShared: field<boolean>().as('isShared'),
    ownerId: field<string>(),
    decoderName: field<string>(),
    isPromoted: field<boolean>().as('isPromoted'),
    extent: field<number[]>().hidden(),
    extentCrs: field<string>().hidden(),
  },
);

export const FennicLayerFsd = recordKind(
  'FennicLayerFsd',
  { type: 'fennicLayer', checks: nullThenObject(), form: 'fixed' },
  { id, type, service, layerName },
);

export const KorrindLayerFsd = recordKind(
  'KorrindLayerFsd',
  { type: 'korrindLayer', checks: nullThenObject(), form: 'fixed' },
  { id, type, service, layerName },
);
