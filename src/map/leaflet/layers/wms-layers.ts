import L from 'leaflet';
import { type AxisOrder, type Box, type CRSManager, reorderBox } from '../../../geo';
import { withoutQuery } from '../../../kernel/addresses';
import { isAbsent } from '../../../kernel/checks';
import { getLogger } from '../../../kernel/logging';
import type { Pending } from '../../../kernel/promises';
import type { ModelProvider } from '../../../model/document/model-manager';
import type { ServiceRecord } from '../../display/cluster-properties';
import type { CrsAwareCluster } from '../../display/clusters';
import type { CapabilitiesSource } from '../../display/legend-clusterer';
import type { LayerCreator } from '../../display/legend-display';
import { crsOf, pixelsToPlane } from '../widget-crs';
import type { PictureLayerOptions } from './picture-layer';
import { boxOf } from './placement';
import { Map2DRedrawableMixin } from './redrawable';
import { Map2DNonTiledLayer, type View } from './single-image-layer';
import { getSources } from './sources';
import { tileLayerOf } from './tile-layer';
import { withParameters } from './with-parameters';

type WmsOptions = Omit<L.WMSOptions, 'crs'> & PictureLayerOptions;

const writeBox = (box: Box, axes: AxisOrder): string => reorderBox(box, 'enu', axes).join(',');

/** The widget would find a tile's box by way of degrees, which the corners of a large tile may not have. */
class WmsTileLayer extends L.TileLayer.WMS {
  constructor(
    url: string,
    options: WmsOptions,
    private readonly axes: AxisOrder,
  ) {
    super(url, options);
  }

  override getTileUrl(coords: L.Coords): string {
    const size = this.getTileSize();
    const pixels = L.bounds(coords.scaleBy(size), coords.scaleBy(size).add(size));
    const box = boxOf(pixelsToPlane(crsOf(this._map), pixels, coords.z));
    return super.getTileUrl(coords).replace(/bbox=[^&]*$/, `bbox=${writeBox(box, this.axes)}`);
  }
}

/** One picture of the whole view from a map service. */
class Map2DNonTiledWmsLayer extends Map2DNonTiledLayer {
  private readonly wmsParams: Readonly<Record<string, unknown>>;

  constructor(
    private readonly url: string,
    options: WmsOptions,
    private readonly axes: AxisOrder,
  ) {
    super(options);
    const { opacity: _opacity, pane: _pane, attribution: _attribution, ...parameters } = options;
    this.wmsParams = {
      service: 'WMS',
      request: 'GetMap',
      version: '1.1.1',
      layers: '',
      styles: '',
      format: 'image/jpeg',
      transparent: false,
      ...parameters,
    };
  }

  override getImageUrl({ box, width, height }: View): string {
    const systemKey = isAxisAware(this.wmsParams.version) ? 'crs' : 'srs';
    return withParameters(this.url, {
      ...this.wmsParams,
      [systemKey]: this._map.options.crs!.code,
      width,
      height,
      bbox: writeBox(box, this.axes),
    });
  }
}

/** From version 1.3.0 on, services take boxes in the axis order of the coordinate system. */
const isAxisAware = (version: unknown): boolean => Number.parseFloat(String(version)) >= 1.3;

const TiledLayer = tileLayerOf(WmsTileLayer);
const ImageLayer = Map2DRedrawableMixin(Map2DNonTiledWmsLayer, 'getImageUrl');

interface WmsInputs {
  readonly crsManager: Pick<CRSManager, 'getCRS'>;
  readonly capabilitiesDetectorFactory: { create(service: object): CapabilitiesSource };
  readonly modelManager: ModelProvider;
}

const wmsLogger = getLogger('Map2DWmsLayerCreator');

/** All legend entries of the cluster in one layer of their service. */
export const wmsLayerCreator =
  ({ crsManager, capabilitiesDetectorFactory, modelManager }: WmsInputs): LayerCreator<L.Layer> =>
  async (cluster) => {
    const service = cluster.service!;
    const detector = capabilitiesDetectorFactory.create(service);
    const model = await modelManager.getModel('service', service);
    const { version } = await detector.getServiceMetadata(model);
    const layer = await createWmsLayer(crsManager, cluster, {
      continuousWorld: true,
      minZoom: 0,
      maxZoom: 26,
      version: version ?? findRecordedVersion(service),
    });
    return { displayed: true, layer, type: 'wms' };
  };

function findRecordedVersion({ serviceMetadata }: ServiceRecord): string {
  const version = serviceMetadata?.version;
  if (version) {
    wmsLogger.warn('DEPRECATED will be removed in 19.0');
    return version;
  }
  wmsLogger.error('No service version can be found. Default version 1.1.1 will be used');
  return '1.1.1';
}

interface ZentroPlatformInputs extends Pick<WmsInputs, 'crsManager'> {
  /** Finds an address that admits the user, in place of the service's own. */
  readonly layerAuthorizationProviderFactory?: {
    create(cluster: CrsAwareCluster): Pending<{ getAuthorizedUrl(): Pending<string> }>;
  };
  /** Names a layer among those of all services of the platform. A service's id ends its address. */
  readonly compoundIdGenerator?: (layerName: string, serviceId: string) => string;
}

/** The same for services of the platform, which are not asked what they can do. */
export const zentroPlatformWmsLayerCreator =
  ({
    crsManager,
    layerAuthorizationProviderFactory,
    compoundIdGenerator,
  }: ZentroPlatformInputs): LayerCreator<L.Layer> =>
  async (cluster) => {
    const { version } = cluster.service!.serviceMetadata ?? {};
    const options = { continuousWorld: true, ...(version && { version }) };
    const ownUrl = cluster.service!.url!;
    const authorization = await layerAuthorizationProviderFactory?.create(cluster);
    const url = (await authorization?.getAuthorizedUrl()) ?? ownUrl;
    const serviceId = withoutQuery(ownUrl).split('/').at(-1)!;
    const nameLayer = (name: string) => compoundIdGenerator?.(name, serviceId) ?? name;
    const layer = await createWmsLayer(crsManager, cluster, options, url, nameLayer);
    return { displayed: true, layer, type: 'wms' };
  };

async function createWmsLayer(
  crsManager: WmsInputs['crsManager'],
  cluster: CrsAwareCluster,
  settings: WmsOptions & { continuousWorld: boolean },
  url = cluster.service!.url!,
  nameLayer = (name: string): string => name,
): Promise<L.Layer> {
  const { format, transparent, singleTile } = cluster.style.image;
  const names = (await getSources(cluster)).map((source) => source.getLayerName());
  const options = {
    ...settings,
    layers: (await Promise.all(names)).map((name) => nameLayer(name ?? '')).join(','),
    // Whatever stands in the options is asked of the service, also without a value.
    ...(!isAbsent(format) && { format }),
    ...(!isAbsent(transparent) && { transparent }),
    opacity: cluster.opacity,
  };
  // The display CRS may be shown with other axes than its own; services know only these.
  const axes = (await crsManager.getCRS(cluster.crs.getCode())).getAxes();
  // Services up to version 1.1.1 take boxes with the east first.
  const boxAxes = isAxisAware(settings.version) ? axes : 'enu';
  if (singleTile === true) return new ImageLayer(url, options, boxAxes);
  // Degrees end, and some services refuse what lies beyond.
  const limits = cluster.crs.getIsGeographic() ? { bounds: L.latLngBounds([-90, -180], [90, 180]) } : {};
  return new TiledLayer(url, { ...options, ...limits }, boxAxes);
}
