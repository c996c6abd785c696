/*
 * Sets up a Map2DAdapter for tests, with a widget that records what it is told instead of drawing.
 * Short layer sketches are turned into model records, from which the model manager makes legends,
 * entries and camera positions. The adapter, the handles and the returned object share one widget,
 * one detector and one lifetime, so a test acts on the handles and reads the outcome from the
 * widget. A new map has no legend or camera loaded until open is called.
 */
import { vi } from 'vitest';
import type { CrsBase, CrsRequest, LatLng, Wgs84Box } from '../geo';
import type { PlainObject } from '../kernel/checks';
import { AnnouncingSource } from '../kernel/events';
import { Lifetime } from '../kernel/lifetime';
import type { CameraPositionModelBase } from '../model/application/camera-positions';
import { SCHEMA_V10 } from '../model/document/schema-versions';
import type { LegendEntryModelBase, LegendModelBase } from '../model/legends/legends';
import { modelsOf } from '../model/models.fixture';
import { crses } from '../model/sample/maps';
import type { CapabilitiesDetectorBase } from '../services';
import { ActiveCameraPositionHandle } from '../workspace/active-camera';
import { NoAttributionModel } from '../workspace/attributions';
import { CameraPositionModelBuilder } from '../workspace/camera-builder';
import { createLegendHandle } from '../workspace/legend.fixture';
import { MapCompositionChangeController } from '../workspace/map-composition-change';
import { ClusterPropertiesFactory } from './display/cluster-properties';
import { LegendClusterer } from './display/legend-clusterer';
import type { LayerCreator, LayerCreatorRow } from './display/legend-display';
import { createMapGestures } from './gestures';
import { Map2DAdapter, type Map2DAdapterInputs } from './map-2d-adapter';
import type { CameraTarget, LayerLoadListener, MapWidget, MapWidgetEvents } from './map-widget';

/** A layer in short: its id, the id of its service, and whatever else its record holds. */
export interface LayerSketch extends PlainObject {
  readonly id: string;
  /** "wms" for one that has no other. Its type is the text before "-". */
  readonly service?: string;
  /**
   * Makes the sketch a group. Even an empty list does, since only a missing one stands for a plain
   * layer.
   */
  readonly entries?: readonly LayerSketch[];
}

/**
 * The rest of the sketch is spread after the derived name and dataset, so a sketch can replace
 * either. The service is taken out first and stays out of the record; for a group it has no
 * effect.
 */
export const legendEntryAsset = ({ service = 'wms', entries, ...record }: LayerSketch): PlainObject => {
  if (entries !== undefined) return { name: record.id, ...record, entries: entries.map(legendEntryAsset) };
  const source = { type: 'wmsLayer', layerName: record.id, service: serviceAsset(service) };
  return { name: record.id, dataset: { id: record.id, sources: [{ id: record.id, ...source }] }, ...record };
};

/**
 * The id "wms-2" gives the type "wmsService", so one test can have several services of the same
 * type that differ by id.
 */
const serviceAsset = (id: string): PlainObject => ({
  id,
  type: `${id.split('-')[0]}Service`,
  url: `https://${id}.example`,
});

/** Draws nothing, but knows what it was told. A layer is the text of its legend entry ids. */
export class PlainWidget extends AnnouncingSource<MapWidgetEvents> implements MapWidget<string> {
  crs: CrsBase | undefined;
  /**
   * Every target in the order of the calls; the last one gives the centre.
   */
  readonly targets: CameraTarget[] = [];
  /**
   * Keeps the order in which layers were added, which also decides between layers of equal
   * priority in getLayers.
   */
  readonly layers = new Map<string, { priority: number; listener: LayerLoadListener | undefined }>();
  /**
   * A test may set this to play another view. Moving the camera replaces the height and leaves the
   * scale as it was.
   */
  reach = { height: 1000, scale: 1000 };
  readonly reload = vi.fn();
  readonly retry = vi.fn();
  readonly zoomBy = vi.fn();
  readonly setZoomLevels = vi.fn();

  constructor() {
    super('PlainWidget');
  }

  /** From the lowest up. */
  getLayers = (): string[] =>
    [...this.layers].sort(([, a], [, b]) => a.priority - b.priority).map(([layer]) => layer);

  /**
   * Lets a test play the user or the map, for instance by announcing "moved" or a pointer event.
   */
  tell<E extends keyof MapWidgetEvents>(event: E, payload: MapWidgetEvents[E]): void {
    this.announce(event, payload);
  }

  /**
   * A mock, so that calls can be counted. Layers and targets outlive the new map, as the interface
   * demands.
   */
  prepare = vi.fn((crs: CrsBase): void => {
    this.crs = crs;
  });
  /**
   * Announces nothing by itself: a test that needs "rested" after a move must tell it.
   */
  moveCamera = async (target: CameraTarget): Promise<void> => {
    this.targets.push(target);
    this.reach = { ...this.reach, height: target.height };
  };
  waitForZoom = async (): Promise<void> => {};
  getHeight = (): number => this.reach.height;
  getScale = (): number => this.reach.scale;
  getSize = () => ({ x: 200, y: 100 });
  /**
   * Needs an earlier moveCamera; with no target yet it throws.
   */
  getCenter = (): LatLng => this.targets.at(-1)!.center;
  /**
   * Fixed, wherever the camera has been sent. The plane bounds repeat the same numbers in the
   * order west, south, east, north.
   */
  getBounds = (): Wgs84Box => ({ west: 0, south: 45, east: 90, north: 60 });
  getPlaneBounds = () => [0, 45, 90, 60] as const;
  /**
   * Ten pixels to a degree, counted from latitude 60 and longitude 0 at the top left: x 200, y 100
   * becomes latitude 50, longitude 20. toScreenPoint is the exact inverse.
   */
  toLatLng = ({ x, y }: { x: number; y: number }): LatLng => ({ latitude: 60 - y / 10, longitude: x / 10 });
  toScreenPoint = ({ latitude, longitude }: LatLng) => ({ x: longitude * 10, y: (60 - latitude) * 10 });
  addLayer = (layer: string, listener?: LayerLoadListener): void => {
    // Adding a layer twice is an error here, so that an engine that loses track of its layers
    // fails the test.
    if (this.layers.has(layer)) throw new Error(`${layer} is on the map already`);
    this.layers.set(layer, { priority: 0, listener });
  };
  removeLayer = (layer: string): void => void this.layers.delete(layer);
  /**
   * The layer must have been added before, or this throws. Removing an unknown layer, by contrast,
   * does nothing.
   */
  setLayerPriority = (layer: string, priority: number): void => {
    this.layers.get(layer)!.priority = priority;
  };
  getZoom = () => 5;
  getZoomLevels = () => [0, 19] as const;
}

/** Edited entries are copies: they are shown under the id of the first of them. */
export const createTextLayer: LayerCreator<string> = async (cluster) => ({
  displayed: true,
  layer: cluster
    .getLegendEntries()
    .map((entry) => entry.getOriginalId() ?? entry.getId())
    .join('+'),
  type: 'wms',
});

export interface MapSetting {
  readonly entries: readonly LayerSketch[];
  readonly displayCRS?: CrsRequest;
  readonly layerCreators?: readonly LayerCreatorRow<string>[];
  readonly featureLayers?: Map2DAdapterInputs<string>['featureLayers'];
  readonly mapViewportHandle?: Map2DAdapterInputs<string>['mapViewportHandle'];
}

/** An engine over the workspace's own handles, a plain widget and a capabilities detector that approves of all. */
export async function createMap({ entries, displayCRS, layerCreators, featureLayers, ...more }: MapSetting) {
  const models = modelsOf({ schema: SCHEMA_V10, crses: [...crses] });
  const legend = createLegendHandle();
  const camera = new ActiveCameraPositionHandle(
    (model) => new CameraPositionModelBuilder(model),
    models.asyncGeometryFactory,
  );
  const mapCompositionChangeController = new MapCompositionChangeController();
  // Both answers are mocks that a test can replace through the returned detector, for instance to
  // have a layer refuse a CRS.
  const detector = {
    getServiceMetadata: vi.fn<CapabilitiesDetectorBase['getServiceMetadata']>(async () => ({})),
    verifyIfLayerSupportsCrs: vi.fn<CapabilitiesDetectorBase['verifyIfLayerSupportsCrs']>(async () => true),
  };
  const widget = new PlainWidget();
  const lifetime = new Lifetime();
  const eventDispatcher = createMapGestures().extendedMapEventDispatcher;
  // The factory hands out the same detector each time, so one changed answer holds for all
  // services.
  const clustering = {
    capabilitiesDetectorFactory: { create: () => detector },
    modelManager: models.modelManager,
    clusterPropertiesFactory: new ClusterPropertiesFactory(),
  };
  // The named inputs follow the spread ones and win over any of the same name.
  const adapter = new Map2DAdapter<string>({
    ...models,
    ...more,
    activeLegendHandle: legend,
    activeCameraPositionHandle: camera,
    mapCompositionChangeController,
    // Each CRS asked for gets a clusterer of its own, over the shared clustering inputs.
    createLegendClusterer: (crs) => new LegendClusterer(crs, clustering),
    widget,
    layerCreators: layerCreators ?? [[{ service: {} }, createTextLayer]],
    featureLayers: featureLayers ?? { getItem: async (entry) => entry.getId()!, disposeItem: async () => {} },
    eventDispatcher,
    attribution: NoAttributionModel,
    lifetime,
  });

  const getLegend = (sketches: readonly LayerSketch[]) =>
    models.modelManager.getModel('legend', {
      id: 'legend',
      entries: sketches.map(legendEntryAsset),
    }) as Promise<LegendModelBase>;
  // The given fields come last, so a test can change just the height, or the id, and keep the
  // rest.
  const getCamera = (position: PlainObject = {}) =>
    models.modelManager.getModel('cameraPosition', {
      id: 'start',
      displayCRS: displayCRS ?? 'EPSG:3857',
      geoPosition: { type: 'point', crsCode: 'EPSG:4326', coords: [50, 15] },
      height: 1000,
      ...position,
    }) as Promise<CameraPositionModelBase>;

  /** As a workspace is opened: legend and camera in one change of the map composition. */
  const open = async (sketches = entries, position?: PlainObject): Promise<void> => {
    // Both models are awaited before the change begins, so that inside it the two handles are
    // loaded in one go, with no wait between legend and camera.
    const [legendModel, cameraModel] = await Promise.all([getLegend(sketches), getCamera(position)]);
    await mapCompositionChangeController.wrap(() => {
      legend.loadModel(legendModel);
      camera.loadModel(cameraModel);
    });
  };
  // Throws for an unknown id, so that a mistyped one fails here and not later as an undefined
  // entry.
  const find = async (id: string): Promise<LegendEntryModelBase> => {
    const found = (await legend.getFlattenedLegendEntries()).find((entry) => entry.getId() === id);
    if (found === undefined) throw new Error(`The legend has no entry ${id}`);
    return found;
  };
  // Makes an entry without putting it into the legend.
  const getEntry = (sketch: LayerSketch) =>
    models.modelManager.getModel('legendEntry', legendEntryAsset(sketch)) as Promise<LegendEntryModelBase>;

  return {
    ...models,
    legend,
    camera,
    mapCompositionChangeController,
    detector,
    widget,
    lifetime,
    eventDispatcher,
    adapter,
    getCamera,
    getEntry,
    open,
    find,
  };
}
