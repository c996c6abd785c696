import L from 'leaflet';
import {
  bodyOnly,
  convertMime,
  createHttpClient,
  failFromStatus,
  type HttpClient,
  timeoutAfter,
} from '../../../kernel/http';
import { QaptLayerFsd, type QaptLegendEntry } from '../../../model/raster-sources';
import { appendPath } from '../../../model/service-addresses';
import { qaptDataContractNamespace } from '../../../services';
import type { LayerCreator } from '../../legend-display';
import { pixelsToPlane } from '../widget-crs';
import { type MapView, type Picture, PictureLayer, type PictureLayerOptions } from './picture-layer';
import { boxOf, cornersOf } from './placement';
import { clipToWorld, Map2DNonTiledLayer, type View } from './single-image-layer';
import { getSources } from './sources';

/** The publishing service draws a picture when it is asked to, and answers where the picture can be had. */

type Draw = (view: View, signal: AbortSignal, subdomain?: string) => Promise<string>;

const tileSize = 256;
const subdomains = 'abc';
/** Milliseconds after which a picture that is not drawn yet is asked for anew. */
const drawingTimeout = 60_000;
const drawingClient: HttpClient = bodyOnly(
  createHttpClient(convertMime(), timeoutAfter(drawingTimeout), failFromStatus()),
);
const formatCodes = new Map([['image/png', 0]]);

class Map2DQaptNonTiledLayer extends Map2DNonTiledLayer {
  constructor(
    protected readonly getImageUrl: Draw,
    options: PictureLayerOptions,
  ) {
    super(options);
  }
}

/** Asks for each square of the map's own grid. */
class Map2DQaptTileLayer extends PictureLayer {
  protected override readonly isTiled = true;

  constructor(
    private readonly draw: Draw,
    options: PictureLayerOptions,
  ) {
    super(options);
  }

  protected findPictures(view: MapView): Picture[] {
    const { crs, zoom } = view;
    const { min, max } = clipToWorld(view);
    const pictures: Picture[] = [];
    for (let row = Math.floor(min.y / tileSize); row * tileSize < max.y; row++) {
      for (let column = Math.floor(min.x / tileSize); column * tileSize < max.x; column++) {
        const corner = L.point(column, row).multiplyBy(tileSize);
        const box = boxOf(pixelsToPlane(crs, L.bounds(corner, corner.add([tileSize, tileSize])), zoom));
        const subdomain = subdomains[Math.abs(column + row) % subdomains.length];
        pictures.push({
          key: `${zoom} ${column} ${row}`,
          grid: String(zoom),
          corners: cornersOf(box),
          findAddress: (signal) => this.draw({ box, width: tileSize, height: tileSize }, signal, subdomain),
        });
      }
    }
    return pictures;
  }
}

const toSourceItem = ({ Id, LegendId }: QaptLegendEntry, index: number) => ({
  __type: `GetMapSourceLegendItem:${qaptDataContractNamespace}`,
  Id,
  Locatable: true,
  Name: index,
  LegendId,
});

/** All legend entries of the cluster in one layer. */
export const qaptLayerCreator =
  (client = drawingClient): LayerCreator<L.Layer> =>
  async (cluster) => {
    const lists = (await getSources(cluster)).map((source) => QaptLayerFsd.expect(source).getLegendEntries());
    const sourceItems = (await Promise.all(lists)).flatMap((list) => list ?? []).map(toSourceItem);
    const { url, application } = cluster.service!;
    const { format, singleTile } = cluster.style.image;
    const draw: Draw = async ({ box, width, height }, signal, subdomain) => {
      const answer = await client({
        path: L.Util.template(appendPath(url!, '/v1.0/Stateless/GetMap'), { s: subdomain }),
        headers: { 'Content-Type': 'application/json; charset=utf-8' },
        entity: {
          applicationID: application ?? '',
          width,
          height,
          scale: '1',
          imageFormat: formatCodes.get(format as string),
          crsId: cluster.crs.getCode(),
          range: { Bounds: box },
          sourceItems,
          filters: [],
          properties: [],
        },
        signal,
      });
      const { Url } = (answer ?? {}) as { Url?: unknown };
      if (typeof Url !== 'string') throw new Error('InvalidResponse: The service named no picture');
      return Url;
    };
    const Layer = singleTile === false ? Map2DQaptTileLayer : Map2DQaptNonTiledLayer;
    return {
      displayed: true,
      layer: new Layer(draw, { minZoom: 0, maxZoom: 26, opacity: cluster.opacity }),
      type: 'qapt',
    };
  };
