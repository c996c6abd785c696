/*
 * Defines the kinds of record that hold what a service says about itself, and gathers those of
 * whole services into one union type and one set of patterns told apart by `type`. A service's
 * record leads by reference to its layers, tables, feature types or contents. Field definitions
 * used by several services are made once at the top. What a record must hold is partly enforced by
 * `checks` and partly by a step on the finished form.
 */
import {
  checkIfIsArray,
  checkIfIsNonEmptyString,
  checkIfIsObject,
  isAbsent,
  type PlainObject,
} from '../../kernel/checks';
import { nullThenObject, objectOnly, plainRecordWith, recordWith } from '../argument-checks';
import {
  byType,
  field,
  id,
  type KindRecord,
  recordKind,
  reference,
  references,
  requiredReference,
  requiredReferenceRecord,
  type Serialisable,
  storedType,
  type,
} from '../kit';
import type { AnyOf, Sketch } from '../records';

/**
 * The stored capabilities of services. Their records hold whole layer trees and are asked for again and again, so
 * the models of one stored record share its form: whoever reads it must not change it.
 */

const checks = nullThenObject();
/**
 * These four definitions are shared by several kinds below, so changing one changes each service
 * that lists it.
 */
const serviceTitle = field<string>();
const version = field<string>();
/**
 * The member is called `operationsMetadata`, but the kind it asks for is the singular
 * 'operationMetadata'.
 */
const operationsMetadata = requiredReferenceRecord('operationMetadata');
const rootLayer = requiredReference('layerMetadata');

/**
 * Formats and both addresses may be missing even when their parent is there, so a reader has to
 * allow for an operation with only a `get` or only a `post`.
 */
export const OperationMetadata = recordKind(
  'OperationMetadata',
  { checks, form: 'fixed' },
  {
    id,
    parameters: field<{ readonly formats?: string[] }>(),
    endpoints: field<{ readonly get?: string; readonly post?: string }>(),
  },
);

export const EndpointMetadata = recordKind(
  'EndpointMetadata',
  { checks },
  { id, providesAccessControlHeaders: field<boolean>(), connectionId: field<string>() },
);

/** A feature type as a WFS describes it; the schema of its attributes is another matter. */
export const WfsFeatureTypeMetadata = recordKind(
  'WfsFeatureTypeMetadata',
  { checks },
  {
    id,
    title: field<string>(),
    name: field<{ readonly localName: string; readonly namespace: string }>(),
    outputFormats: field<string[]>(),
    defaultCrs: field<string>(),
    otherCrses: field<readonly string[]>([]),
  },
);

export const TableMetadata = recordKind(
  'TableMetadata',
  { type: 'tableMetadata', checks: objectOnly('.') },
  { id, name: field<string>(), supportedCrses: field<string[]>(), type },
);

export const GpkgContentMetadata = recordKind(
  'GpkgContentMetadata',
  { type: 'gpkgContentMetadata', checks: recordWith(), keepsForm: true },
  {
    id,
    type,
    name: field<string>(),
    format: field<string>(),
    tileMatrixSetId: field<string>(),
    supportedCrses: field<string[]>(),
    dataType: field<'tiles' | 'features'>(),
  },
);

export const WmsServiceMetadata = recordKind(
  'WmsServiceMetadata',
  { type: 'wmsServiceMetadata', checks, form: 'fixed', keepsForm: 'byAsset' },
  { id, type: storedType, operationsMetadata, rootLayer, serviceTitle, version },
);

export const QaptServiceMetadata = recordKind(
  'QaptServiceMetadata',
  { type: 'qaptServiceMetadata', checks, form: 'fixed', keepsForm: 'byAsset' },
  { id, type: storedType, rootLayer },
);

/** Capabilities without layers are of no use; refusing them lets the next source of metadata answer. */
function requireRootLayer(form: PlainObject): PlainObject {
  // The id in the message tells which stored record was refused.
  if (isAbsent(form.rootLayer)) throw new Error(`The service metadata ${form.id} has no root layer`);
  // `finishForm` has to hand back a form, here the same one unchanged.
  return form;
}

/**
 * The root layer is of the WMTS kind, so the shared `rootLayer` cannot be used. It is a plain
 * `reference`, and `requireRootLayer` makes it compulsory: a record without one fails as its form
 * is finished, not later when somebody reads the layer.
 */
export const WmtsServiceMetadata = recordKind(
  'WmtsServiceMetadata',
  {
    type: 'wmtsServiceMetadata',
    checks,
    form: 'fixed',
    keepsForm: 'byAsset',
    finishForm: requireRootLayer,
  },
  {
    id,
    type: storedType,
    operationsMetadata,
    rootLayer: reference('wmtsLayerMetadata'),
    serviceTitle,
    version,
    tileMatrixSets: field<object[]>(),
  },
);

/**
 * Feature types form a flat list, so there is no root layer to require here.
 */
export const WfsServiceMetadata = recordKind(
  'WfsServiceMetadata',
  { type: 'wfsServiceMetadata', checks, form: 'fixed', keepsForm: 'byAsset' },
  {
    id,
    type: storedType,
    operationsMetadata,
    featureTypes: references('featureTypeMetadata').kept(),
    serviceTitle,
    version,
  },
);

export const DbServiceMetadata = recordKind(
  'DbServiceMetadata',
  { type: 'dbServiceMetadata', checks: objectOnly('.'), keepsForm: 'byAsset' },
  { id, tables: references('tableMetadata').kept(), type: storedType },
);

/**
 * Contents name their matrix set by the text `tileMatrixSetId`, while the sets themselves are
 * references in `tileMatrixSets`; a reader has to match the two by id.
 */
export const GpkgServiceMetadata = recordKind(
  'GpkgServiceMetadata',
  { type: 'gpkgServiceMetadata', checks: recordWith(), keepsForm: 'byAsset' },
  {
    id,
    type,
    serviceTitle,
    tileMatrixSets: references('tileMatrixSetMetadata').kept(),
    contents: references('gpkgContentMetadata').kept(),
  },
);

/**
 * The layers are kept as one plain object and not as references, and the checks demand it together
 * with the id and the title.
 */
export const ZentroServiceMetadata = recordKind(
  'ZentroServiceMetadata',
  {
    type: 'zentroServiceMetadata',
    checks: plainRecordWith({
      id: checkIfIsNonEmptyString,
      layersInfo: checkIfIsObject,
      serviceTitle: checkIfIsNonEmptyString,
    }),
  },
  { id, layersInfo: field<object>(), serviceTitle, type },
);

/**
 * The checks cover each member except `type`, so a new compulsory member has to be added in both
 * places. They refuse an empty address, but look only at whether the sets are arrays, not at what
 * these hold.
 */
export const VectorServiceMetadata = recordKind(
  'VectorServiceMetadata',
  {
    type: 'vectorServiceMetadata',
    assetBasedName: 'VectorServiceMetadataAssetBased',
    checks: recordWith({
      id: checkIfIsNonEmptyString,
      styleSets: checkIfIsArray,
      vectorSets: checkIfIsArray,
      liveUrl: checkIfIsNonEmptyString,
      styleSetSymbolsUrl: checkIfIsNonEmptyString,
      styleSetUrl: checkIfIsNonEmptyString,
      tileUrl: checkIfIsNonEmptyString,
      tileInfoUrl: checkIfIsNonEmptyString,
    }),
  },
  {
    id,
    liveUrl: field<string>(),
    styleSetSymbolsUrl: field<string>(),
    styleSetUrl: field<string>(),
    styleSets: field<object[]>(),
    tileInfoUrl: field<string>(),
    tileUrl: field<string>(),
    type,
    vectorSets: field<PlainObject[]>(),
  },
);

/**
 * Both the type and the patterns below are derived from this list, so a new kind of service
 * metadata is added here alone. Tables and GeoPackage contents have a `type` too, but they are
 * parts reached from a service's record and do not belong in it.
 */
const metadataKinds = [
  WmsServiceMetadata,
  QaptServiceMetadata,
  WmtsServiceMetadata,
  WfsServiceMetadata,
  DbServiceMetadata,
  GpkgServiceMetadata,
  ZentroServiceMetadata,
  VectorServiceMetadata,
] as const;

export type ServiceMetadataModel = Serialisable<Sketch<AnyOf<KindRecord<(typeof metadataKinds)[number]>>>>;
/**
 * The kinds are told apart by the `type` in their options, so no two in the list may share one.
 */
export const serviceMetadataPatterns = byType<ServiceMetadataModel>(metadataKinds);
