import type * as GeoJson from 'geojson';
import L from 'leaflet';
import type { LatLng } from '../../geo';
import { isAbsent, isFunction } from '../../kernel/checks';
import { getLogger, logFailure } from '../../kernel/logging';
import { givenMembers } from '../../kernel/objects';
import { nextTask } from '../../kernel/promises';
import { cleanMarkup } from '../../view/markup';
import type { MapWidget } from '../map-widget';
import { FlatMarker } from './flat-marker';
import { fromWidgetLatLng } from './positions';

type Pixels = readonly [x: number, y: number];

/** A label with `html`, else a picture. What is absent is as the widget has it. */
export interface PinIcon {
  readonly html?: string | null;
  readonly url?: string | null;
  readonly size?: Pixels | null;
  readonly anchor?: Pixels | null;
  readonly className?: string | null;
  readonly shadowUrl?: string | null;
  readonly shadowSize?: Pixels | null;
  readonly shadowAnchor?: Pixels | null;
}

/** What each action is called, and the widget's event for it. */
const actionEvents = { clicked: 'click', over: 'mouseover', out: 'mouseout' } as const;

/** Each is called on the pin's handle, with that handle and the pin's GeoJSON. */
export type PinActions = { readonly [Name in keyof typeof actionEvents]?: unknown };

/** In degrees, the longitude first. */
export type PinnedGeoJson =
  GeoJson.Geometry | PinnedFeature | { type: 'FeatureCollection'; features: PinnedFeature[] };

interface PinnedFeature {
  readonly type: 'Feature';
  readonly geometry?: GeoJson.Geometry | null;
}

/** One pin: where it stands, and what was given for it with that point in place of the geometry. */
interface Pin {
  readonly place: L.LatLng;
  readonly geoJson: object;
}

export interface PinLayerInputs {
  readonly widget: Pick<MapWidget<L.Layer>, 'addLayer' | 'removeLayer'>;
  readonly centerOn: (place: LatLng) => Promise<unknown>;
}

const logger = getLogger('PinLayer');
/** Milliseconds. */
const shortestTurn = 8;

/** The markers of a customization script. They are in no legend, and outlast a change of the display CRS. */
export class PinLayer {
  private readonly group = L.layerGroup();
  private readonly featureClassIds = new Map<L.Marker, unknown>();
  /** One for all calls: many a script adds its pins one by one, in a loop. */
  private endOfTurn = 0;

  constructor(private readonly inputs: PinLayerInputs) {}

  /** It shows the hidden pins too. */
  async addGeoJsonFeatures(
    geoJson: PinnedGeoJson,
    actions?: PinActions | null,
    featureClassId?: unknown,
    iconOptions?: PinIcon | null,
  ): Promise<void> {
    const pins = findPins(geoJson);
    const options: L.MarkerOptions = {
      ...(iconOptions && { icon: createIcon(iconOptions) }),
      interactive: Object.keys(actionEvents).some((name) => isFunction(actions?.[name as keyof PinActions])),
      // A pin has no name by which keys and screen readers could tell it from the next.
      keyboard: false,
      alt: '',
    };
    this.setGeoJsonLayerVisibility(true);
    for (const pin of pins) {
      await this.takeTurn();
      const marker = new FlatMarker(pin.place, options);
      if (actions) this.bindActions(marker, pin, actions);
      this.featureClassIds.set(marker, featureClassId);
      this.group.addLayer(marker);
    }
  }

  setGeoJsonLayerVisibility(isVisible: boolean): void {
    if (isVisible) this.inputs.widget.addLayer(this.group);
    else this.inputs.widget.removeLayer(this.group);
  }

  clearGeoJsonFeatures(featureClassId?: unknown): void {
    for (const [marker, own] of this.featureClassIds) {
      if (isAbsent(featureClassId) || own === featureClassId) this.remove(marker);
    }
  }

  /**
   * Lets the page draw now and then. Each frame costs more with each pin, so a turn is as long as the pause before it:
   * with turns of one length, ten times the pins would take a hundred times as long.
   */
  private async takeTurn(): Promise<void> {
    const start = performance.now();
    if (start < this.endOfTurn) return;
    await nextTask();
    const end = performance.now();
    this.endOfTurn = end + Math.max(shortestTurn, end - start);
  }

  private remove(marker: L.Marker): void {
    this.featureClassIds.delete(marker);
    this.group.removeLayer(marker);
  }

  private bindActions(marker: L.Marker, pin: Pin, actions: PinActions): void {
    const handle = this.createHandle(marker, pin);
    for (const [name, event] of Object.entries(actionEvents)) {
      const action = actions[name as keyof PinActions];
      if (isAbsent(action)) continue;
      const run = async () => Reflect.apply(action as () => unknown, handle, [handle, pin.geoJson]);
      marker.on(event, () => run().catch(logFailure(logger, `The action "${name}" of a pin`)));
    }
  }

  private createHandle(marker: L.Marker, { place, geoJson }: Pin) {
    const center = (): void => {
      this.inputs.centerOn(fromWidgetLatLng(place)).catch(logFailure(logger, 'Moving to a pin'));
    };
    const getGeoJSON = () => geoJson;
    return {
      setIcon: (options: PinIcon): void => void marker.setIcon(createIcon(options)),
      getFeature: () => ({ getGeoJSON, get_geoJSON: getGeoJSON, center }),
      center,
      zoom: center,
      remove: (): void => this.remove(marker),
      getElement: () => marker.getElement() ?? undefined,
    };
  }
}

function createIcon({ html, url, size, anchor, className, shadowUrl, shadowSize, shadowAnchor }: PinIcon) {
  const common = { iconSize: size, iconAnchor: anchor, className };
  if (!isAbsent(html)) return L.divIcon(givenMembers({ ...common, html: cleanMarkup(String(html)) }));
  // The widget would fail only when it draws, and then take the whole next map with it.
  if (!url) throw new Error('Invalid parameter: config icon need to have url, size and anchor specified');
  return L.icon({ ...givenMembers({ ...common, shadowUrl, shadowSize, shadowAnchor }), iconUrl: url });
}

const isOfType = <T extends PinnedGeoJson['type']>(
  geoJson: PinnedGeoJson,
  type: T,
): geoJson is Extract<PinnedGeoJson, { type: T }> =>
  String(geoJson?.type).toLowerCase() === type.toLowerCase();

function findPins(geoJson: PinnedGeoJson): Pin[] {
  if (isOfType(geoJson, 'Feature')) return pinsOfFeature(geoJson);
  if (!isOfType(geoJson, 'FeatureCollection')) return [pinAtMiddle(geoJson)];
  return geoJson.features.flatMap((feature, index) => {
    try {
      return pinsOfFeature(feature);
    } catch (error) {
      logger.error(`The feature at index ${index} gets no pin`, error);
      return [];
    }
  });
}

function pinsOfFeature(feature: PinnedFeature): Pin[] {
  if (isAbsent(feature.geometry)) return [];
  const { place, geoJson: geometry } = pinAtMiddle(feature.geometry);
  return [{ place, geoJson: { ...feature, geometry } }];
}

function pinAtMiddle(geometry: GeoJson.Geometry | null): Pin {
  const box = L.bounds(positionsOf(geometry).map(([x, y]) => L.point(x!, y!)));
  const { x, y } = box.isValid() ? box.getCenter() : L.point(Number.NaN, Number.NaN);
  if (!Number.isFinite(x + y)) throw new Error('Invalid parameter: GeoJSON geometry has no valid positions');
  return { place: L.latLng(y, x), geoJson: { type: 'Point', coordinates: [x, y] } };
}

function positionsOf(geometry: GeoJson.Geometry | null): GeoJson.Position[] {
  const within = (part: unknown): GeoJson.Position[] => {
    if (!Array.isArray(part)) return [];
    return typeof part[0] === 'number' && typeof part[1] === 'number' ? [part] : part.flatMap(within);
  };
  if (isAbsent(geometry)) return [];
  return isOfType(geometry, 'GeometryCollection')
    ? geometry.geometries.flatMap(positionsOf)
    : within(geometry.coordinates);
}
