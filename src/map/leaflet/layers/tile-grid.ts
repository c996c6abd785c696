import { AxisOrderMapperCreator, type Box, type CrsBase, type CrsUnit } from '../../../geo';
import type { TileMatrixRecord } from '../../../services';

/** The arithmetic of tile matrices. Boxes and corners are in the units of the matrix's CRS, the east first. */

export interface TileMatrix {
  readonly identifier: string;
  /** Units in a pixel. */
  readonly resolution: number;
  readonly west: number;
  readonly north: number;
  /** Pixels. */
  readonly tileWidth: number;
  readonly tileHeight: number;
  /** Tiles. */
  readonly matrixWidth: number;
  readonly matrixHeight: number;
}

export interface Tile {
  readonly matrix: TileMatrix;
  /** From the west. */
  readonly column: number;
  /** From the north. */
  readonly row: number;
}

/** Metres: the standard's pixel, and the radius by which it turns degrees into metres. */
const pixelWidth = 0.00028;
const equatorRadius = 6_378_137;
/** More tiles than the largest screen has: a set whose coarsest matrix is this much finer than the map shows nothing. */
const mostTiles = 400;
/** Of a tile: a view that only touches it does not need it. */
const touch = 1e-6;

export function readTileMatrix(record: TileMatrixRecord, crs: CrsBase): TileMatrix {
  const { scaleDenominator, topLeftCorner, ...sizes } = record;
  const { fromMetersRatio } = crs.getUnit() as CrsUnit;
  const metersPerUnit = crs.getIsGeographic() ? fromMetersRatio * equatorRadius : fromMetersRatio;
  let [west, north] = AxisOrderMapperCreator(crs.getAxes(), 'enu')(topLeftCorner);
  // Many services write degrees with the longitude first, whatever their system says. No grid begins below the pole.
  if (crs.getIsGeographic() && north < -90) [west, north] = [north, west];
  return { ...sizes, resolution: (scaleDenominator * pixelWidth) / metersPerUnit, west, north };
}

/** The one whose pictures are stretched or shrunk least. */
export function findNearestMatrix(matrices: readonly TileMatrix[], resolution: number): TileMatrix {
  const distanceOf = (matrix: TileMatrix): number => Math.abs(Math.log(matrix.resolution / resolution));
  return matrices.reduce((best, matrix) => (distanceOf(matrix) < distanceOf(best) ? matrix : best));
}

/** From the middle of the box outwards. */
export function findTiles(matrix: TileMatrix, [west, south, east, north]: Box): Tile[] {
  const [width, height] = [matrix.tileWidth * matrix.resolution, matrix.tileHeight * matrix.resolution];
  const [left, right] = [(west - matrix.west) / width, (east - matrix.west) / width];
  const [top, bottom] = [(matrix.north - north) / height, (matrix.north - south) / height];
  const [firstColumn, columns] = spanOf(left, right, matrix.matrixWidth);
  const [firstRow, rows] = spanOf(top, bottom, matrix.matrixHeight);
  if (columns * rows > mostTiles) return [];
  const distanceOf = ({ column, row }: Tile): number =>
    Math.hypot(column + 0.5 - (left + right) / 2, row + 0.5 - (top + bottom) / 2);
  return Array.from({ length: columns * rows }, (_, index) => ({
    matrix,
    column: firstColumn + (index % columns),
    row: firstRow + Math.floor(index / columns),
  })).sort((a, b) => distanceOf(a) - distanceOf(b));
}

function spanOf(from: number, to: number, size: number): [first: number, count: number] {
  const first = Math.max(Math.floor(from + touch), 0);
  return [first, Math.max(Math.min(Math.ceil(to - touch), size) - first, 0)];
}

export function boxOfTile({ matrix, column, row }: Tile): Box {
  const eastOf = (tiles: number): number => matrix.west + tiles * matrix.tileWidth * matrix.resolution;
  const northOf = (tiles: number): number => matrix.north - tiles * matrix.tileHeight * matrix.resolution;
  return [eastOf(column), northOf(row + 1), eastOf(column + 1), northOf(row)];
}
