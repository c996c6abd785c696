/*
 * Tests selecting by reference, by tap and by polygon with the real controllers, on real selection
 * handles and map feature providers. Layers are mostly plain records of geometries, while the "no
 * data" cases open a real map. A fake drawing builder hands over finished polygons. The outcome is
 * mostly read as one string of reference ids, in the order in which they were added.
 */
import { expect, it, vi } from 'vitest';
import { FeatureReference } from '../../data';
import { Feature, type Geometry, GeometryCollection, LineString, Point, type Position } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { EntrySetHandle } from '../../kernel/handles';
import { createDeferred, type Deferred } from '../../kernel/promises';
import { FeatureMetadata } from '../../map';
import { Map2DFeaturesProvider } from '../../map/features/features-provider';
import type { RegisteredLayer } from '../../map/features/layer-registry';
import { openMap } from '../../map/leaflet/features/layers.fixture';
import { FeatureSelectionController, PointSelectionTapEventListener } from './feature-selection';
import { PolygonSelectionController } from './polygon-selection';

const latLng = mapCrs('EPSG:4326');
/**
 * Latitude first, as in the CRS it uses.
 */
const at = (latitude: number, longitude: number) => new Point(latLng, [latitude, longitude]);

/**
 * The outer keys are the layers' monikers, the inner ones the feature ids.
 */
function setUp(layers: Record<string, Record<string, Geometry>>) {
  const registered = Object.entries(layers).map(([moniker, geometries]) => ({
    moniker,
    // Without ids a layer gives all its features, otherwise only those asked for.
    getFeatures: (ids?: ReadonlySet<string>) =>
      Object.entries(geometries)
        .filter(([id]) => ids?.has(id) ?? true)
        .map(([id, geometry]) => new Feature(geometry, {}, id)),
  }));
  const featuresProvider = new Map2DFeaturesProvider({ getLayers: () => registered as RegisteredLayer[] });
  // The key contains the moniker, as in "{towns}a", so equal ids in two layers are two entries.
  const selectedFeaturesHandle = new EntrySetHandle<FeatureReference>({ extractKey: (each) => each.getId() });
  const selected = async () =>
    (await selectedFeaturesHandle.getModel()).map((each) => each.getId()).join(' ');
  const controller = new FeatureSelectionController(selectedFeaturesHandle, featuresProvider);
  return { featuresProvider, selectedFeaturesHandle, controller, selected };
}

const towns = (...ids: string[]) => ids.map((id) => new FeatureReference(id, 'towns'));

it('selects only where one at least is drawn, and lists those that are', async () => {
  const { controller, selected } = setUp({ towns: { a: at(0, 0), b: at(1, 1) } });
  await expect(controller.select(towns('x', 'y'))).rejects.toThrow(
    'InvalidArgument: There is no feature(s) matching featureClassId: towns and featureId: x',
  );
  await expect(controller.select([])).rejects.toThrow('InvalidArgument');
  await expect(controller.select([null as never])).rejects.toThrow(
    'featureReferencesToSelect[0] must be an object',
  );
  // A pending list is accepted, and x is selected although it is not drawn, because a and b are.
  await controller.select(Promise.resolve(towns('x', 'a', 'b')));
  // Unselecting y, which was never selected, must do no harm.
  await controller.unselect(towns('b', 'y'));
  expect(await selected()).toBe('{towns}x {towns}a');
  // The selection still holds x, but only drawn features are listed.
  expect((await controller.getFeatures('towns')).map((feature) => feature.getId())).toEqual(['a']);
  expect(await controller.getFeatures('towns', () => false)).toEqual([]);
  expect(await controller.getFeatures('rivers')).toEqual([]);
  await controller.clear();
  expect(await selected()).toBe('');
});

it('toggles the tapped feature, and not its namesake in another layer', async () => {
  const { controller, selected } = setUp({ towns: { 1: at(0, 0) }, wells: { 1: at(0, 0) } });
  const { perform } = new PointSelectionTapEventListener(controller);
  // The third tap undoes the first, which leaves the well alone.
  for (const moniker of ['towns', 'wells', 'towns']) {
    await perform({
      feature: new Feature(at(0, 0), {}, 1),
      metadata: new FeatureMetadata(moniker),
      position: at(0, 0),
    });
  }
  expect(await selected()).toBe('{wells}1');
});

function setUpPolygons(context: ReturnType<typeof setUp>, displayCrs = 'EPSG:3857') {
  // One entry for each time the controller waits for a polygon. The last one is the polygon still
  // being drawn.
  const executions: Deferred<Point[] | undefined>[] = [];
  const builder = {
    // Returns the builder itself, because the controller goes on with the result of this call.
    addOperation: () => builder,
    execute: () => {
      executions.push(createDeferred());
      return executions.at(-1)!.promise;
    },
    // Ends a waiting execution with undefined, which lets the controller's loop return. For one
    // that has been answered already this does nothing.
    clear: async () => executions.at(-1)?.resolve(undefined),
    dispose: vi.fn(),
  };
  const polygons = new PolygonSelectionController({
    ...context,
    drawingScenarioBuilderFactory: { create: async () => builder as never },
    currentCrsProvider: { getCurrentDisplayCrs: async () => mapCrs(displayCrs) },
    i18n: { getTranslation: (_group, key) => key },
  });
  const draw = async (...corners: Point[]) => {
    // Counted before the answer: the controller asks for the next polygon only after it has
    // toggled the features, so one more execution means that this one is done.
    const count = executions.length;
    executions.at(-1)!.resolve(corners);
    await vi.waitFor(() => expect(executions).toHaveLength(count + 1));
  };
  return { ...context, polygons, builder, executions, draw };
}

it('toggles what lies wholly inside the polygon as the map shows it', async () => {
  const { polygons, controller, builder, draw, selected } = setUpPolygons(
    setUp({
      // On the map the long edge crosses longitude 40 at latitude 57; in degrees it would at 40.
      towns: { inside: at(50, 40), chosen: at(5, 70), outside: at(60, 40) },
      roads: {
        crossing: new LineString(latLng, [
          [5, 70],
          [5, 85],
        ]),
        parts: new GeometryCollection([at(5, 70), at(6, 71)]),
      },
    }),
  );
  // Selected beforehand, so the polygon around it has to unselect it.
  await controller.select(towns('chosen'));
  await polygons.startSelection();
  // The road "crossing" has an end at longitude 85, beyond the side at 80, and is left out. The
  // collection lies inside with both its points and is taken.
  await draw(at(0, 0), at(0, 80), at(80, 80));
  expect(await selected()).toBe('{towns}inside {roads}parts');

  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A small triangle with nothing inside, which must warn and leave the selection alone.
  await draw(at(-9, 0), at(-9, 1), at(-8, 1));
  expect(warn.mock.lastCall).toContain('There is no features inside drawn polygon');
  await polygons.endSelection();
  // Ending twice is allowed: the second call finds no builder and disposes of nothing.
  await polygons.endSelection();
  expect(builder.dispose).toHaveBeenCalledOnce();
});

it.each([
  ['EPSG:3857', 'past the date line', [at(-25, 170), at(-25, 188), at(-10, 179)], 'Suva'],
  ['EPSG:4326', 'past the date line', [at(-25, 170), at(-25, 188), at(-10, 179)], 'Suva'],
  [
    'EPSG:3857',
    'round the world',
    [at(-89, -200), at(-89, 200), at(80, 200), at(80, -200)],
    'Suva Apia Accra Pole',
  ],
])(
  'in %s, a polygon that reaches %s selects what it encloses',
  async (displayCrs, _case, corners, expected) => {
    // In the case round the world, the pole and the corners at latitude -89 both lie beyond the
    // end of the Mercator map. They are brought to the same edge, so the pole counts as enclosed.
    const places = { Suva: at(-18, 178), Apia: at(-14, -172), Accra: at(6, 0), Pole: at(-90, 0) };
    const { polygons, draw, selected } = setUpPolygons(setUp({ towns: places }), displayCrs);
    await polygons.startSelection();
    await draw(...corners);
    // Puts the moniker before each name: "Suva Apia" becomes "{towns}Suva {towns}Apia".
    expect(await selected()).toBe(expected.replace(/\b(?=\w)/g, '{towns}'));
  },
);

it.each([
  ['EPSG:4326', 'EPSG:2180'],
  ['EPSG:2180', 'EPSG:2180'],
  ['EPSG:2180', 'EPSG:3857'],
])('selects beside points at "no data" of %s, on a map in %s', async (sourceCrs, displayCrs) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { featuresProvider, addLayer } = await openMap(displayCrs);
  const lost = (position: Position, id: string) =>
    new Feature(new Point(mapCrs(sourceCrs), position), {}, id);
  // One impossible coordinate is enough to have no place on the map, whichever axis it is on. Such
  // a point must neither be selected nor keep the town from being found.
  await (await addLayer('towns')).answer([
    lost([-3.4e38, -3.4e38], 'lost'),
    lost([52, 3.4e38], 'half lost'),
    lost([3.4e38, 52], 'other half lost'),
    new Feature(at(52, 19), {}, 'town'),
  ]);
  // The selection is a fresh one, but the features come from the opened map.
  const { polygons, draw, selected } = setUpPolygons({ ...setUp({}), featuresProvider }, displayCrs);
  await polygons.startSelection();
  await draw(at(51, 18), at(51, 20), at(53, 19));
  // The layer's moniker is itself "{urn:test}towns", hence the double braces.
  expect(await selected()).toBe('{{urn:test}towns}town');
});

it('removes the drawing of a selection that has failed, and tells the failure once', async () => {
  // Starting the selection attaches a handler that logs the failure, which would otherwise clutter
  // the output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { polygons, builder, executions } = setUpPolygons(setUp({}));
  await polygons.startSelection();
  executions[0]!.reject(new Error('no layer'));
  // The failure is told by the end of the selection, but only after the builder has been disposed
  // of.
  await expect(polygons.endSelection()).rejects.toThrow('no layer');
  expect(builder.dispose).toHaveBeenCalledOnce();
  // Resolves, since the failed loop was forgotten by the first call.
  await polygons.endSelection();
});
