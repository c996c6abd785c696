/*
 * Runs PinLayer against a real Leaflet map in the document, with only the centring callback
 * mocked. Each test builds its own map through createPins, adds GeoJSON, then reads the result
 * back from the map's markers or their DOM elements. Additions are awaited one after the other,
 * since adding may pause for a task before a marker exists.
 */
import L from 'leaflet';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { type PinIcon, PinLayer } from './pins';

afterEach(() => vi.restoreAllMocks());

function createPins() {
  const container = document.body.appendChild(document.createElement('div'));
  const map = L.map(container).setView([0, 0], 2);
  onTestFinished(() => map.remove().getContainer().remove());
  const centerOn = vi.fn(async () => {});
  const pins = new PinLayer({ widget: map as never, centerOn });
  /** Those on the map, as [longitude, latitude]. */
  const places = () => {
    const found: number[][] = [];
    // The map also visits the layer group that holds the pins, so only markers are counted.
    map.eachLayer(
      (layer) => layer instanceof L.Marker && found.push([layer.getLatLng().lng, layer.getLatLng().lat]),
    );
    return found;
  };
  const elements = () => [...container.querySelectorAll<HTMLElement>('.leaflet-marker-icon')];
  return { pins, places, elements, centerOn };
}

const point = (x: number, y = 0) => ({ type: 'Point' as const, coordinates: [x, y] });
const line = {
  type: 'LineString' as const,
  coordinates: [
    [0, 0, 900],
    [1, 4, 900],
    [10, 1, 900],
  ],
};
const feature = (geometry: unknown) => ({ type: 'Feature', properties: { name: 'Well' }, geometry });

// The line spans 0 to 10 and 0 to 4, so its pin stands at 5, 2; the height is ignored. With the
// point at -20, 10 one box spans -20 to 10 and 0 to 10, which gives -5, 5.
test.each<[string, unknown, number[][]]>([
  ['a line', line, [[5, 2]]],
  ['several geometries', { type: 'geometrycollection', geometries: [line, point(-20, 10)] }, [[-5, 5]]],
  ['a feature without geometry', feature(null), []],
  [
    'features of which one is broken',
    { type: 'FeatureCollection', features: [line, null, point(Number.NaN), point(1, 2)].map(feature) },
    [
      [5, 2],
      [1, 2],
    ],
  ],
])('pins stand in the middle of the box, and leave what was given: %s', async (_, geoJson, expected) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { pins, places } = createPins();
  const given = structuredClone(geoJson);
  // The layer gets the clone, so a change made to it would show against the untouched original.
  await pins.addGeoJsonFeatures(given as never);
  expect(places()).toEqual(expected);
  expect(given).toEqual(geoJson);
});

test('pins are hidden, shown by the next one, and cleared by their feature class', async () => {
  const { pins, places } = createPins();
  await pins.addGeoJsonFeatures(point(1), null, 0);
  await pins.addGeoJsonFeatures(point(2), null, '0');
  pins.setGeoJsonLayerVisibility(false);
  expect(places()).toEqual([]);
  await pins.addGeoJsonFeatures(point(3), null, 0);
  expect(places()).toHaveLength(3);
  pins.clearGeoJsonFeatures(0);
  // Classes are compared strictly: the number 0 leaves the pin of the string '0' standing.
  expect(places()).toEqual([[2, 0]]);
  pins.clearGeoJsonFeatures();
  expect(places()).toEqual([]);
});

test('pins that come one by one let the page draw, but less often where its frames are slow', async () => {
  const { pins, elements } = createPins();
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  let pauses = 0;
  const { postMessage } = MessagePort.prototype;
  vi.spyOn(MessagePort.prototype, 'postMessage').mockImplementation(function (this: MessagePort) {
    pauses++;
    now += 50;
    // The real message must still go out, or the awaited pause would never end.
    postMessage.call(this, null);
  });
  for (let count = 0; count < 200; count++, now++) await pins.addGeoJsonFeatures(point(1));
  // The first pause lasts from 0 to 50, so the next turn runs until 100. Pins advance the clock by
  // 1 each, which puts the pauses at 0, 100, 200 and 300.
  expect(pauses).toBe(4);
  // Shifted in three dimensions, each would have a graphics layer of its own.
  expect(elements()[0]!.style.transform).toMatch(/^translate\(/);
});

test('an action gets the handle of its pin, which once removed stays away', async () => {
  const { pins, places, elements, centerOn } = createPins();
  const clicked = vi.fn();
  await pins.addGeoJsonFeatures(point(1));
  await pins.addGeoJsonFeatures(feature(line) as never, { clicked });
  expect(elements().map((element) => element.matches('.leaflet-interactive'))).toEqual([false, true]);
  elements()[1]!.click();
  // The action runs within the click itself, so its call can be read without waiting.
  const [handle, geoJson] = clicked.mock.calls[0]!;
  expect(clicked.mock.contexts[0]).toBe(handle);
  expect(geoJson).toEqual(feature(point(5, 2)));
  expect(handle.getFeature().get_geoJSON()).toBe(geoJson);
  handle.zoom();
  expect(centerOn).toHaveBeenCalledExactlyOnceWith({ longitude: 5, latitude: 2 });

  handle.setIcon({
    html: '<b style="color: red" onclick="alert(1)">Dry</b>',
    className: null,
  } satisfies PinIcon);
  expect(handle.getElement().innerHTML).toBe('<b style="color: red">Dry</b>');
  expect(() => handle.setIcon({})).toThrow('need to have url');
  handle.getElement().click();
  expect(clicked).toHaveBeenCalledTimes(2);

  handle.remove();
  // Showing the group again brings back whatever it still holds, so a pin merely taken off the map
  // would reappear here.
  pins.setGeoJsonLayerVisibility(false);
  pins.setGeoJsonLayerVisibility(true);
  expect(places()).toEqual([[1, 0]]);
});
