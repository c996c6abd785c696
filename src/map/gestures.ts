import type { Feature, Point } from '../geo';
import { checkThat, isAbsent } from '../kernel/checks';
import { EventDispatcher, EventDispatcherManager, type EventListener } from '../kernel/events';
import type { DatasetModelBase } from '../model/sources/composed-sources';

/** Which source a feature is of. */
export class FeatureMetadata {
  constructor(
    private readonly featureClassId: string,
    private readonly dataset?: DatasetModelBase,
  ) {
    checkThat(!isAbsent(featureClassId), 'featureClassId must be provided');
    checkThat(typeof featureClassId === 'string', 'featureClassId must be a string');
  }

  /** The source's moniker. */
  getFeatureClassId(): string {
    return this.featureClassId;
  }

  getDataset(): DatasetModelBase | undefined {
    return this.dataset;
  }
}

export interface BareMapEvent {
  /** Has the position as its geometry. */
  readonly feature: Feature;
  readonly metadata?: undefined;
  /** In the display CRS, the east first. */
  readonly position: Point;
  /** In EPSG:4326, latitude first. Past the date line, where the map goes on, so does the longitude. */
  readonly shownPosition?: Point;
}

export interface DrawnFeatureEvent {
  readonly feature: Feature;
  readonly metadata: FeatureMetadata;
  /** In EPSG:4326, latitude first. */
  readonly position: Point;
  readonly shownPosition?: undefined;
}

export type FeatureEvent = BareMapEvent | DrawnFeatureEvent;

export type MapGesture =
  | 'tap'
  | 'dbltap'
  | 'hold'
  | 'click'
  | 'singleclick'
  | 'dblclick'
  | 'mousemove'
  | 'dragstart'
  | 'drag'
  | 'dragend';
export type GestureEvents = Record<MapGesture, FeatureEvent>;
export type GestureListener = EventListener<FeatureEvent>;
export type GestureDispatcher = EventDispatcher<GestureEvents>;

/** Where the map tells of fingers and mice. */
export const createMapGestures = () => ({
  /** Those on the bare map, whatever the mode. */
  extendedMapEventDispatcher: new EventDispatcher<GestureEvents>(),
  /** A group for the features of each source, by its moniker, and "map". Nobody asks for one before the first gesture. */
  eventDispatcherManager: new EventDispatcherManager({ create: () => new EventDispatcher<GestureEvents>() }),
});

export type MapGestures = ReturnType<typeof createMapGestures>;
