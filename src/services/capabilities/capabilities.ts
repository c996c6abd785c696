import type { CrsBase } from '../../geo';
import { checkIfIsObject, InvalidArgument } from '../../kernel/checks';
import type { ServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';

/**
 * What services say of themselves, and the questions that the rest of the client asks about it. The records are
 * shared by all who ask: nobody changes them. Stored ones hold null for what they do not know.
 */

export interface OperationRecord {
  readonly endpoints?: { readonly get?: string | undefined; readonly post?: string | undefined } | null;
  readonly parameters?: { readonly formats?: readonly string[] | undefined } | null;
}

/** One layer of a WMS, a WMTS or a published map. */
export interface LayerRecord {
  readonly id?: string | null;
  readonly name?: string | null;
  readonly title?: string | null;
  readonly crs?: readonly string[] | null;
  readonly isQueryable?: boolean;
  readonly layers?: readonly LayerRecord[] | null;
  /** Of a WMS: where the picture for the legend is found. */
  readonly style?: { readonly legendUrl?: { readonly onlineResource?: string } };
  /** Of a WMTS, like the links. */
  readonly styles?: readonly string[] | null;
  readonly formats?: readonly string[] | null;
  /** Addresses of a WMTS with places for a tile's level, row and column. */
  readonly resources?:
    | readonly { readonly format: string; readonly resourceType: string; readonly template: string }[]
    | null;
  readonly tileMatrixSetLinks?: readonly { readonly tileMatrixSetId?: string | null }[] | null;
}

export interface FeatureTypeRecord {
  readonly name?: { readonly localName: string; readonly namespace?: string };
  readonly title?: string;
  readonly outputFormats?: readonly string[];
  readonly defaultCrs?: string;
  readonly otherCrses?: readonly (string | readonly string[])[];
}

/** A table of a local database, or one content of a GeoPackage. */
export interface TableRecord {
  readonly id?: string;
  readonly name?: string;
  readonly supportedCrses?: readonly string[];
  readonly tileMatrixSetId?: string;
  readonly dataType?: 'tiles' | 'features';
}

export interface TileMatrixRecord {
  readonly identifier: string;
  readonly tileWidth: number;
  readonly tileHeight: number;
  readonly matrixWidth: number;
  readonly matrixHeight: number;
  readonly scaleDenominator: number;
  /** In the coordinates of the set's CRS. */
  readonly topLeftCorner: readonly [number, number];
}

export interface TileMatrixSetRecord {
  readonly id: string;
  readonly supportedCRS: string;
  readonly tileMatrices?: readonly TileMatrixRecord[];
}

export interface ServiceMetadata {
  readonly version?: string | null;
  readonly operationsMetadata?: Readonly<Record<string, OperationRecord>> | null;
  readonly rootLayer?: LayerRecord | null;
  readonly featureTypes?: readonly FeatureTypeRecord[];
  readonly tables?: readonly TableRecord[];
  readonly contents?: readonly TableRecord[];
  readonly tileMatrixSets?: readonly TileMatrixSetRecord[] | null;
}

export interface EndpointMetadata {
  /** False when the service does not answer pages of other origins. */
  readonly providesAccessControlHeaders?: boolean | undefined;
  /** The backend's connection to the service. */
  readonly connectionId?: string | undefined;
}

export interface LayerInfoResult<L = LayerRecord, C = unknown> {
  readonly layerInfo: L;
  /** All that is known of the service: its stored metadata, or the backend's answer about it. */
  readonly detectedCaps: C;
}

export interface TileMatrixResult<L = LayerRecord, C = unknown> extends LayerInfoResult<L, C> {
  /** Its `supportedCRS` is that of the tiles. Absent when the layer has none for the asked CRS. */
  readonly tileMatrixInfo: TileMatrixSetRecord | undefined;
  readonly crsCode: string;
}

/** What the detectors of WMTS and GeoPackages offer beside the rest. */
export interface TileMatrixSource<L = LayerRecord, C = unknown> {
  getLayerInfo(
    serviceModel: ServiceModel,
    layerName: string,
    crsCode?: string,
  ): Promise<LayerInfoResult<L, C>>;
  getTileMatrix(
    serviceModel: ServiceModel,
    layerName: string,
    crsCode: string,
  ): Promise<TileMatrixResult<L, C>>;
}

export interface MetadataSource {
  getServiceMetadata(serviceModel: ServiceModel): Promise<ServiceMetadata>;
  getEndpointMetadata(serviceModel: ServiceModel): Promise<EndpointMetadata>;
}

function notImplemented(): never {
  throw new Error('Not implemented');
}

/**
 * What is asked of the services of one kind. `fsdAsset` is the record of the layer's feature source, its service in
 * place. A kind lacks the operations that it does not override.
 */
export abstract class CapabilitiesDetectorBase implements MetadataSource {
  getServiceMetadata(_serviceModel: ServiceModel): Promise<ServiceMetadata> {
    return notImplemented();
  }

  getEndpointMetadata(_serviceModel: ServiceModel): Promise<EndpointMetadata> {
    return notImplemented();
  }

  verifyIfLayerSupportsCrs(
    _serviceModel: ServiceModel,
    _fsdAsset: Partial<SourceRecord>,
    _crs: Pick<CrsBase, 'getCode'>,
  ): Promise<boolean> {
    return notImplemented();
  }

  /** The layer's title. */
  getName(_serviceModel: ServiceModel, _fsdAsset: Partial<SourceRecord>): Promise<string | undefined> {
    return notImplemented();
  }
}

/** Answers from the metadata of services, wherever these come from. */
export abstract class MetadataCapabilitiesDetector extends CapabilitiesDetectorBase {
  constructor(private readonly source: MetadataSource) {
    super();
  }

  override getServiceMetadata(serviceModel: ServiceModel): Promise<ServiceMetadata> {
    return this.source.getServiceMetadata(serviceModel);
  }

  override getEndpointMetadata(serviceModel: ServiceModel): Promise<EndpointMetadata> {
    return this.source.getEndpointMetadata(serviceModel);
  }
}

export function checkAreObjects(args: Readonly<Record<string, unknown>>): void {
  for (const [name, value] of Object.entries(args)) checkIfIsObject(name, value);
}

/** For each argument whether it is valid. */
export function checkAreValid(args: Readonly<Record<string, boolean>>): void {
  for (const [name, isValid] of Object.entries(args)) {
    if (!isValid) throw new InvalidArgument(`Invalid ${name} provided`);
  }
}
