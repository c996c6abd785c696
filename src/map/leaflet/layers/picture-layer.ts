import L from 'leaflet';
import { coversMostOf } from '../layer-status';
import { crsOf, pixelsToPlane, planeToPixel, type WidgetCrs } from '../widget-crs';
import { type AddressFinder, PictureLoader, type PictureState } from './picture-loader';
import { boxOf, type Corners, transformOnto } from './placement';

export interface PictureLayerOptions extends L.LayerOptions {
  readonly opacity?: number;
  /** The levels at which there are pictures; 0 sets no limit. */
  readonly minZoom?: number;
  readonly maxZoom?: number;
}

export interface MapView {
  readonly crs: WidgetCrs;
  readonly zoom: number;
  /** Of the whole map at this level. */
  readonly pixels: L.Bounds;
  /** The same on the plane. */
  readonly box: L.Bounds;
}

export interface Picture {
  /** Tells it from all others of its layer. */
  readonly key: string;
  /** Tiles of one grid never cover each other, so that those beside the view can stay. */
  readonly grid?: string;
  /** On the map's plane. */
  readonly corners: Corners;
  readonly findAddress: AddressFinder;
}

interface Placed extends Picture {
  readonly image: HTMLImageElement;
  readonly box: L.Bounds;
  /** For which it was asked. */
  readonly zoom: number;
  state: PictureState;
  /** From before the last redrawing. */
  isOutdated: boolean;
}

/** Of the view's size: how far beside it tiles are kept. */
const keptMargin = 0.5;
/** Milliseconds between two looks at a map that is being moved. */
const updateInterval = 200;

/**
 * Shows pictures that lie anywhere on the plane, at any scale, and whose addresses may take their time. Those of the last
 * view stay until the new ones are there. Fires "load" whenever there is nothing more to wait for.
 */
export abstract class PictureLayer extends L.Layer {
  declare options: PictureLayerOptions;
  private readonly loader = new PictureLoader(this);
  private readonly container = L.DomUtil.create('div', 'leaflet-layer');
  private readonly placed = new Set<Placed>();
  private wanted: readonly Placed[] = [];
  /** The view has moved on from the picture that is awaited. */
  private isBehind = false;
  /** Tiles say when they begin to load, and come during a move where the device is strong enough. */
  protected readonly isTiled: boolean = false;

  constructor(options: PictureLayerOptions) {
    super();
    L.setOptions(this, options);
    this.setOpacity(options.opacity ?? 1);
  }

  /** What shows the view, the most important first. Nothing leaves the layer as it is. */
  protected abstract findPictures(view: MapView): readonly Picture[] | undefined;

  getMap(): L.Map {
    return this._map;
  }

  override getEvents(): { [name: string]: L.LeafletEventHandlerFn } {
    const place = () => this.place();
    const update = () => this.update();
    return {
      zoom: place,
      viewreset: place,
      zoomanim: (event) => this.followZoom(event as L.ZoomAnimEvent),
      moveend: update,
      ...(this.isTiled && !L.Browser.mobile && { drag: L.Util.throttle(update, updateInterval, this) }),
    };
  }

  override onAdd(map: L.Map): this {
    map.getPane('tilePane')!.append(this.container);
    this.update();
    return this;
  }

  override onRemove(): this {
    this.wanted = [];
    for (const picture of this.placed) this.forget(picture);
    this.container.remove();
    return this;
  }

  setOpacity(opacity: number): this {
    this.container.style.opacity = String(opacity);
    return this;
  }

  setZIndex(zIndex: number): this {
    this.container.style.zIndex = String(zIndex);
    return this;
  }

  redraw(): this {
    for (const picture of this.placed) picture.isOutdated = true;
    this.update();
    return this;
  }

  private update(): void {
    // A look at a moving map may come after the layer has left it.
    if (!this._map) return;
    const pictures = this.isInReach() ? this.findPictures(this.findView()) : [];
    const current = [...this.placed].filter(({ isOutdated }) => !isOutdated);
    const known = new Map(current.map((picture) => [picture.key, picture]));
    this.isBehind = pictures !== undefined && this.isWorthWaitingFor(pictures);
    if (pictures !== undefined && !this.isBehind)
      this.wanted = pictures.map((picture) => known.get(picture.key) ?? this.request(picture));
    this.place();
    if (this.isTiled && this.wanted.some(isLoading)) this.fire('loading');
    this.tidy();
  }

  /** Whether the one picture that is on its way will do in place of the one that the view now needs. */
  private isWorthWaitingFor([needed]: readonly Picture[]): boolean {
    const [awaited] = this.wanted;
    if (this.isTiled || needed === undefined || awaited === undefined) return false;
    return (
      isLoading(awaited) &&
      !awaited.isOutdated &&
      awaited.zoom === this._map.getZoom() &&
      coversMostOf(boxOf(awaited.box), boxOf(L.bounds([...needed.corners])))
    );
  }

  private isInReach(): boolean {
    const { minZoom, maxZoom } = this.options;
    const zoom = this._map.getZoom();
    return !(minZoom && zoom < minZoom) && !(maxZoom && zoom > maxZoom);
  }

  private findView(): MapView {
    const [crs, zoom, pixels] = [crsOf(this._map), this._map.getZoom(), this._map.getPixelBounds()];
    return { crs, zoom, pixels, box: pixelsToPlane(crs, pixels, zoom) };
  }

  private request(picture: Picture): Placed {
    const image = L.DomUtil.create('img', 'leaflet-image-layer leaflet-zoom-animated', this.container);
    image.alt = '';
    image.style.visibility = 'hidden';
    const box = L.bounds([...picture.corners]);
    const placed: Placed = {
      ...picture,
      image,
      box,
      zoom: this._map.getZoom(),
      state: 'loading',
      isOutdated: false,
    };
    this.placed.add(placed);
    this.loader.load(image, picture.findAddress, (state) => {
      placed.state = state;
      if (state === 'shown') image.style.visibility = '';
      this.tidy();
      // After the loader has told the legend how this one ended.
      if (this.isBehind) queueMicrotask(() => this.update());
    });
    return placed;
  }

  private tidy(): void {
    const wanted = new Set(this.wanted);
    const awaited = this.wanted.filter(isLoading);
    // Without a network, what was there is better than nothing.
    const hasNothing = this.wanted.every(({ state }) => state === 'loading' || state === 'failed');
    const lacking = hasNothing ? this.wanted : awaited;
    const surroundings = this.findView().box.pad(keptMargin);
    const grid = this.wanted[0]?.grid;
    const isOfUse = (picture: Placed): boolean =>
      lacking.some(({ box }) => box.overlaps(picture.box)) ||
      (grid !== undefined &&
        picture.grid === grid &&
        !picture.isOutdated &&
        surroundings.overlaps(picture.box));
    for (const picture of this.placed) {
      if (wanted.has(picture)) picture.image.style.zIndex = '1';
      else if (picture.state === 'shown' && isOfUse(picture)) picture.image.style.zIndex = '0';
      else this.forget(picture);
    }
    if (awaited.length === 0) this.fire('load');
  }

  /** Also ends the request for a picture that is still on its way. */
  private forget(picture: Placed): void {
    this.placed.delete(picture);
    this.loader.drop(picture.image);
    picture.image.remove();
    picture.image.src = L.Util.emptyImageUrl;
  }

  private followZoom({ center, zoom }: L.ZoomAnimEvent): void {
    const map = this._map;
    const corner = map.project(center, zoom).subtract(map.getSize().divideBy(2));
    this.place(zoom, corner.add(map.layerPointToContainerPoint([0, 0])).round());
  }

  private place(zoom = this._map.getZoom(), origin = this._map.getPixelOrigin()): void {
    const crs = crsOf(this._map);
    for (const { image, corners } of this.placed) {
      // On whole pixels, neighbours meet without a seam.
      const pixels = corners.map((corner) => planeToPixel(crs, corner, zoom).round().subtract(origin));
      Object.assign(image.style, transformOnto(pixels as unknown as Corners));
    }
  }
}

const isLoading = ({ state }: Placed): boolean => state === 'loading';
