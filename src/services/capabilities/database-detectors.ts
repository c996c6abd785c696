import type { CrsBase } from '../../geo';
import { InvalidArgument, isAbsent } from '../../kernel/checks';
import { findFsds } from '../../kernel/objects';
import type { ServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';
import {
  checkAreObjects,
  type LayerInfoResult,
  MetadataCapabilitiesDetector,
  type ServiceMetadata,
  type TableRecord,
} from './capabilities';
import { storedMetadata } from './stored-metadata';
import { findNamedLayer, TileMatrixDetector } from './tile-matrix-detectors';

/** Detectors of the databases on the device, of which only the configuration knows anything. */

export class GpkgLocalCapabilitiesDetector extends TileMatrixDetector<TableRecord, ServiceMetadata> {
  protected readonly titleMember = 'name';

  constructor() {
    super(storedMetadata);
  }

  /** A file has no endpoints. */
  override async getEndpointMetadata(): Promise<never> {
    throw new Error('NotImplemented');
  }

  protected override layerNameOf(fsdAsset: Partial<SourceRecord>): string {
    const [fsd] = findFsds(fsdAsset, ({ service }) => service?.dbType === 'gpkg');
    if (fsd === undefined) throw new InvalidArgument('fsd does not exist');
    if (fsd.type !== 'dbTileLayer' && fsd.type !== 'dbFeatureType') {
      throw new InvalidArgument(
        'Provided feature source description must be dbTileLayer or dbFeatureType type',
      );
    }
    return (fsd.type === 'dbTileLayer' ? fsd.layerName : fsd.tableName) ?? '';
  }

  protected async findLayer(serviceModel: ServiceModel, layerName: string) {
    const detectedCaps = await this.getServiceMetadata(serviceModel);
    return { layerInfo: findNamedLayer(detectedCaps.contents, layerName), detectedCaps };
  }

  /** Tiles are stored in one set, whatever the map's CRS. */
  protected async findTileMatrixSet({
    layerInfo,
    detectedCaps,
  }: LayerInfoResult<TableRecord, ServiceMetadata>) {
    return detectedCaps.tileMatrixSets?.find(({ id }) => id === layerInfo.tileMatrixSetId);
  }

  protected async supportsCrs(serviceModel: ServiceModel, layerName: string, crsCode: string) {
    const { layerInfo } = await this.findLayer(serviceModel, layerName);
    return layerInfo.supportedCrses?.includes(crsCode) ?? false;
  }
}

export class DbLocalCapabilitiesDetector extends MetadataCapabilitiesDetector {
  constructor() {
    super(storedMetadata);
  }

  override async verifyIfLayerSupportsCrs(
    serviceModel: ServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Pick<CrsBase, 'getCode'>,
  ): Promise<boolean> {
    checkAreObjects({ serviceModel, fsdAsset, crs });
    const { tables } = await this.getServiceMetadata(serviceModel);
    const [fsd] = findFsds(fsdAsset, ({ type }) => type === 'dbFeatureType');
    if (fsd === undefined) throw new InvalidArgument('dbFeatureType fsd does not exist');
    const table = tables?.find(({ name }) => name === fsd.tableName);
    return table?.supportedCrses?.includes(crs.getCode()) ?? false;
  }

  override async getName(serviceModel: ServiceModel, fsdAsset: Partial<SourceRecord>): Promise<string> {
    checkAreObjects({ serviceModel, fsdAsset });
    const { tables } = await this.getServiceMetadata(serviceModel);
    const table = tables?.find(({ name }) => name === fsdAsset.tableName);
    if (isAbsent(table?.name)) throw new InvalidArgument('name is not provided');
    return table.name;
  }
}
