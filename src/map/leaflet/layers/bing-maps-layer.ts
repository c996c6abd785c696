/*
 * Makes Leaflet layers of Bing Maps tiles. The creator checks the legend entry's source and
 * service, asks the metadata service for a tile address template with its subdomains, and builds a
 * layer from the answer. From then on the layer fills the template for each tile by itself, with
 * no further question to the metadata service.
 */
import L from 'leaflet';
import { checkThat, InvalidArgument, isAbsent } from '../../../kernel/checks';
import { errorText } from '../../../kernel/errors';
import {
  bodyOnly,
  convertMime,
  createHttpClient,
  failFromStatus,
  type HttpClient,
  timeoutAfter,
} from '../../../kernel/http';
import type { LayerCreator } from '../../display/legend-display';
import { checkHasOneEntry, getSources } from './sources';
import { tileLayerOf } from './tile-layer';

const defaultMetadataUrlTemplate =
  'https://dev.virtualearth.net/REST/v1/Imagery/Metadata/{imagerySet}?key={bingMapsKey}&include=ImageryProviders';
const imagerySets = ['Aerial', 'AerialWithLabels', 'Road'];
const metadataTimeout = 30_000;

/**
 * The client for every creator that is not given one of its own.
 */
const metadataClient: HttpClient = bodyOnly(
  createHttpClient(convertMime(), timeoutAfter(metadataTimeout), failFromStatus()),
);

/** One digit for each level: the quarter of the square above it in which the tile lies. */
export const quadkeyOf = ({ x, y, z }: Record<'x' | 'y' | 'z', number>): string =>
  Array.from({ length: z }, (_, level) => {
    // Levels run from the coarsest, so the highest bit comes first. For x = 2, y = 1, z = 2 the
    // bits are 1 and 0, then 0 and 1, which gives "12". At z = 0 the key is empty.
    const bit = z - 1 - level;
    return ((x >> bit) & 1) + 2 * ((y >> bit) & 1);
  }).join('');

/** The template has places for a tile's quadkey and subdomain and for the culture, which sets the language. */
class Map2DBingMapsLayer extends L.TileLayer {
  constructor(
    private readonly tileUrlTemplate: string,
    private readonly subdomains: readonly string[],
    private readonly culture: string,
    options?: L.TileLayerOptions,
  ) {
    super(tileUrlTemplate, options);
  }

  /**
   * The subdomain follows from the coordinates, so a tile has the same address each time and can
   * come from the browser's cache. With four subdomains, x = 5 and y = 2 give index 7 % 4 = 3.
   */
  override getTileUrl(coords: L.Coords): string {
    return L.Util.template(this.tileUrlTemplate, {
      quadkey: quadkeyOf(coords),
      subdomain: this.subdomains[(coords.x + coords.y) % this.subdomains.length],
      culture: this.culture,
    });
  }
}

const BingMapsLayer = tileLayerOf(Map2DBingMapsLayer);

/** What the service says of an imagery set, as far as it is used. */
interface ImageryMetadata {
  readonly resourceSets?: readonly {
    readonly resources?: readonly { readonly imageUrl?: string; readonly imageUrlSubdomains?: string[] }[];
  }[];
}

/** The tiles' address is asked of the service, for each layer once. The key stands in no error. */
export const bingMapsLayerCreator =
  (client = metadataClient): LayerCreator<L.Layer> =>
  async (cluster) => {
    // The checks stand before the request, so a wrong configuration fails without asking the
    // service.
    checkHasOneEntry(cluster);
    const [source] = await getSources(cluster);
    checkThat(source !== undefined, 'dataset must have a source');
    const { imagerySet, culture } = await source.toAsset();
    const { key, url } = cluster.service!;
    checkTexts({ imagerySet, culture });
    if (typeof key !== 'string') throw new InvalidArgument('bingMapsKey is mandatory. It has to be a string');
    if (!isAbsent(imagerySet) && !imagerySets.includes(imagerySet as string)) {
      throw new InvalidArgument("only 'Aerial', 'AerialWithLabels', 'Road' are suppored as imagerySet");
    }
    // The key is encoded, since an `&` or `#` in it would otherwise cut the query short. The
    // imagery set has already been held against the list.
    const address = L.Util.template(url ?? defaultMetadataUrlTemplate, {
      imagerySet: imagerySet ?? 'Aerial',
      bingMapsKey: encodeURIComponent(key),
    });
    const { imageUrl, imageUrlSubdomains } = await readMetadata(client, address);
    // The service names http whichever way it was asked.
    const tileUrl = /^https:/i.test(address) ? imageUrl.replace(/^http:/i, 'https:') : imageUrl;
    // The cast holds because `checkTexts` has refused whatever is neither absent nor a string.
    const layer = new BingMapsLayer(tileUrl, imageUrlSubdomains, (culture ?? 'en-US') as string, {
      opacity: cluster.opacity,
    });
    return { displayed: true, layer, type: 'bing' };
  };

/**
 * Absent values pass, as the caller has defaults for them.
 */
function checkTexts(texts: Readonly<Record<string, unknown>>): void {
  for (const [name, text] of Object.entries(texts)) {
    if (!isAbsent(text) && typeof text !== 'string') throw new InvalidArgument(`${name} has to be a string`);
  }
}

/**
 * Failures of the request and answers without the needed fields leave by the same catch, so
 * callers see one kind of message.
 */
async function readMetadata(client: HttpClient, address: string) {
  try {
    const metadata = (await client(address)) as ImageryMetadata;
    // Only the first resource of the first set counts. Empty or missing lists end in `{}` and so
    // in the error below.
    const { imageUrl, imageUrlSubdomains } = metadata.resourceSets?.[0]?.resources?.[0] ?? {};
    if (imageUrl === undefined || imageUrlSubdomains === undefined) {
      throw new Error('InvalidState: object containing metadata is invalid');
    }
    return { imageUrl, imageUrlSubdomains };
  } catch (error) {
    throw new Error(`ConnectionError: Cannot retrive Bing Maps metadata: ${errorText(error)}`);
  }
}
