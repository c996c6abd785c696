import L from 'leaflet';
import 'proj4leaflet';
import type { EastNorthBox } from '../../map-adapter';

export interface SingleImageOptions extends L.LayerOptions {
  readonly opacity?: number;
  /** The levels at which there is a picture; 0 sets no limit. */
  readonly minZoom?: number;
  readonly maxZoom?: number;
}

/** The least width and height of a picture worth asking for, in pixels. */
const smallestSide = 32;
/** How far a flat map of the world reaches, in degrees. */
const world = { north: 85.05, west: -180, south: -85.05, east: 180 };

export interface View {
  /** In the units of the map's CRS. */
  readonly box: EastNorthBox;
  /** Pixels. */
  readonly width: number;
  readonly height: number;
}

/**
 * Shows one picture of the whole view in place of tiles. After each move it asks for a new one and keeps the last until
 * the new one is there. Fires "load" whenever there is nothing more to wait for.
 */
export abstract class Map2DNonTiledLayer extends L.Layer {
  declare options: SingleImageOptions;
  private shown: L.ImageOverlay | undefined;
  private awaited: L.ImageOverlay | undefined;
  private lastView: View | undefined;
  private zIndex = 1;

  constructor(options: SingleImageOptions) {
    super();
    L.setOptions(this, options);
  }

  protected abstract getImageUrl(view: View): string | Promise<string>;

  override getEvents(): { [name: string]: () => void } {
    return { moveend: () => this.redraw() };
  }

  override onAdd(): this {
    return this.redraw();
  }

  override onRemove(): this {
    this.lastView = undefined;
    this.forget(this.awaited);
    this.forget(this.shown);
    return this;
  }

  setZIndex(zIndex: number): this {
    this.zIndex = zIndex;
    this.shown?.setZIndex(zIndex);
    this.awaited?.setZIndex(zIndex);
    return this;
  }

  redraw(): this {
    const isInReach = this.isInReach();
    const view = isInReach ? this.findView() : undefined;
    this.lastView = view;
    this.forget(this.awaited);
    if (!isInReach) this.forget(this.shown);
    if (view === undefined) this.fire('load');
    else this.load(view).catch(() => this.fire('load'));
    return this;
  }

  private isInReach(): boolean {
    const { minZoom, maxZoom } = this.options;
    const zoom = this._map.getZoom();
    return !(minZoom && zoom < minZoom) && !(maxZoom && zoom > maxZoom);
  }

  /** Nothing where only a strip of the world can be seen. */
  private findView(): View | undefined {
    const bounds = this._map.getBounds();
    const southWest = L.latLng(
      Math.max(bounds.getSouth(), world.south),
      Math.max(bounds.getWest(), world.west),
    );
    const northEast = L.latLng(
      Math.min(bounds.getNorth(), world.north),
      Math.min(bounds.getEast(), world.east),
    );
    const lowerLeft = this._map.latLngToContainerPoint(southWest);
    const upperRight = this._map.latLngToContainerPoint(northEast);
    const [width, height] = [upperRight.x - lowerLeft.x, lowerLeft.y - upperRight.y];
    if (width < smallestSide || height < smallestSide) return undefined;
    const crs = this._map.options.crs!;
    const [min, max] = [crs.project(southWest), crs.project(northEast)];
    return { box: [min.x, min.y, max.x, max.y], width, height };
  }

  private async load(view: View): Promise<void> {
    const url = await this.getImageUrl(view);
    // The last view that was asked for wins.
    if (view !== this.lastView) return;
    const [west, south, east, north] = view.box;
    const box = L.bounds([west, south], [east, north]);
    // Placed by the units of the CRS: in a national grid, meridians are no edges of a picture.
    const image = L.Proj.imageOverlay(url, box as never, {
      pane: 'tilePane',
      opacity: 0,
      zIndex: this.zIndex,
    });
    this.awaited = image;
    image.once('load', () => {
      this.awaited = undefined;
      this.forget(this.shown);
      this.shown = image.setOpacity(this.options.opacity ?? 1);
      this.fire('load');
    });
    image.once('error', () => {
      this.forget(image);
      this.fire('load');
    });
    image.addTo(this._map);
  }

  /** Also ends the request for a picture that is still on its way. */
  private forget(image: L.ImageOverlay | undefined): void {
    if (image === undefined) return;
    image.remove().off();
    image.getElement()!.src = L.Util.emptyImageUrl;
    if (image === this.shown) this.shown = undefined;
    if (image === this.awaited) this.awaited = undefined;
  }
}
