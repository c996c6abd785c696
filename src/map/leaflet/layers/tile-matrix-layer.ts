/*
 * Lays the tiles of a service's own matrices on a map whose plane may differ from theirs.
 * describeTiledLayer reads a cluster's capabilities into a TileMatrixSet, which a subclass of
 * TileMatrixLayer takes together with its way of addressing a tile. For a view, findPictures
 * converts the visible box to the tiles' plane, picks one matrix by the resolution there, and
 * converts the corners of the tiles it finds back to the map's plane.
 */
import L from 'leaflet';
import { type Box, type CRSManager, crsCodeOf, encloseBox, type MapSpaceCRS } from '../../../geo';
import type { ModelProvider } from '../../../model/document/model-manager';
import type { TileMatrixSource } from '../../../services';
import type { CrsAwareCluster } from '../../display/clusters';
import { pixelsToPlane } from '../widget-crs';
import { type MapView, type Picture, PictureLayer, type PictureLayerOptions } from './picture-layer';
import { boxOf, cornerConverter, planeOf } from './placement';
import { checkHasOneEntry, getOnlySource } from './sources';
import {
  boxOfTile,
  findNearestMatrix,
  findTiles,
  readTileMatrix,
  type Tile,
  type TileMatrix,
} from './tile-grid';

/** A set of tile matrices, as it lies under one map. */
export interface TileMatrixSet {
  readonly id: string;
  readonly matrices: readonly TileMatrix[];
  readonly plane: MapSpaceCRS;
  readonly mapPlane: MapSpaceCRS;
}

/** Pixels around the middle of the view by which its resolution is measured on the tiles' plane. */
const probe = L.point(8, 8);

/** Shows tiles of a grid of their own, which need fit neither the map's zoom levels nor its coordinate system. */
export abstract class TileMatrixLayer extends PictureLayer {
  protected override readonly isTiled = true;

  constructor(
    protected readonly set: TileMatrixSet,
    options: PictureLayerOptions,
  ) {
    super(options);
  }

  /** Nothing where there is no tile. */
  protected abstract getTileUrl(tile: Tile): string | Promise<string | undefined>;

  protected findPictures({ crs, zoom, pixels, box }: MapView): Picture[] {
    const { matrices, plane, mapPlane } = this.set;
    const toTilePlane = (bounds: L.Bounds): Box | undefined => encloseBox(boxOf(bounds), mapPlane, plane);
    const middle = L.bounds(pixels.getCenter().subtract(probe), pixels.getCenter().add(probe));
    const [area, sample] = [toTilePlane(box), toTilePlane(pixelsToPlane(crs, middle, zoom))];
    // Either box may have no counterpart on the tiles' plane; such a view gets no pictures.
    if (area === undefined || sample === undefined) return [];
    // The root of the area evens out unequal scales along the two axes: a sample of 160 by 40
    // units under the 16 pixels of the middle gives 80 / 16 = 5 units per pixel.
    const resolution = Math.sqrt((sample[2] - sample[0]) * (sample[3] - sample[1])) / middle.getSize().x;
    const matrix = findNearestMatrix(matrices, resolution);
    const toMapPlane = cornerConverter(plane, mapPlane);
    return findTiles(matrix, area).flatMap((tile) => {
      const corners = toMapPlane(boxOfTile(tile));
      // Where the planes are turned against each other, the box around the view takes in tiles
      // beside it. Those are dropped here, as are tiles that only touch its edge.
      if (corners === undefined || !L.bounds([...corners]).overlaps(box)) return [];
      // Column and row recur in other matrices, so the key needs the identifier as well.
      const key = `${matrix.identifier} ${tile.column} ${tile.row}`;
      return { key, grid: matrix.identifier, corners, findAddress: () => this.getTileUrl(tile) };
    });
  }
}

export interface TileMatrixInputs {
  readonly crsManager: Pick<CRSManager, 'getCRS'>;
  readonly modelManager: ModelProvider;
  readonly capabilitiesDetectorFactory: { create(service: object): object };
}

/** What the capabilities say of the one layer of a cluster, for the cluster's coordinate system. */
export async function describeTiledLayer<
  R extends { readonly id?: string | null; readonly name?: string | null },
>(cluster: CrsAwareCluster, { crsManager, modelManager, capabilitiesDetectorFactory }: TileMatrixInputs) {
  checkHasOneEntry(
    cluster,
    'Provided cluster does not have any legend entry (it is null or empty) or has more than one. This is wrong (it should not happen).',
  );
  const source = await getOnlySource(
    cluster,
    'The only dataset in the cluster should have exactly one feature source description. Other cases are not supported now.',
  );
  const layerName = (await source.getLayerName())!;
  const service = await modelManager.getModel('service', cluster.service!);
  const detector = capabilitiesDetectorFactory.create(cluster.service!) as TileMatrixSource<R>;
  const code = cluster.crs.getCode();
  const { layerInfo, tileMatrixInfo } = await detector.getTileMatrix(service, layerName, code);
  // No matrix information and an empty list both end here, so a set made below has at least one
  // matrix to choose from.
  if (!tileMatrixInfo?.tileMatrices?.length)
    throw new Error(`The layer ${layerName} has no tiles for ${code}`);
  // The matrices are read in the system that the service names for them, which may be another than
  // the cluster's.
  const crs = await crsManager.getCRS(crsCodeOf(tileMatrixInfo.supportedCRS));
  const set: TileMatrixSet = {
    id: tileMatrixInfo.id,
    matrices: tileMatrixInfo.tileMatrices.map((record) => readTileMatrix(record, crs)),
    plane: planeOf(crs),
    mapPlane: planeOf(cluster.crs),
  };
  return { set, layerInfo, name: layerInfo.name ?? layerInfo.id ?? layerName };
}
