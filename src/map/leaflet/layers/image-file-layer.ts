/*
 * Shows one image file on the map where its service says it lies. The creator checks address, CRS
 * code and bounding box, and turns the box into east-north order. The layer then gives its base
 * class a single picture, with corners projected for the map's CRS.
 */
import L from 'leaflet';
import {
  AxisOrderMapperCreator,
  type Box,
  type CRSManager,
  converterBetween,
  type MapSpaceCRS,
  wgs84,
} from '../../../geo';
import { InvalidArgument } from '../../../kernel/checks';
import type { LayerCreator } from '../../display/legend-display';
import { type MapView, type Picture, PictureLayer, type PictureLayerOptions } from './picture-layer';
import { boxOf, type Corners, cornersOf, planeOf } from './placement';
import { checkHasOneEntry, getOnlySource } from './sources';

/** One image file over a box of its own plane. */
class ImageFileLayer extends PictureLayer {
  constructor(
    private readonly url: string,
    private readonly box: Box,
    private readonly plane: MapSpaceCRS,
    options: PictureLayerOptions,
  ) {
    super(options);
  }

  /** By the map's own projection, which has a place for the corners of an image of the whole world, too. */
  protected findPictures({ crs }: MapView): Picture[] {
    // Each corner goes through degrees by itself, as a box in the image's plane need not be one in
    // the map's.
    const toDegrees = converterBetween(this.plane, wgs84('enu'));
    const corners = cornersOf(this.box).map(({ x, y }) => {
      const [longitude, latitude] = toDegrees([x, y]);
      return crs.project(L.latLng(latitude, longitude));
    });
    // Key and address are the same for every view; only the corners depend on the map's CRS.
    return [{ key: this.url, corners: corners as unknown as Corners, findAddress: () => this.url }];
  }
}

function checkIsText(name: string, value: unknown): asserts value is string {
  if (typeof value !== 'string')
    throw new InvalidArgument(`${name} must be provided and must be a string value`);
}

/** One image file over the ground that its service names. */
export const simpleImageLayerCreator =
  ({ crsManager }: { readonly crsManager: Pick<CRSManager, 'getCRS'> }): LayerCreator<L.Layer> =>
  async (cluster) => {
    checkHasOneEntry(cluster, 'ArgumentError: The cluster contains more than one lengend entry');
    // Awaited for its checks alone: the image is described by the service, not by the source.
    await getOnlySource(cluster);
    const { url, crs: code, boundingBox } = cluster.service!;
    checkIsText('url', url);
    checkIsText('crs', code);
    if (!boundingBox || !Array.isArray(boundingBox))
      throw new InvalidArgument('boundingBox must be provided and must be an array');
    const crs = await crsManager.getCRS(code);
    // The service's box follows the axes of its CRS. Where north comes first, [900000, 100000]
    // becomes [100000, 900000].
    const toPlane = AxisOrderMapperCreator(crs.getAxes(), 'enu');
    const [x1, y1, x2, y2] = boundingBox;
    // `L.bounds` sorts out least and greatest, so any two opposite corners will do: (5, 2) and (1,
    // 9) give (1, 2) to (5, 9).
    const box = boxOf(L.bounds(toPlane([x1, y1]) as L.PointTuple, toPlane([x2, y2]) as L.PointTuple));
    const layer = new ImageFileLayer(url, box, planeOf(crs), { opacity: cluster.opacity });
    return { displayed: true, layer, type: 'simpleImage' };
  };
