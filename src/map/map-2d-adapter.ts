/*
 * Answers questions about a 2D map and carries its news by joining a widget, a legend display and
 * a renderer. Questions about the view go through `whenShown`, which waits for the renderer's
 * first view before the widget is read. In the other direction, a widget move is written to the
 * camera position handle and the optional viewport handle, and a pointer event becomes gestures
 * for the dispatcher. The widget gives places as latitude and longitude, and the transformer and
 * converter from the inputs turn them into the CRS a caller needs. The display must exist before
 * the renderer, which is built on it.
 */
import {
  BoundingBox,
  type Box,
  type CrsBase,
  Feature,
  type LatLng,
  latLngDefinition,
  latLngOf,
  lngLatDefinition,
  Point,
  Polygon,
  positionOf,
  type Wgs84Box,
} from '../geo';
import { InvalidArgument, isObject } from '../kernel/checks';
import { AnnouncingSource } from '../kernel/events';
import { logFailure } from '../kernel/logging';
import type { LegendEntryModelBase } from '../model/legends/legends';
import type { ActiveCameraPositionHandle } from '../workspace/active-camera';
import type { AttributionModel } from '../workspace/attributions';
import { LegendDisplay, type LegendDisplayInputs } from './display/legend-display';
import { MapRenderer, type RendererInputs } from './display/map-renderer';
import type { FeatureInfoHelperData } from './feature-info-helper-data';
import type { FeatureEvent, FeatureMetadata, GestureDispatcher, MapGesture } from './gestures';
import type { DisplayedLayer, EastNorthBox, MapAdapter, MapAdapterEvents, ScreenPoint } from './map-adapter';
import type { MapWidgetEvents, PointerEventType } from './map-widget';
import { WatchForSingleClick } from './single-click';

/** Keeps one vector layer for each legend entry, from the first question for it to its disposal. */
export interface FeatureLayers<L> {
  getItem(legendEntryModel: LegendEntryModelBase, ...more: unknown[]): Promise<L>;
  disposeItem(legendEntryModel: LegendEntryModelBase): Promise<unknown>;
}

export interface Map2DAdapterInputs<L> extends RendererInputs<L> {
  /**
   * The renderer's handle is widened by the setter because moves made on the widget are written
   * back to it.
   */
  readonly activeCameraPositionHandle: RendererInputs<L>['activeCameraPositionHandle'] &
    Pick<ActiveCameraPositionHandle, 'setCameraPosition'>;
  readonly layerCreators: LegendDisplayInputs<L>['layerCreators'];
  /** Receives the pointer events of the bare map. */
  readonly eventDispatcher: GestureDispatcher;
  readonly attribution: AttributionModel;
  readonly featureLayers: FeatureLayers<L>;
  /** Is given the view after each move, in EPSG:4326 with the east first. */
  readonly mapViewportHandle?: { loadModel(view: BoundingBox): Promise<unknown> } | undefined;
}

/** What each pointer event of the map is called, for a mouse and for a finger. */
const pointerEvents: Readonly<Record<PointerEventType, readonly MapGesture[]>> = {
  click: ['click', 'tap'],
  dblclick: ['dblclick', 'dbltap'],
  contextmenu: ['hold'],
  mousemove: ['mousemove'],
};
const doubleClickTimeout = 400;

/**
 * The names are lost in the array, so the order must match the CRS it is paired with in
 * `convertView`: west 5, south 50, east 6, north 51 becomes [5, 50, 6, 51].
 */
const toEastNorth = ({ west, south, east, north }: Wgs84Box): Box => [west, south, east, north];

/** The map in two dimensions, over whatever widget draws it. */
export class Map2DAdapter<L> extends AnnouncingSource<MapAdapterEvents> implements MapAdapter<L> {
  private readonly display: LegendDisplay<L>;
  private readonly renderer: MapRenderer<L>;

  constructor(private readonly inputs: Map2DAdapterInputs<L>) {
    super('Map2DAdapter');
    const { widget, layerCreators, activeCameraPositionHandle, eventDispatcher, lifetime } = inputs;
    this.display = new LegendDisplay({
      widget,
      layerCreators,
      // A failed removal ends in the log, so the display gets a promise that does not reject
      // because of it.
      removeLayer: (layer) => this.removeLayer(layer).catch(logFailure(this.logger, 'Removing a layer')),
      announce: (event, payload) => this.announce(event, payload),
    });
    // Receives `this` while the constructor still runs. `this.renderer` is unset until
    // `MapRenderer` returns, so its constructor must not synchronously call adapter methods that
    // need the renderer.
    this.renderer = new MapRenderer(inputs, this.display, this, () => this.reportView());

    // A zoom click that comes before the first view is held back until then, not dropped.
    lifetime.on(activeCameraPositionHandle, 'zoomInClicked', () => this.whenShown(() => widget.zoomBy(1)));
    lifetime.on(activeCameraPositionHandle, 'zoomOutClicked', () => this.whenShown(() => widget.zoomBy(-1)));
    lifetime.on(widget, 'moved', () => this.reportMove());
    lifetime.on(widget, 'pointer', (_event, payload) => this.firePointerEvents(payload));
    // These events have the same name on both sides and pass through unchanged. The cast is needed
    // because the compiler cannot pair each name with its payload inside the loop.
    for (const event of ['keypress', 'focus', 'blur'] as const) {
      lifetime.on(widget, event, (_event, payload) => this.announce(event, payload as never));
    }
    // Listens on the same dispatcher that `fire` feeds, so a single click comes back to it as a
    // further gesture beside `click`.
    WatchForSingleClick(
      eventDispatcher,
      doubleClickTimeout,
      (click: FeatureEvent) => this.fire('singleclick', click),
      lifetime,
    );
  }

  readonly getInitializedPromise = (): Promise<void> => this.renderer.getFirstViewPromise();
  readonly getCameraPositionModelSetPromise = (): Promise<void> => this.renderer.getFirstViewPromise();
  readonly waitForCamera = (): Promise<void> => this.renderer.waitForCamera();

  readonly isLegendEntryLoading = (legendEntry: LegendEntryModelBase): boolean =>
    this.display.isLoading(legendEntry);
  readonly getNoDisplayReason = (legendEntry: LegendEntryModelBase) =>
    this.display.getNoDisplayReason(legendEntry);
  readonly getNoDisplayDetail = (legendEntry: LegendEntryModelBase) =>
    this.display.getNoDisplayDetail(legendEntry);
  readonly getLastBroadcastedDisplayStateChange = () => this.display.getLastChange();

  readonly getFeatureInfoHelperDataAtPoint = async (
    position: Point,
    feature: Feature,
    metadata?: FeatureMetadata,
  ): Promise<FeatureInfoHelperData[]> => {
    // `Promise.all` keeps the order of the layers, whichever answers first. A layer without a
    // preparator yields undefined and adds nothing: [a, b], undefined, [c] becomes [a, b, c]. One
    // rejected answer rejects the whole request.
    const answers = this.display
      .getDisplayedLayers()
      .map(({ featureInfoHelperDataPreparator }) =>
        featureInfoHelperDataPreparator?.prepare(this, position, feature, metadata),
      );
    return (await Promise.all(answers)).flatMap((data) => data ?? []);
  };

  /**
   * Does not wait, so it can give undefined early on. It is also handed bare to `whenShown`, which
   * works because an arrow function field keeps its `this`.
   */
  readonly getCurrentDisplayCrs = () => this.renderer.getDisplayCrs();

  readonly getDisplayCRSEnu = async (): Promise<CrsBase> => {
    const definition = (await this.whenShown(this.getCurrentDisplayCrs))!;
    // The definition is a plain name or an object. `fixedAxes` comes after the spread so that it
    // overrides a value the object may already have.
    return this.inputs.crsManager.getCRS(
      typeof definition === 'string'
        ? { base: definition, fixedAxes: 'enu' }
        : { ...definition, fixedAxes: 'enu' },
    );
  };

  readonly getHeight = async (): Promise<number> => {
    // Without this wait, a call during a zoom would read a height from the middle of it.
    await this.inputs.widget.waitForZoom();
    return this.whenShown(() => this.inputs.widget.getHeight());
  };
  readonly getSize = (): Promise<ScreenPoint> => this.whenShown(() => this.inputs.widget.getSize());

  readonly getCenter = async (): Promise<Point> =>
    this.toPoint(await this.whenShown(() => this.inputs.widget.getCenter()));

  readonly getBoundingBox = (): Promise<EastNorthBox> =>
    this.whenShown(() => this.inputs.widget.getPlaneBounds());

  readonly getBoundingBoxInDisplayCrs = async (): Promise<Box> => {
    const [[west, south, east, north], crs] = await Promise.all([
      this.getBoundingBox(),
      this.getDisplayCrs(),
    ]);
    // Both corners are swapped when north is the first axis: [10, 50, 12, 52] becomes [50, 10, 52,
    // 12].
    return crs.getAxes().startsWith('n') ? [south, west, north, east] : [west, south, east, north];
  };

  /**
   * The view is already in this CRS, so source and target of the conversion are the same here.
   */
  readonly getBoundingBoxGeometry = async (): Promise<BoundingBox> =>
    new BoundingBox(await this.getEastNorthCrs(), await this.convertView(await this.getEastNorthCrs()));

  /**
   * The ring starts in the southwest, goes by the northwest, and repeats its first point to close.
   * The CRS with east-first axes is required because the box has that order too.
   */
  readonly getBoundingBoxPolygon = async (): Promise<Polygon> => {
    const crs = await this.getDisplayCRSEnu();
    const [west, south, east, north] = await this.getBoundingBox();
    return new Polygon(crs, [
      [
        [west, south],
        [west, north],
        [east, north],
        [east, south],
        [west, south],
      ],
    ]);
  };

  readonly getPositionForScreenCoordinates = (point: ScreenPoint): Promise<LatLng> =>
    this.whenShown(() => this.inputs.widget.toLatLng(point));

  /**
   * The result follows the display CRS's own axis order, unlike the points in pointer events,
   * which have the east first.
   */
  readonly getPositionForScreenCoordinatesInDisplayCrs = async (point: ScreenPoint): Promise<Point> => {
    const position = await this.getPositionForScreenCoordinates(point);
    return this.inputs.coordinatesTransformer.transformGeometry(this.toPoint(position), this.getDisplayCrs());
  };

  readonly getScreenCoordinatesForPosition = async (point: Point): Promise<ScreenPoint> => {
    // In an async function this reaches the caller as a rejected promise, not as a synchronous
    // throw.
    if (!isObject(point)) throw new InvalidArgument('point is not an Object');
    const { coordinatesTransformer, widget } = this.inputs;
    const position = await coordinatesTransformer.transformGeometry(point, this.getLatLngCrs());
    // Reads the axes from the transformed point itself, so latitude and longitude are not mixed up
    // whatever order it arrives in.
    const place = latLngOf(position.getCoords(), position.getCRS().getAxes());
    const { x, y } = await this.whenShown(() => widget.toScreenPoint(place));
    return { x: Math.round(x), y: Math.round(y) };
  };

  readonly reload = (): void => {
    this.inputs.widget.reload();
    this.announce('reload', undefined);
  };

  /** For when the network is back: what could not be made or fetched is tried again. */
  readonly retryFailures = (): Promise<void> => {
    this.inputs.widget.retry();
    this.renderer.retryServices();
    this.display.retryFailures();
    // The same clusters are set once more, after the widget, services and display were told to
    // retry. Callers wait for this pass alone, not for the three calls before it.
    return this.display.setClusters(this.display.getClusters());
  };

  readonly addTemporaryFeatureLayer = async (
    legendEntryModel: LegendEntryModelBase,
    zIndex?: number,
    ...more: unknown[]
  ): Promise<DisplayedLayer<L>> => {
    const { featureLayers, widget } = this.inputs;
    const layer = await featureLayers.getItem(legendEntryModel, ...more);
    widget.addLayer(layer);
    // Compared with undefined so that a priority of 0 is still applied. The layer is already on
    // the widget by then.
    if (zIndex !== undefined) widget.setLayerPriority(layer, zIndex);
    // Carrying the legend entry along is what lets `removeLayer` dispose of the vector layer
    // later.
    return { layer, displayed: true, legendEntryModel, type: 'temp' };
  };

  /** Vector layers end with their removal. The next question for the same entry's layer waits behind that. */
  readonly removeLayer = async ({ layer, legendEntryModel }: DisplayedLayer<L>): Promise<void> => {
    // The layer is off the map and announced before the disposal begins, so listeners hear of it
    // even if the disposal fails. Layers without a legend entry are not disposed of here.
    this.inputs.widget.removeLayer(layer);
    this.announce('layerRemoved', layer);
    if (legendEntryModel !== undefined) await this.inputs.featureLayers.disposeItem(legendEntryModel);
  };

  readonly getAdapterAttribution = (): AttributionModel => this.inputs.attribution;

  readonly getZoomLevels = () => this.deprecated('getZoomLevels', () => this.inputs.widget.getZoomLevels());

  readonly setZoomLevels = (levels: readonly [lowest: number, highest: number]) =>
    this.deprecated('setZoomLevels', () => {
      this.inputs.widget.setZoomLevels(levels);
      // Callers get back the levels they passed in, not levels read from the widget.
      return levels;
    });

  readonly getCurrentZoomLevel = () =>
    this.deprecated('getCurrentZoomLevel', () => this.inputs.widget.getZoom());

  /**
   * Logs at once on each call, then waits for the first view like the other questions.
   */
  private deprecated<T>(name: string, read: () => T): Promise<T> {
    this.logger.warn(
      `[DEPRECATED] Method ${name} is deprecated and WILL BE REMOVED in future version. Don't use it.`,
    );
    return this.whenShown(read);
  }

  /**
   * Takes a function, not a value, so that the widget is read after the wait. An error thrown by
   * `read` rejects the promise.
   */
  private async whenShown<T>(read: () => T): Promise<T> {
    await this.renderer.getFirstViewPromise();
    return read();
  }

  /**
   * Keeps the axis order of the definition, whereas `getDisplayCRSEnu` forces the east first.
   */
  private readonly getDisplayCrs = async (): Promise<CrsBase> =>
    this.inputs.crsManager.getCRS((await this.whenShown(this.getCurrentDisplayCrs))!);
  private readonly getLatLngCrs = (): Promise<CrsBase> => this.inputs.crsManager.getCRS(latLngDefinition);
  private readonly getEastNorthCrs = (): Promise<CrsBase> => this.inputs.crsManager.getCRS(lngLatDefinition);

  private async toPoint(place: LatLng): Promise<Point> {
    const crs = await this.getLatLngCrs();
    return new Point(crs, positionOf(place, crs.getAxes()));
  }

  private readonly getView = (): Promise<Box> =>
    this.whenShown(() => toEastNorth(this.inputs.widget.getBounds()));

  private async convertView(crs: CrsBase): Promise<Box> {
    return this.inputs.boundingBoxConverter.convert(this.getView(), this.getEastNorthCrs(), crs);
  }

  /**
   * Returns before the view is ready, and a failure is only logged. Without a viewport handle
   * nothing is computed.
   */
  private reportView(): void {
    const { mapViewportHandle } = this.inputs;
    if (mapViewportHandle === undefined) return;
    this.getBoundingBoxGeometry()
      .then((view) => mapViewportHandle.loadModel(view))
      .catch(logFailure(this.logger, 'Reporting the view'));
  }

  private async reportMove(): Promise<void> {
    const { activeCameraPositionHandle, widget } = this.inputs;
    // Read directly and before the first await, so it is the height at the time of the event. The
    // public `getHeight` would wait.
    const height = widget.getHeight();
    this.reportView();
    this.renderer.updateReach().catch(logFailure(this.logger, 'Following the height and scale'));
    await activeCameraPositionHandle.setCameraPosition({ geoPosition: await this.getCenter(), height }, this);
  }

  private async firePointerEvents({ type, position }: MapWidgetEvents['pointer']): Promise<void> {
    const { coordinatesTransformer } = this.inputs;
    const shownPosition = await this.toPoint(position);
    // Transformed once and shared: a `click` fires `click` and then `tap` with the same two
    // positions, but each with its own `Feature`.
    const point = await coordinatesTransformer.transformGeometry(shownPosition, this.getDisplayCRSEnu());
    for (const event of pointerEvents[type]) {
      this.fire(event, { feature: new Feature(point), position: point, shownPosition });
    }
  }

  /**
   * Does not wait for the listeners, so a slow or rejecting one does not hold back the next
   * gesture.
   */
  private fire(event: MapGesture, payload: FeatureEvent): void {
    this.inputs.eventDispatcher
      .fireEvent(event, payload)
      .catch(logFailure(this.logger, `A listener of "${event}"`));
  }
}
