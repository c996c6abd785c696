/*
 * Has a service draw pictures on demand and shows them on the map. Each request describes a box, a
 * size in pixels and the legend entries, and its answer names the address of the finished picture.
 * One layer asks once for the whole view, the other once for each square of the grid, and both go
 * through the same drawing function. They read the drawing parameters from their options only when
 * an address is asked for, so a change counts from the next request on. The creator merges the
 * legend entries of a cluster into one such layer.
 */
import L from 'leaflet';
import { appendPath } from '../../../kernel/addresses';
import {
  bodyOnly,
  convertMime,
  createHttpClient,
  failFromStatus,
  type HttpClient,
  timeoutAfter,
} from '../../../kernel/http';
import { QaptLayerFsd, type QaptLegendEntry } from '../../../model/sources/raster-sources';
import type { Services } from '../../../services';
import type { LayerCreator } from '../../display/legend-display';
import { crsOf, pixelsToPlane } from '../widget-crs';
import { type MapView, type Picture, PictureLayer, type PictureLayerOptions } from './picture-layer';
import { boxOf, cornersOf } from './placement';
import { clipToWorld, Map2DNonTiledLayer, type View } from './single-image-layer';
import { getSources } from './sources';

/** The publishing service draws a picture when it is asked to, and answers where the picture can be had. */

/** What is drawn. */
interface QaptParams {
  readonly applicationID: string;
  readonly format: string;
  readonly legendEntries: readonly QaptLegendEntry[];
}

/**
 * The drawing parameters may be missing here, since `draw` has a default for each.
 */
interface QaptOptions extends PictureLayerOptions, Partial<QaptParams> {
  readonly client: HttpClient;
  readonly qaptDataContractNamespace: string;
}

interface QaptTileOptions extends QaptOptions {
  /** Pixels. */
  readonly tileSize?: number;
  /** On a dense screen, a tile is drawn with twice as many. */
  readonly detectRetina?: boolean;
  /** In which the tiles are asked for; the map's, unless given. */
  readonly crs?: L.CRS;
}

const subdomains = 'abc';
/** Milliseconds after which a picture that is not drawn yet is asked for anew. */
const drawingTimeout = 60_000;
const drawingClient: HttpClient = bodyOnly(
  createHttpClient(convertMime(), timeoutAfter(drawingTimeout), failFromStatus()),
);
/**
 * A format that is not listed gives undefined as `imageFormat`.
 */
const formatCodes = new Map([['image/png', 0]]);

/** Answers the address of the picture. */
async function draw(
  path: string,
  { client, qaptDataContractNamespace, applicationID = '', format = '0', legendEntries = [] }: QaptOptions,
  crs: L.CRS,
  { box, width, height }: View,
  signal: AbortSignal,
): Promise<string> {
  // `box` must be in the units of `crs`, because the service gets both and nothing here converts
  // between them. `Name` is the place of the entry in the list, counted from 0.
  const answer = await client({
    path,
    headers: { 'Content-Type': 'application/json; charset=utf-8' },
    entity: {
      applicationID,
      width,
      height,
      scale: '1',
      imageFormat: formatCodes.get(format),
      crsId: crs.code,
      range: { Bounds: box },
      sourceItems: legendEntries.map(({ Id, LegendId }, index) => ({
        __type: `GetMapSourceLegendItem:${qaptDataContractNamespace}`,
        Id,
        Locatable: true,
        Name: index,
        LegendId,
      })),
      filters: [],
      properties: [],
    },
    signal,
  });
  // An empty answer becomes an object without `Url`, so it ends in the error below and not in a
  // TypeError. A `PictureLoader` takes that rejection as a failed picture, and its next attempt
  // draws anew.
  const { Url } = (answer ?? {}) as { Url?: unknown };
  if (typeof Url !== 'string') throw new Error('InvalidResponse: The service named no picture');
  return Url;
}

export class Map2DQaptNonTiledLayer extends Map2DNonTiledLayer {
  declare options: QaptOptions;

  constructor(
    private readonly url: string,
    options: QaptOptions,
  ) {
    super(options);
  }

  /** With `keep`, the picture stays until the map moves. */
  setParams(params: Partial<QaptParams>, keep = false): this {
    // Merges into the options: a parameter that is not named keeps its value, and one given as
    // undefined falls back to the default in `draw`.
    L.setOptions(this, params);
    return keep ? this : this.redraw();
  }

  protected getImageUrl(view: View, signal: AbortSignal): Promise<string> {
    // Leaflet's template throws for a place without a value, so this address must have none, not
    // even "{s}".
    return draw(L.Util.template(this.url, {}), this.options, crsOf(this._map), view, signal);
  }
}

/** Asks for each square of the map's own grid. */
export class Map2DQaptTileLayer extends PictureLayer {
  declare options: QaptTileOptions;
  protected override readonly isTiled = true;

  constructor(
    /** May have the place "{s}" for a subdomain. */
    private readonly url: string,
    options: QaptTileOptions,
  ) {
    super(options);
  }

  /** With `keep`, the tiles that are there stay. */
  setParams(params: Partial<QaptParams>, keep = false): this {
    L.setOptions(this, params);
    return keep ? this : this.redraw();
  }

  protected findPictures(view: MapView): Picture[] {
    const { tileSize = 256, detectRetina, crs: ownCrs } = this.options;
    // Only the drawn size doubles. The square still covers `tileSize` pixels of the map, so 512
    // drawn pixels may lie on 256.
    const side = detectRetina && L.Browser.retina ? 2 * tileSize : tileSize;
    const { crs, zoom } = view;
    const { min, max } = clipToWorld(view);
    const pictures: Picture[] = [];
    // Squares are counted from the origin of the map's pixels. With 256 pixels a side, a view from
    // x = 300 to 700 takes columns 1 and 2, as column 3 would begin at 768.
    for (let row = Math.floor(min.y / tileSize); row * tileSize < max.y; row++) {
      for (let column = Math.floor(min.x / tileSize); column * tileSize < max.x; column++) {
        const corner = L.point(column, row).multiplyBy(tileSize);
        const corners = [corner, corner.add([tileSize, tileSize])];
        const box = boxOf(pixelsToPlane(crs, L.bounds(corners), zoom));
        // Projects two opposite corners and takes the upright box they span. This box is only what
        // the service draws; the picture is laid on the map by `box`.
        const ownBox =
          ownCrs && boxOf(L.bounds(corners.map((at) => ownCrs.project(crs.pointToLatLng(at, zoom)))));
        // The same square gets the same letter each time: column 4, row 3 gives 7 % 3 = 1, so "b".
        // Columns and rows can be negative, and without `Math.abs` the index could be, too.
        const s = subdomains[Math.abs(column + row) % subdomains.length];
        const tile = { box: ownBox ?? box, width: side, height: side };
        pictures.push({
          key: `${zoom} ${column} ${row}`,
          grid: String(zoom),
          corners: cornersOf(box),
          // The box and its CRS must change together: `ownBox` goes with `ownCrs`, `box` with the
          // map's.
          findAddress: (signal) =>
            draw(L.Util.template(this.url, { s }), this.options, ownCrs ?? crs, tile, signal),
        });
      }
    }
    return pictures;
  }
}

/** All legend entries of the cluster in one layer. */
export const qaptLayerCreator =
  (
    { qaptDataContractNamespace }: Pick<Services, 'qaptDataContractNamespace'>,
    client = drawingClient,
  ): LayerCreator<L.Layer> =>
  async (cluster) => {
    // Begins reading all lists at once; they are awaited together below and joined in the order of
    // the sources, with nothing for a source that has no list.
    const lists = (await getSources(cluster)).map((source) => QaptLayerFsd.expect(source).getLegendEntries());
    const { url, application } = cluster.service!;
    const { format, singleTile } = cluster.style.image;
    // Only an explicit false gives tiles; a missing setting means one picture.
    const Layer = singleTile === false ? Map2DQaptTileLayer : Map2DQaptNonTiledLayer;
    const layer = new Layer(appendPath(url!, '/v1.0/Stateless/GetMap'), {
      client,
      qaptDataContractNamespace,
      applicationID: application ?? '',
      format: format as string,
      legendEntries: (await Promise.all(lists)).flatMap((list) => list ?? []),
      minZoom: 0,
      maxZoom: 26,
      opacity: cluster.opacity,
    });
    return { displayed: true, layer, type: 'qapt' };
  };
