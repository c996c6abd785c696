import L from 'leaflet';
import { crsOf, planeToPixels } from './widget-crs';

/** The widget's dragging, as far as its limits go. */
interface DragLimits {
  _offsetLimit: L.Bounds;
  _viscosity: number;
}

const { _tryAnimatedZoom: tryAnimatedZoom } = L.Map.prototype as unknown as {
  _tryAnimatedZoom(this: L.Map, ...view: unknown[]): boolean;
};

const clamp = ({ x, y }: L.Point, { min, max }: L.Bounds): L.Point =>
  L.point(Math.min(Math.max(x, min!.x), max!.x), Math.min(Math.max(y, min!.y), max!.y));

/**
 * A map that stays on the extent of its coordinate system. The camera may look at any place in it, also at its edge; for
 * a finger the edges are solid. The widget's own limits will not do: they are two corners in degrees, and they pull a
 * view that is larger than they are to their middle. So this takes the place of the steps that apply them.
 */
export class BoundedMap extends L.Map {
  constructor(container: HTMLElement, options: L.MapOptions) {
    super(container, options);
    this.on('dragstart', () => {
      const { min, max } = this.findFreedom();
      // The map's pane goes the other way than its centre.
      const limits: DragLimits = {
        _offsetLimit: L.bounds(min!.multiplyBy(-1), max!.multiplyBy(-1)),
        _viscosity: 1,
      };
      Object.assign(this.dragging, limits);
    });
  }

  /** For the moves that ask no limits beforehand: those by two fingers and by keys. */
  returnToExtent(): void {
    const center = this.getCenter();
    const limited = this._limitCenter(center, this.getZoom());
    if (limited !== center) this.panTo(limited, { animate: false });
  }

  /** Asked for each view that is set. */
  _limitCenter(center: L.LatLng, zoom: number): L.LatLng {
    const pixel = this.project(center, zoom);
    const limited = clamp(pixel, this.findExtent(zoom));
    return limited.distanceTo(pixel) <= 1 ? center : this.unproject(limited, zoom);
  }

  /** Asked for the glide after a drag. */
  _limitOffset(offset: L.Point): L.Point {
    return clamp(offset, this.findFreedom());
  }

  /** An animated zoom starts with the next frame, and undoes any view that is set until then: "zoomdue" warns of it. */
  _tryAnimatedZoom(...view: unknown[]): boolean {
    const isAnimated = tryAnimatedZoom.apply(this, view);
    if (isAnimated) this.fire('zoomdue');
    return isAnimated;
  }

  private findExtent(zoom: number): L.Bounds {
    return planeToPixels(crsOf(this), crsOf(this).extent, zoom);
  }

  /** The pixels by which the centre may move: until the view meets the extent's edge, from within or from without. */
  private findFreedom(): L.Bounds {
    const extent = this.findExtent(this.getZoom());
    const half = this.getSize().divideBy(2);
    const center = this.getPixelBounds().getCenter();
    const ends = [extent.min!.add(half), extent.max!.subtract(half)];
    // A view that hangs over the edge already stays under the finger.
    return L.bounds([L.point(0, 0), ...ends.map((end) => clamp(end, extent).subtract(center).round())]);
  }
}
