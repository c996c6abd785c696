/*
 * Answers requests for map tiles by turning zoom, column and row into a box of the Mercator plane
 * and drawing the base map in it. Numbers outside the grid of a zoom level are refused before
 * anything is drawn.
 */
import { baseMap } from './map/layers';
import { drawPicture } from './map/pictures';
import { mercator } from './map/planes';
import { plainText, type Service } from './service';

const deepestZoom = 22;
const tileSize = 256;

/** The base map in square tiles: /{z}/{x}/{y}.png, counted from the north-west corner. */
export const answerTile: Service = async ({ path }) => {
  // A path of another form gives an empty list, so zoom is undefined and the check below answers
  // 404.
  const [zoom, column, row] = /^\/(\d+)\/(\d+)\/(\d+)\.png$/.exec(path)?.slice(1).map(Number) ?? [];
  if (zoom === undefined || zoom > deepestZoom || column! >= 2 ** zoom || row! >= 2 ** zoom) {
    return plainText('No such tile', 404);
  }
  const body = await drawTile(zoom, column!, row!);
  return { type: 'image/png', body, headers: { 'Cache-Control': 'max-age=3600' } };
};

export function drawTile(zoom: number, column: number, row: number): Promise<Uint8Array> {
  // Zoom 1 has two by two tiles. Column 1, row 0 runs from 0 to half a period both eastwards and
  // northwards: the north-east quarter. Rows count southwards, so north shrinks as row grows.
  const side = mercator.period / 2 ** zoom;
  const west = column * side - mercator.period / 2;
  const north = mercator.period / 2 - row * side;
  const box = { west, south: north - side, east: west + side, north };
  const view = { plane: mercator, box, width: tileSize, height: tileSize };
  return drawPicture({ view, layers: [baseMap], format: 'png' });
}
