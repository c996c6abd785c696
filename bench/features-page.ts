/*
 * Times the drawing of 10,000 polygons and 10,000 points and the panning over them, in plain
 * Leaflet (`bare`) and through the project's own layer (`own`). Both build on the same module-wide
 * places and rings, and hand their drawing step to `time`, which waits for the pixels and then
 * drags the map with synthetic mouse events. Both also put their map into the same element, so a
 * page serves for a single measurement.
 */
import L from 'leaflet';
import { from } from 'rxjs';
import { openMap } from '../e2e/map-page';
import { type AxisOrder, Feature, Point, Polygon, type Position } from '../src/geo';
import type { LegendEntryModelBase } from '../src/model/legends/legends';
import type { ConfigurationDocument } from '../src/model/schema';

/** Milliseconds. */
export interface FeatureTimes {
  /** From the features in hand to the frame that shows them. */
  readonly toPixels: number;
  /** Of a frame while the map is dragged, the frames in which it comes to rest included. */
  readonly frame: number;
}

type Place = [latitude: number, longitude: number];

/**
 * Gives a grid of 100 by 100 places, 0.2 degrees apart: latitudes 42 to 61.8 and longitudes 5 to
 * 24.8 around the center.
 */
const side = 100;
const center: Place = [52, 15];
const container = (): HTMLElement => document.getElementById('map')!;

/** All in view: as many points as polygons of twelve corners. */
const places = Array.from(
  { length: side * side },
  (_, n): Place => [
    center[0] + ((n % side) / side - 0.5) * 20,
    center[1] + (Math.floor(n / side) / side - 0.5) * 20,
  ],
);
const rings = places.map(([latitude, longitude]) =>
  Array.from({ length: 13 }, (_, corner): Place => {
    // Steps of 30 degrees. The thirteenth corner gets the angle of the first and closes the ring.
    // With a radius of 1/8 degree, neighbours on the grid overlap a little.
    const angle = ((corner % 12) / 6) * Math.PI;
    return [latitude + Math.sin(angle) / 8, longitude + Math.cos(angle) / 8];
  }),
);

const rule = (limit: number, color: string) => ({
  filter: {
    operator: 'propertyIsGreaterThan',
    operands: [
      { operator: 'valueReference', value: 'size' },
      { operator: 'literal', value: `${limit}` },
    ],
  },
  style: { fill: { color } },
});
/**
 * The sizes run from 0 to 99: up to 10 no rule applies, from 11 the first, from 51 the second as
 * well and from 91 all three.
 */
const vector = { primary: { entries: [rule(10, '#fc0'), rule(50, '#f80'), rule(90, '#f00')] } };

/** The canvas is painted after the frame's scripts; reading a pixel waits for that. */
async function painted(): Promise<void> {
  await new Promise(requestAnimationFrame);
  container().querySelector('canvas')!.getContext('2d')!.getImageData(0, 0, 1, 1);
}

async function time(map: L.Map, draw: () => unknown): Promise<FeatureTimes> {
  // Lets the work of opening the map run out before the clock starts.
  await new Promise((resolve) => setTimeout(resolve, 300));
  const start = performance.now();
  await draw();
  await painted();
  const drawn = performance.now();
  // A drag has 14 moves with a frame each, and `painted` waits for one more: 15 frames, which
  // makes 90 for the six drags.
  const [drags, framesPerDrag] = [6, 15];
  // The events have to bubble, since Leaflet listens on the document for the moves and the end of
  // a drag.
  const fire = (type: string, clientX: number): void =>
    void container().dispatchEvent(new MouseEvent(type, { bubbles: true, clientX, clientY: 300 }));
  // Otherwise the map could glide on after the button is released, and its frames would run into
  // the next drag.
  map.options.inertia = false;
  for (let drag = 0; drag < drags; drag++) {
    fire('mousedown', 180);
    for (let frame = 1; frame < framesPerDrag; frame++) {
      // Even drags go right, up to 236, odd ones left, down to 124. The map thus returns after two
      // drags and the shapes stay in view.
      fire('mousemove', 180 + frame * (drag % 2 === 0 ? 4 : -4));
      await new Promise(requestAnimationFrame);
    }
    fire('mouseup', 180);
    await painted();
  }
  return { toPixels: drawn - start, frame: (performance.now() - drawn) / (drags * framesPerDrag) };
}

function bare(): Promise<FeatureTimes> {
  // Leaflet would draw SVG by default. `painted` needs a canvas to read from.
  const map = L.map(container(), { attributionControl: false, zoomControl: false, preferCanvas: true });
  map.setView(center, 4);
  const style = { color: '#83bbfb', weight: 1, fillColor: '#0551A8', fillOpacity: 0.7, radius: 3 };
  return time(map, () => {
    for (const ring of rings) L.polygon([ring], style).addTo(map);
    for (const place of places) L.circleMarker(place, style).addTo(map);
  });
}

/** Styled by three rules over an attribute. The axis order is that in which the service has answered. */
async function own(configuration: ConfigurationDocument, fixedAxes: AxisOrder): Promise<FeatureTimes> {
  const { mapadapter, widget, data, modelManager, crsManager } = await openMap(configuration, container());
  widget.getMap().setView(center, 4, { animate: false });
  const crs = await crsManager.getCRS({ base: 'EPSG:4326', fixedAxes });
  // Places are latitude first; for the other order [42, 5] becomes [5, 42]. The coordinates have
  // to agree with the `fixedAxes` of the reference system.
  const ordered = (place: Place): Position => (fixedAxes === 'neu' ? place : [place[1], place[0]]);
  const features = [
    ...rings.map((ring) => new Polygon(crs, [ring.map(ordered)])),
    ...places.map((place) => new Point(crs, ordered(place))),
  ].map((geometry, n) => new Feature(geometry, { size: n % 100 }, `f${n}`));
  // The layer gets the finished features, whatever it asks for, so no reading of an answer enters
  // the time.
  Object.assign(data.recordsetManager, { getRecordset: async () => ({ getRecords: () => from(features) }) });
  const dataset = { id: 'shapes', sources: [{ id: 'shapes', type: 'inMemoryStore', name: 'shapes' }] };
  const entry = await modelManager.getModel('legendEntry', { id: 'shapes', dataset, style: { vector } });
  // Features and model are made before this call, so the clock covers the adding of the layer up
  // to its `load` event and the painting.
  return time(widget.getMap(), async () => {
    const { layer } = await mapadapter.addTemporaryFeatureLayer(entry as LegendEntryModelBase, 1);
    await new Promise((resolve) => layer.once('load', resolve));
  });
}

const functions = { own, bare };
declare global {
  var featureMeasurements: typeof functions;
}
globalThis.featureMeasurements = functions;
