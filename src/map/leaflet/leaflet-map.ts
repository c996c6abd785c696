import L from 'leaflet';
import type { CrsBase, LatLng, Wgs84Box } from '../../geo';
import { AnnouncingSource } from '../../kernel/events';
import type { Lifetime } from '../../kernel/lifetime';
import { logFailure } from '../../kernel/logging';
import { ElementResizeWatcher } from '../element-resize-watcher';
import type { EastNorthBox, ScreenPoint } from '../map-adapter';
import type {
  CameraTarget,
  LayerLoadListener,
  MapWidget,
  MapWidgetEvents,
  PointerEventType,
} from '../map-widget';
import { getHeight, getResolution, getScale, getZoomLevel } from '../zoom-levels';
import { BoundedMap } from './bounded-map';
import { handlersOf, retryEvent } from './layer-status';
import { fromWidgetLatLng, toWidgetBounds, toWidgetLatLng } from './positions';
import { ShapeCanvas } from './shape-canvas';
import { createWidgetCrs, crsOf, pixelsToPlane, planeToPixels, type WidgetCrs } from './widget-crs';

export interface LeafletMapInputs {
  readonly container: HTMLElement;
  /** How near and how far the camera may be, in metres. */
  readonly minHeight: number;
  readonly maxHeight: number;
  /** Is asked first about each pointer event. One that it claims is none of the bare map. */
  readonly claimPointer: (event: L.LeafletMouseEvent) => boolean;
  readonly lifetime: Lifetime;
}

/** Milliseconds after a move of our own in which the end of a move is taken for its end. */
const ownMoveTime = 850;
const resizeWait = 100;
/** How far a box may reach beyond the view, of the map's width and height. */
const overhang = 0.05;

/** Metres that any map may span, and how many times its own extent a larger one may. */
const widestView = 10_000_000;
const mostExtents = 2.5;

/** Further out, the corners of a view leave the part of the plane that means a place, and taps lose their view. */
function isTooFarOut(crs: WidgetCrs, zoom: number, size: ScreenPoint): boolean {
  const extent = planeToPixels(crs, crs.extent, zoom).getSize();
  const widest = Math.max(widestView / getResolution(zoom), mostExtents * Math.max(extent.x, extent.y));
  return crs.world === undefined && Math.max(size.x, size.y) > widest;
}

/** What some of the widget's layers can do. */
interface LayerAbilities {
  setZIndex?(zIndex: number): unknown;
  redraw?(): unknown;
  redrawWithImageUrlChange?(): unknown;
}

/** Draws with Leaflet: one widget map at a time in the page's element, and the layers that lie on it. */
export class LeafletMap extends AnnouncingSource<MapWidgetEvents> implements MapWidget<L.Layer> {
  private readonly layers = L.layerGroup();
  private readonly loadHandlers = new Map<L.Layer, L.LeafletEventHandlerFnMap>();
  private map!: L.Map;
  private mapLifetime: Lifetime | undefined;
  private target: CameraTarget | undefined;
  private isZooming = false;
  private lastOwnMove = 0;
  private zoomLevels: readonly [lowest: number, highest: number] | undefined;

  constructor(private readonly inputs: LeafletMapInputs) {
    super('LeafletMap');
  }

  /** The widget's own map, for what is drawn beside the legend. Each display CRS has another. */
  readonly getMap = (): L.Map => this.map;

  readonly prepare = (crs: CrsBase): void => {
    const { container, lifetime } = this.inputs;
    const widgetCrs = createWidgetCrs(crs);
    const options = { ...this.findZoomLimits(widgetCrs), crs: widgetCrs };
    this.layers.remove();
    this.mapLifetime?.end();
    this.mapLifetime = lifetime.child();
    this.isZooming = false;
    this.lastOwnMove = performance.now();
    const map = new BoundedMap(container, {
      ...options,
      renderer: new ShapeCanvas(),
      attributionControl: false,
      zoomControl: false,
      trackResize: false,
      doubleClickZoom: false,
      // The widget knows only some of the web views that tell no long press by themselves.
      tapHold: true,
    });
    this.map = map;
    this.mapLifetime.add(() => {
      map.remove();
      // A zoom that is under way would go on without its map.
      Object.assign(map, { _animatingZoom: false });
    });
    this.followMap(map, this.mapLifetime);
    this.layers.addTo(map);
  };

  readonly moveCamera = async (target: CameraTarget): Promise<void> => {
    const { map } = this;
    // The widget forgets what it is asked during a zoom.
    if (this.isZooming) await this.waitForZoom();
    if (map !== this.map || this.inputs.lifetime.hasEnded) return;
    this.lastOwnMove = performance.now();
    map.stop();
    this.target = target;
    const arrival = new Promise((resolve) => map.once('moveend', resolve));
    const { center, height, box, animationTime } = target;
    const { x, y } = this.getSize();
    if (box === undefined) {
      map.setView(toWidgetLatLng(center), getZoomLevel(height, { x, y }), { animate: false });
    } else {
      map.fitBounds(toWidgetBounds(box), {
        animate: true,
        duration: animationTime / 1000,
        maxZoom: this.getZoomLevels()[1],
        padding: [-overhang * x, -overhang * y],
      });
    }
    await arrival;
  };

  readonly zoomBy = (levels: number): void => void this.map.setZoom(this.map.getZoom() + levels);

  readonly waitForZoom = async (): Promise<void> => {
    if (this.isZooming) await new Promise((resolve) => this.map.once('zoomend unload', resolve));
  };

  readonly getHeight = (): number => getHeight(this.map.getZoom(), this.getSize());
  readonly getScale = (): number => getScale(this.map.getZoom());
  readonly getSize = (): ScreenPoint => this.map.getSize();

  readonly getCenter = (): LatLng => fromWidgetLatLng(this.map.getCenter());

  readonly getBounds = (): Wgs84Box => {
    // The widget's own bounds sort the degrees, and so mix the corners up where north is far from up.
    const pixels = this.map.getPixelBounds();
    const [lower, upper] = [
      this.map.unproject(pixels.getBottomLeft()),
      this.map.unproject(pixels.getTopRight()),
    ];
    return { south: lower.lat, west: lower.lng, north: upper.lat, east: upper.lng };
  };

  readonly getPlaneBounds = (): EastNorthBox => {
    const { min, max } = pixelsToPlane(crsOf(this.map), this.map.getPixelBounds(), this.map.getZoom());
    return [min!.x, min!.y, max!.x, max!.y];
  };

  readonly toLatLng = ({ x, y }: ScreenPoint): LatLng =>
    fromWidgetLatLng(this.map.containerPointToLatLng([x, y]));

  readonly toScreenPoint = (position: LatLng): ScreenPoint =>
    this.map.latLngToContainerPoint(toWidgetLatLng(position));

  readonly addLayer = (layer: L.Layer, listener?: LayerLoadListener): void => {
    if (listener !== undefined) {
      const handlers = handlersOf(listener);
      this.loadHandlers.set(layer, handlers);
      layer.on(handlers);
    }
    this.layers.addLayer(layer);
    // Outside its zoom levels a tile layer has nothing to load, and says nothing.
    if (layer instanceof L.GridLayer && !layer.isLoading()) listener?.onLoad();
  };

  readonly removeLayer = (layer: L.Layer): void => {
    const handlers = this.loadHandlers.get(layer);
    if (handlers !== undefined) layer.off(handlers);
    this.loadHandlers.delete(layer);
    this.layers.removeLayer(layer);
  };

  readonly setLayerPriority = (layer: L.Layer, priority: number): void => {
    (layer as LayerAbilities).setZIndex?.(priority);
  };

  readonly reload = (): void => {
    for (const layer of this.layers.getLayers() as LayerAbilities[]) {
      if (layer.redrawWithImageUrlChange !== undefined) layer.redrawWithImageUrlChange();
      else layer.redraw?.();
    }
  };

  readonly retry = (): void => void this.map?.fire(retryEvent);

  readonly getZoom = (): number => this.map.getZoom();

  /** As they were set, else from the lowest to the highest level of the layers on the map. */
  readonly getZoomLevels = (): readonly [lowest: number, highest: number] => {
    const options = this.layers.getLayers().map((layer): L.GridLayerOptions => layer.options);
    const lowest = options.flatMap(({ minZoom = [] }) => minZoom);
    const highest = options.flatMap(({ maxZoom = [] }) => maxZoom);
    return (
      this.zoomLevels ??
      (highest.length > 0
        ? [Math.min(...lowest), Math.max(...highest)]
        : [this.map.getMinZoom(), this.map.getMaxZoom()])
    );
  };

  readonly setZoomLevels = (levels: readonly [lowest: number, highest: number]): void => {
    this.zoomLevels = levels;
  };

  private findZoomLimits(crs: WidgetCrs): { minZoom: number; maxZoom: number } {
    const { container, minHeight, maxHeight } = this.inputs;
    const size = { x: container.clientWidth, y: container.clientHeight };
    const maxZoom = getZoomLevel(minHeight, size);
    let minZoom = getZoomLevel(maxHeight, size);
    while (minZoom < maxZoom && isTooFarOut(crs, minZoom, size)) minZoom++;
    return { minZoom, maxZoom };
  }

  private followMap(map: BoundedMap, lifetime: Lifetime): void {
    const { container } = this.inputs;
    let isReturning = false;
    map.on('moveend', () => {
      if (isReturning) return;
      isReturning = true;
      map.returnToExtent();
      isReturning = false;
      this.announce('rested', undefined);
      if (performance.now() - this.lastOwnMove >= ownMoveTime) this.announce('moved', undefined);
    });
    map.on('zoomdue zoomstart', () => {
      this.isZooming = true;
    });
    map.on('zoomend', () => {
      this.isZooming = false;
    });
    map.on('focus blur', (event) => this.announce(event.type as 'focus' | 'blur', event));
    lifetime.listen(container, 'keypress', (event) => this.announce('keypress', event));
    lifetime.listen(container, 'touchstart', () => container.focus({ preventScroll: true }), {
      passive: true,
    });
    this.followPointer(map, lifetime);
    ElementResizeWatcher(container, () => this.fitContainer(map), resizeWait, lifetime);
  }

  private followPointer(map: L.Map, lifetime: Lifetime): void {
    let isHeld = false;
    lifetime.listen(this.inputs.container, 'pointerdown', () => {
      isHeld = false;
    });
    map.on('click dblclick contextmenu mousemove', (event) => {
      const { type, latlng } = event as L.LeafletMouseEvent;
      if (latlng === undefined) return;
      if (type === 'contextmenu') {
        // A web view that tells long presses late tells them after the widget did.
        if (isHeld) return;
        isHeld = true;
      }
      if (this.inputs.claimPointer(event as L.LeafletMouseEvent)) return;
      this.announce('pointer', { type: type as PointerEventType, position: fromWidgetLatLng(latlng) });
    });
  }

  private fitContainer(map: L.Map): void {
    const { clientWidth, clientHeight } = this.inputs.container;
    // Hidden for a while, the map stays where it is.
    if (clientWidth === 0 || clientHeight === 0) return;
    const hadSize = map.getSize().x > 0 && map.getSize().y > 0;
    const { minZoom, maxZoom } = this.findZoomLimits(crsOf(map));
    map.setMinZoom(minZoom).setMaxZoom(maxZoom);
    if (!hadSize) this.lastOwnMove = performance.now();
    map.invalidateSize();
    // What the camera saw could not be worked out without a size.
    if (!hadSize && this.target !== undefined) {
      this.moveCamera(this.target).catch(logFailure(this.logger, 'Moving the camera'));
    }
  }
}
