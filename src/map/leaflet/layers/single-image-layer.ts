import L from 'leaflet';
import type { EastNorthBox } from '../../map-adapter';
import { pixelsToPlane, planeToPixels } from '../widget-crs';
import { type MapView, type Picture, PictureLayer } from './picture-layer';
import { boxOf, cornersOf } from './placement';

/** The least width and height of a picture worth asking for, in pixels. */
const smallestSide = 32;

/** What a service is asked to draw. */
export interface View {
  /** In the units of the map's CRS. */
  readonly box: EastNorthBox;
  /** Pixels. */
  readonly width: number;
  readonly height: number;
}

/** Shows one picture of the whole view in place of tiles, and asks for a new one after each move. */
export abstract class Map2DNonTiledLayer extends PictureLayer {
  protected abstract getImageUrl(view: View, signal: AbortSignal): string | Promise<string>;

  protected findPictures(mapView: MapView): Picture[] | undefined {
    const { min, max } = clipToWorld(mapView);
    const { x: width, y: height } = max.subtract(min);
    if (width < smallestSide || height < smallestSide) return undefined;
    const box = boxOf(pixelsToPlane(mapView.crs, L.bounds(min, max), mapView.zoom));
    const findAddress = (signal: AbortSignal) => this.getImageUrl({ box, width, height }, signal);
    return [{ key: box.join(), corners: cornersOf(box), findAddress }];
  }
}

/** The pixels of the view that show the world; `max` lies before `min` where none does. */
export function clipToWorld({ crs, zoom, pixels }: MapView): { min: L.Point; max: L.Point } {
  const world = crs.world === undefined ? pixels : planeToPixels(crs, crs.world, zoom);
  return {
    min: L.point(Math.max(pixels.min!.x, world.min!.x), Math.max(pixels.min!.y, world.min!.y)).round(),
    max: L.point(Math.min(pixels.max!.x, world.max!.x), Math.min(pixels.max!.y, world.max!.y)).round(),
  };
}
