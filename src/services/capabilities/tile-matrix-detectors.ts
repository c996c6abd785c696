/*
 * Finds layers, tile matrix sets and coordinate system support for tiled services, either in
 * stored metadata or by asking the backend. The abstract class checks arguments and fixes the
 * sequence: a layer is found first, together with the capabilities or registration it came from,
 * and both are then used to find its matrix set. Subclasses supply the three lookups. The local
 * one searches the stored lists, while the backend one registers the service and builds a request
 * path from its connection.
 */
import type { CrsBase } from '../../geo';
import { checkIfIsString, isAbsent } from '../../kernel/checks';
import { type HttpClient, pathSegment } from '../../kernel/http';
import { PromiseMemo } from '../../kernel/memoizator';
import type { ServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';
import type { BackendRegistrations, Registration } from './backend-registrations';
import {
  checkAreObjects,
  type LayerInfoResult,
  type LayerRecord,
  MetadataCapabilitiesDetector,
  type ServiceMetadata,
  type TileMatrixResult,
  type TileMatrixSetRecord,
  type TileMatrixSource,
} from './capabilities';
import { storedMetadata } from './stored-metadata';

/** What is asked of services that cut their layers into tiles. Kinds differ in where they find the answers. */
export abstract class TileMatrixDetector<L extends object, C>
  extends MetadataCapabilitiesDetector
  implements TileMatrixSource<L, C>
{
  /** The member of a layer's record that holds its title. */
  protected abstract readonly titleMember: keyof L;

  /**
   * Has to reject when there is no such layer, since getName reads from layerInfo without a check.
   * The capabilities it returns alongside are what findTileMatrixSet works with.
   */
  protected abstract findLayer(
    serviceModel: ServiceModel,
    layerName: string,
    crsCode?: string,
  ): Promise<LayerInfoResult<L, C>>;

  /**
   * May give undefined; getTileMatrix then still returns the layer, with tileMatrixInfo undefined.
   */
  protected abstract findTileMatrixSet(
    layer: LayerInfoResult<L, C>,
    crsCode: string,
  ): Promise<TileMatrixSetRecord | undefined>;

  protected abstract supportsCrs(
    serviceModel: ServiceModel,
    layerName: string,
    crsCode: string,
  ): Promise<boolean>;

  /**
   * Refuses an asset without a text name before any lookup is made.
   */
  protected layerNameOf({ layerName }: Partial<SourceRecord>): string {
    checkIfIsString('fsdAsset.layerName', layerName);
    return layerName;
  }

  async getLayerInfo(
    serviceModel: ServiceModel,
    layerName: string,
    crsCode?: string,
  ): Promise<LayerInfoResult<L, C>> {
    checkAreObjects({ serviceModel });
    checkIfIsString('legendItemId', layerName);
    return this.findLayer(serviceModel, layerName, crsCode);
  }

  async getTileMatrix(
    serviceModel: ServiceModel,
    layerName: string,
    crsCode: string,
  ): Promise<TileMatrixResult<L, C>> {
    checkIfIsString('crsCode', crsCode);
    // Must come before the matrix set, which is found through the layer's links. The code goes
    // along because a subclass may look the layer up by system.
    const layer = await this.getLayerInfo(serviceModel, layerName, crsCode);
    return { ...layer, tileMatrixInfo: await this.findTileMatrixSet(layer, crsCode), crsCode };
  }

  override async verifyIfLayerSupportsCrs(
    serviceModel: ServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Pick<CrsBase, 'getCode'>,
  ): Promise<boolean> {
    checkAreObjects({ serviceModel, fsdAsset, crs });
    return this.supportsCrs(serviceModel, this.layerNameOf(fsdAsset), crs.getCode());
  }

  override async getName(
    serviceModel: ServiceModel,
    fsdAsset: Partial<SourceRecord>,
  ): Promise<string | undefined> {
    checkAreObjects({ fsdAsset });
    const { layerInfo } = await this.getLayerInfo(serviceModel, this.layerNameOf(fsdAsset));
    // A null title becomes undefined, so that there is one form for no name.
    return (layerInfo[this.titleMember] as string | null | undefined) ?? undefined;
  }
}

/** The layer of that name among those that the stored metadata list. */
export function findNamedLayer<L extends { readonly name?: string | null }>(
  layers: readonly L[] | null | undefined,
  layerName: string,
): L {
  // Takes the first exact match; a missing list fails in the same way as an unknown name.
  const layer = layers?.find(({ name }) => name === layerName);
  if (layer !== undefined) return layer;
  throw new Error(`IllegalState: detected capabilities has no layer named "${layerName}"`);
}

export class WmtsLocalCapabilitiesDetector extends TileMatrixDetector<LayerRecord, ServiceMetadata> {
  protected readonly titleMember = 'title';

  constructor() {
    // Makes the inherited getServiceMetadata read from the configuration, so the lookups below
    // fail for services without stored metadata.
    super(storedMetadata);
  }

  protected async findLayer(serviceModel: ServiceModel, layerName: string) {
    const detectedCaps = await this.getServiceMetadata(serviceModel);
    // Only the layers directly below the root are searched, not their children.
    return { layerInfo: findNamedLayer(detectedCaps.rootLayer?.layers, layerName), detectedCaps };
  }

  protected async findTileMatrixSet(
    { layerInfo, detectedCaps }: LayerInfoResult<LayerRecord, ServiceMetadata>,
    crsCode: string,
  ) {
    // A layer without links gets an empty list, and so no matrix set.
    const linkedIds = (layerInfo.tileMatrixSetLinks ?? []).map(({ tileMatrixSetId }) => tileMatrixSetId);
    return detectedCaps.tileMatrixSets?.find(
      ({ id, supportedCRS }) => supportedCRS === crsCode && linkedIds.includes(id),
    );
  }

  protected async supportsCrs(serviceModel: ServiceModel, layerName: string, crsCode: string) {
    const { rootLayer } = await this.getServiceMetadata(serviceModel);
    // An unknown layer gives false here, whereas findLayer throws for it.
    return (rootLayer?.layers ?? []).some(({ name, crs }) => name === layerName && crs?.includes(crsCode));
  }
}

/** The backend answers for one layer at a time: the capabilities of such services can be large. */
export class WmtsBackendCapabilitiesDetector extends TileMatrixDetector<LayerRecord, Registration> {
  protected readonly titleMember = 'title';
  /**
   * Keyed by the whole path, which contains the connection, so equal layer names on different
   * connections stay apart.
   */
  private readonly answers = new PromiseMemo<string, unknown>();

  constructor(
    private readonly registrations: BackendRegistrations,
    private readonly backendClient: HttpClient,
  ) {
    super(registrations);
  }

  protected async findLayer(serviceModel: ServiceModel, layerName: string, crsCode?: string) {
    const detectedCaps = await this.registrations.register(serviceModel);
    // Without a system the two segments are left out, so the name lookup and the matrix lookup of
    // one layer use different paths and are remembered separately.
    const inCrs = crsCode === undefined ? [] : ['crsCode', crsCode];
    const path = connectionPath(detectedCaps, 'legendItem', layerName, ...inCrs);
    return { layerInfo: (await this.askOnce(path)) as LayerRecord, detectedCaps };
  }

  protected async findTileMatrixSet({ layerInfo, detectedCaps }: LayerInfoResult<LayerRecord, Registration>) {
    // Takes the first link without comparing systems, as getTileMatrix has already asked for the
    // layer in the wanted one. Where the local detector would give undefined, a missing link is an
    // error here.
    const setId = layerInfo.tileMatrixSetLinks?.[0]?.tileMatrixSetId;
    if (isAbsent(setId)) throw new Error('No appropriate tilematrixSet');
    return (await this.askOnce(connectionPath(detectedCaps, 'tileMatrixSet', setId))) as TileMatrixSetRecord;
  }

  protected async supportsCrs(serviceModel: ServiceModel, layerName: string, crsCode: string) {
    const registration = await this.registrations.register(serviceModel);
    const path = connectionPath(registration, 'canLayerBeDisplayed', layerName, 'crsCode', crsCode);
    // Goes straight to the client and not through askOnce, so this answer is not remembered and
    // each call sends a request.
    return ((await this.backendClient(path)) as { readonly canBeDisplayed: boolean }).canBeDisplayed;
  }

  private askOnce(path: string): Promise<unknown> {
    // The function is passed unevaluated so that the memo can call it only for a path it does not
    // yet hold.
    return this.answers.get(path, () => this.backendClient(path));
  }
}

function connectionPath({ connectionId }: Registration, ...segments: readonly string[]): string {
  if (isAbsent(connectionId)) throw new Error('The backend has no connection to the service');
  // For connection '7' and layer 'roads' the pieces are connection, 7, legendItem and roads. Each
  // goes through pathSegment by itself before the separating slashes are added.
  return ['connection', connectionId, ...segments].map(pathSegment).join('/');
}
