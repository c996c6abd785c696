/*
 * Reads the title, styles and footprints of single pictures from an image server's discovery
 * answer. These questions go through getDataset, which calls the locked detectWMSQuobeCapabilities
 * to build the address, which in turn calls the memoized discover to fetch and parse. Several
 * questions about one picture thus share one answer. A footprint in pixels that the server does
 * not list is computed from its first ground footprint and the picture's file.
 */
import { type CoordinatesTransformer, type CRSManager, LineString, type Position } from '../../geo';
import { InvalidArgument, isAbsent, isObject } from '../../kernel/checks';
import { bodyOnly, createHttpClient, failFromStatus } from '../../kernel/http';
import { PromiseLocker } from '../../kernel/locks';
import { Memoizator } from '../../kernel/memoizator';
import type { ServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';
import { CapabilitiesDetectorBase, type EndpointMetadata, type ServiceMetadata } from './capabilities';

/** Where an image lies in one coordinate system. */
export interface Footprint {
  readonly srs: string;
  readonly bbox: {
    readonly minx: number;
    readonly miny: number;
    readonly maxx: number;
    readonly maxy: number;
  };
  readonly native?: boolean;
}

interface ImageDataset {
  readonly title: string;
  readonly styles?: readonly { readonly name: string }[];
  readonly footprints?: readonly Footprint[];
}

/**
 * Either member may be missing: an error makes discover throw, and a missing dataset makes
 * getDataset throw.
 */
export interface DiscoveryAnswer {
  readonly error?: string;
  readonly dqninfo?: { readonly dataset?: ImageDataset };
}

interface ImageFile {
  getFullName(): Promise<string | undefined>;
}

interface ImageService extends ServiceModel {
  getCapabilitiesUrl(): Promise<string>;
}

/** The description of an image's layer. */
export interface ImageLayer {
  getLayerName(): Promise<string | undefined>;
  getService(): Promise<ServiceModel>;
  getLocalFileInfo(): Promise<ImageFile>;
}

const client = bodyOnly(createHttpClient(failFromStatus()));
const pixels = 'CRS:1';

/** Asks an image web server for one picture at a time. */
export class WmsQuobeCapabilitiesDetector extends CapabilitiesDetectorBase {
  constructor(
    private readonly crsManager: Pick<CRSManager, 'getCRS'>,
    private readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometry'>,
  ) {
    super();
  }

  override async getServiceMetadata(): Promise<ServiceMetadata> {
    return {};
  }

  override async getEndpointMetadata(): Promise<EndpointMetadata> {
    return {};
  }

  override async verifyIfLayerSupportsCrs(): Promise<boolean> {
    // True for any system, without a request.
    return true;
  }

  /** The picture's title, which is a file name, without its extension. */
  override async getName(serviceModel: ServiceModel, { layerName }: Partial<SourceRecord>): Promise<string> {
    if (!isObject(serviceModel)) throw new InvalidArgument('Invalid serviceModel provided.');
    const { title } = await this.getDataset(serviceModel, layerName ?? '');
    // Cuts from the last dot, so 'scene.v2.jp2' becomes 'scene.v2' and 'plain' stays. The slash in
    // the class keeps a dot in a folder name from counting.
    return title.replace(/\.[^./]+$/, '');
  }

  async getStyleNames(serviceModel: ServiceModel, layerName: string): Promise<string[]> {
    const { styles = [] } = await this.getDataset(serviceModel, layerName);
    return styles.map(({ name }) => name);
  }

  /** One picture after another. */
  readonly detectWMSQuobeCapabilities = new PromiseLocker('WmsQuobeCapabilitiesDetector').liftToLocked(
    async (serviceModel: ServiceModel, layerName: string): Promise<DiscoveryAnswer> => {
      const address = await (serviceModel as ImageService).getCapabilitiesUrl();
      // The address must already have a query, since the parameter is added with '&'. Layer 'a'
      // gives '&dataset=%2Fa'; a slash within the name is encoded as well.
      return this.discover(`${address}&dataset=${encodeURIComponent(`/${layerName}`)}`);
    },
  );

  /** The picture's place in that system; nothing when the server does not tell. Its own pixels are worked out. */
  async getLayerFootprint(layer: ImageLayer, crsCode: string): Promise<Footprint | undefined> {
    const [layerName, serviceModel] = await Promise.all([layer.getLayerName(), layer.getService()]);
    const { footprints = [] } = await this.getDataset(serviceModel, layerName ?? '');
    const known = footprints.find(({ srs }) => srs === crsCode);
    // A footprint that the server lists wins, even for the pixel system; only that system goes on
    // to be computed.
    if (known !== undefined || crsCode !== pixels) return known;
    const [onGround] = footprints;
    if (onGround === undefined) throw new Error('InvalidState: Missing footprints response');
    return this.toPixels(onGround, await layer.getLocalFileInfo());
  }

  /** Answers, also refusals, are kept by address: two servers may have pictures of the same name. */
  private readonly discover = new Memoizator().lift(async (address: string): Promise<DiscoveryAnswer> => {
    const answer = JSON.parse((await client(address)) as string) as DiscoveryAnswer;
    // Thrown inside the memoized function, so that the refusal is remembered for this address.
    if (!isAbsent(answer.error)) throw new Error(answer.error);
    return answer;
  });

  private async getDataset(serviceModel: ServiceModel, layerName: string): Promise<ImageDataset> {
    const dataset = (await this.detectWMSQuobeCapabilities(serviceModel, layerName)).dqninfo?.dataset;
    if (isAbsent(dataset)) throw new InvalidArgument('Dataset is required');
    return dataset;
  }

  private async toPixels({ srs, bbox }: Footprint, file: ImageFile): Promise<Footprint> {
    // The fixed axis order puts east before north, as the corner pairs of the diagonal below
    // assume.
    const [groundCrs, imageFileUri] = await Promise.all([
      this.crsManager.getCRS({ base: srs, fixedAxes: 'enu' }),
      file.getFullName(),
    ]);
    // Upper right first, lower left second: the destructuring of the transformed line relies on
    // this order.
    const diagonal = new LineString(groundCrs, [
      [bbox.maxx, bbox.maxy],
      [bbox.minx, bbox.miny],
    ]);
    const imageCrs = await this.crsManager.getCRS({ base: pixels, elevationFileUri: null, imageFileUri });
    const inPixels = await this.coordinatesTransformer.transformGeometry(diagonal, imageCrs);
    const [[right, top], [left, bottom]] = inPixels.getCoords() as [Position, Position];
    // Assumes the image's origin at its upper left, so one coordinate of each corner is about zero
    // and the larger one is the extent. Corners (400, 0) and (0, 300) give maxx 400 and maxy 300,
    // and the same would follow if both pairs were swapped.
    return {
      native: false,
      srs: pixels,
      bbox: { maxx: Math.max(right, top), maxy: Math.max(left, bottom), minx: 0, miny: 0 },
    };
  }
}
