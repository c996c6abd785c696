/*
 * Runs vector layers on a map in a real page and checks what a user would see or touch: pixel
 * colours, shapes, labels, pop-ups and the gestures that come back. A test opens a map, adds a
 * layer with a style and answers its read with features; layers over an in-memory source get
 * theirs through the change handle instead. Places have the latitude first and mostly lie around
 * [52, 19], where pointOf puts a point that is given no place. Much of the drawing ends after the
 * call that caused it, so such results are polled for.
 */
import L from 'leaflet';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { FeatureChunk, FeatureReference } from '../../../data';
import { EmptyGeometry, Feature } from '../../../geo';
import type { FeatureEvent } from '../../gestures';
import type { Map2DFeatureLayer } from './feature-layer';
import { featureOf, openMap, pointOf } from './layers.fixture';

// Several tests silence console.warn or replace a service's method; a spy left in place would
// reach into the tests after it.
afterEach(() => vi.restoreAllMocks());

/**
 * A closed square around [52, 19] whose sides lie `reach` degrees from the middle: ring(2) goes
 * from 50 to 54 north and from 17 to 21 east. The first corner is repeated at the end, as a
 * polygon's ring needs.
 */
const ring = (reach: number) =>
  [
    [-1, -1],
    [-1, 1],
    [1, 1],
    [1, -1],
    [-1, -1],
  ].map(([y, x]) => [52 + y! * reach, 19 + x! * reach]);
const square = (id: string) => featureOf(id, 'Polygon', [ring(2)]);
const filled = (color: string) => ({ fill: { color } });
const icon = { image: 'resources/location.png', size: [20, 20] };
/**
 * Lets properties of a feature fill in parts of its style. The keys of `references` are property
 * names and the values are paths into the style, so { paint: 'fill/color' } takes the fill colour
 * from `paint`.
 */
const driven = (style: object, references: Record<string, string>) => ({
  primary: {
    type: 'includePropertyValueStyle',
    style,
    entries: Object.entries(references).map(([propertyName, styleValueReference]) => ({
      propertyName,
      styleValueReference,
    })),
  },
});

it('draws holes, and keeps layers in their order whichever loads last', async () => {
  const map = await openMap();
  const upper = await map.addLayer('upper', filled('#ff0000'), 2);
  // The hole reaches from 51 to 53 north, so [52, 19] looks through it at the lower layer, while
  // 53.5 lies on the frame itself. The lower layer is answered last, and must still go beneath.
  await upper.answer([featureOf('frame', 'MultiPolygon', [[ring(2), ring(1)]])]);
  const lower = await map.addLayer('lower', filled('#ffff00'), 1);
  await lower.answer([square('ground')]);
  await map.expectColor([52, 19], '#ffff00');
  await map.expectColor([53.5, 19], '#ff0000');
  // Priority 3 lifts the yellow square over the red frame, which has 2, without a new read.
  map.widget.setLayerPriority(lower.shown.layer, 3);
  await map.expectColor([53.5, 19], '#ffff00');
});

it('leaves out what cannot be drawn, with one warning, and draws the rest', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const map = await openMap();
  const towns = await map.addLayer(
    'towns',
    driven({}, { paint: 'fill/color', size: 'radius', image: 'icon/image' }),
  );
  await towns.answer([
    pointOf('first', { paint: 'tan' }),
    new Feature(EmptyGeometry, {}, 'nowhere'),
    pointOf('', {}),
    pointOf('unknown colour', { paint: 'mauvish' }),
    pointOf('text for a number', { size: '4' }),
    pointOf('unknown scheme', { image: 'ftp://a/b.png' }),
    pointOf('last'),
  ]);
  // A colour that is unknown does not cost a feature its place when it comes from a property. An
  // empty geometry, text where a number belongs and an image address of an unknown scheme do.
  expect(await towns.getIds()).toEqual(['first', 'unknown colour', 'last']);
  expect(towns.told).not.toContain('failure');
  // Several features were left out, yet they share a single warning.
  expect(warn).toHaveBeenCalledOnce();
});

it('tells the first reason when a read brings features and none can be drawn', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const map = await openMap();
  const towns = await map.addLayer('towns', filled('mauvish'));
  const failure = vi.fn();
  towns.shown.layer.on('failure', failure);
  await towns.answer([pointOf('a'), pointOf('')]);
  // The error carries the reason itself, not just the news that nothing was drawn.
  expect(failure.mock.lastCall![0].error.message).toContain('must be a colour, not "mauvish"');
  map.pan(10);
  await towns.answer([]);
  // A failed read still ends in "load", after its "failure". The second read brings nothing that
  // could fail, so it counts as a recovery.
  expect(towns.told).toEqual(['failure', 'load', 'recovery', 'load']);
});

it.each(['EPSG:3857', 'EPSG:4326', 'EPSG:2180'])(
  'draws all others beside shapes at "no data", in %s',
  async (crs) => {
    const noData = [-3.4e38, -3.4e38];
    const map = await openMap(crs);
    // The ground is drawn and checked first, so that the same check at the end shows whether the
    // far-off shapes have spoiled what was already there.
    await (await map.addLayer('ground', filled('#ffff00'))).answer([square('ground')]);
    await map.expectColor([52, 19], '#ffff00');
    const towns = await map.addLayer('towns', filled('#ff0000'), 2);
    // The road has one end on the map and one at "no data", so it can't be dropped just for lying
    // wholly elsewhere. The town comes last in the same read and must still show.
    await towns.answer([
      pointOf('lost', {}, noData),
      pointOf('lost in the east', {}, [52, 3.4e38]),
      featureOf('road', 'LineString', [[50.5, 17], noData]),
      pointOf('town', {}, [53, 20]),
    ]);
    await map.expectColor([53, 20], '#ff0000');
    await map.expectColor([52, 19], '#ffff00');
  },
);

it('asks once for an icon that cannot be had, and again when the network is back', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const map = await openMap();
  const getImage = vi
    .spyOn(map.services.imageProvider, 'getImage')
    .mockRejectedValue(new Error('No network'));
  const towns = await map.addLayer('towns', { icon });
  const features = [pointOf('a'), pointOf('b'), pointOf('c')];
  await towns.answer(features);
  // Three features share the icon, but the failed request is made once and none of them is drawn.
  expect([await towns.getIds(), getImage.mock.calls.length]).toEqual([[], 1]);

  // Now there is an address, but no picture at it.
  getImage.mockResolvedValue('data:,');
  // Counts failures by image element. If a retry made new elements, there would be six entries of
  // 1 after the second round instead of three of 2.
  const failed = new Map<EventTarget | null, number>();
  const count = ({ target }: Event) => failed.set(target, (failed.get(target) ?? 0) + 1);
  // Error events of images don't bubble, so the container hears them only in the capture phase.
  map.container.addEventListener('error', count, { capture: true });
  for (const attempts of [1, 2]) {
    map.comeOnline();
    await towns.answer(features);
    await expect.poll(() => [...failed.values()]).toEqual([attempts, attempts, attempts]);
  }
});

describe('selection and editing', () => {
  it('leaves one shape in the right style after quick changes', async () => {
    const map = await openMap();
    // A selected point turns from a path into an image, so its shape has to be replaced. The road
    // stays a path and just becomes dashed.
    const towns = await map.addLayer('towns', { primary: {}, selection: { icon } });
    await towns.answer([pointOf('a'), featureOf('road', 'LineString', ring(1))]);
    const { selectedFeaturesHandle } = map.data;
    const references = ['a', 'road'].map((id) => new FeatureReference(id, towns.moniker));
    // One word for each shape on the map, sorted so that the drawing order doesn't matter. A shape
    // left over from an earlier style would show as an extra entry.
    const looks = () =>
      map
        .getShapes()
        .map((shape) => (shape instanceof L.Path ? (shape.options.dashArray ?? 'solid') : 'icon'))
        .sort();
    // The layer manager starts a restyling without waiting for it, so those of quick rounds can
    // overlap. The last state asked for has to win, whichever finishes last.
    for (let round = 0; round < 5; round++) {
      await selectedFeaturesHandle.add(references);
      await selectedFeaturesHandle.clear();
    }
    await selectedFeaturesHandle.add(references);
    await expect.poll(looks).toEqual(['2, 2', 'icon']);
    await selectedFeaturesHandle.clear();
    await expect.poll(looks).toEqual(['solid', 'solid']);
  });

  it('hides the edited feature, by source and id, until another is edited', async () => {
    const map = await openMap();
    const towns = await map.addLayer('towns');
    await towns.answer([pointOf('a'), pointOf('b', {}, [53, 19])]);
    const trees = await map.addLayer('trees');
    await trees.answer([pointOf('a', {}, [51, 19])]);
    const { editingFeatureHandle, selectedFeaturesHandle } = map.data;
    // This feature is selected and then edited as well. Editing goes first, so it is hidden, and
    // it turns up in the selection's green once another feature is edited.
    await selectedFeaturesHandle.add([new FeatureReference('a', towns.moniker)]);
    await editingFeatureHandle.loadModel(new FeatureReference('a', towns.moniker));
    await map.expectColor([52, 19], undefined);
    // The tree has the same id as the edited town but another source, so it stays in the primary
    // blue.
    await map.expectColor([51, 19], '#0000ff');
    await editingFeatureHandle.loadModel(new FeatureReference('b', towns.moniker));
    await map.expectColor([52, 19], '#00ff00');
    await map.expectColor([53, 19], undefined);
    await editingFeatureHandle.unsetModel();
    await map.expectColor([53, 19], '#0000ff');
  });
});

describe('gestures', () => {
  async function openTappableMap(displayCrs?: string) {
    const map = await openMap(displayCrs);
    const heard: [string, FeatureEvent][] = [];
    const hear = (gesture: string) => (event: FeatureEvent) => void heard.push([gesture, event]);
    const gestures = ['click', 'tap', 'hold', 'dragstart', 'drag', 'dragend'];
    // The entry "*" gives the listeners to the group of whichever source is hit, so a test need
    // not know monikers beforehand. Taps on the bare map are heard apart, as "bare".
    map.gestures.eventDispatcherManager.setDefaultDispatcherMap({
      '*': Object.fromEntries(gestures.map((name) => [name, hear(name)])),
    });
    map.gestures.extendedMapEventDispatcher.addEventListener('tap', hear('bare'));
    // Sends a mouse event to the topmost element at a place, shifted by pixels to the right and
    // down. The page's own layout thus decides what is hit, as it does for a real pointer.
    const fire = (type: string, position: number[], [right, down] = [0, 0]) => {
      const { x, y } = map.pixelOf(position);
      const event = new MouseEvent(type, { bubbles: true, clientX: x + right!, clientY: y + down! });
      document.elementFromPoint(event.clientX, event.clientY)!.dispatchEvent(event);
    };
    const tap = async (position: number[], offset?: [number, number]) => {
      heard.length = 0;
      fire('click', position, offset);
      // The click is heard at once and the tap only later, so a click alone doesn't end the wait.
      // The last entry heard is what the tap was taken for.
      await vi.waitUntil(() => heard.some(([gesture]) => gesture !== 'click'));
      return heard.at(-1)![1];
    };
    return { ...map, heard, fire, tap };
  }

  it('takes a tap for what it hits, else for a point or line nearby, else for the polygon', async () => {
    const map = await openTappableMap();
    const below = await map.addLayer('below', {}, 1);
    await below.answer([
      featureOf('wells', 'MultiPoint', [
        [51, 19],
        [52, 19],
      ]),
      featureOf('road', 'LineString', [
        [53, 18],
        [53, 20],
      ]),
    ]);
    const icons = await map.addLayer('icons', { icon }, 2);
    await icons.answer([pointOf('pin', {}, [52, 18])]);
    const above = await map.addLayer('above', {}, 3);
    // The hole's middle is moved to [51, 20.3], so it reaches from 50.6 to 51.4 north and from
    // 19.9 to 20.7 east, well inside the field.
    const pond = ring(0.4).map(([y, x]) => [y! - 1, x! + 1.3]);
    await above.answer([featureOf('field', 'Polygon', [ring(2), pond])]);
    const idAt = async (position: number[], offset?: [number, number]) =>
      (await map.tap(position, offset)).feature.getId();
    // The field lies above the road and is what the pointer really hits. At 12 pixels the road
    // still counts as nearby and wins; at 18 it is too far, and the polygon gets the tap.
    expect(await idAt([53, 19], [0, 12])).toBe('road');
    expect(await idAt([53, 19], [0, 18])).toBe('field');
    expect(await idAt([52, 18], [9, 9])).toBe('pin');
    expect(await idAt([52, 19], [12, 0])).toBe('wells');
    expect(map.heard.map(([gesture]) => gesture)).toEqual(['click', 'tap']);
    // The tap fell 12 pixels to the right of [52, 19], but the event tells the exact place of the
    // one point of the multipoint that was meant.
    const [, { position, metadata }] = map.heard[1]!;
    expect([position.getCoords(), position.getCRS().getAxes(), metadata!.getFeatureClassId()]).toEqual([
      [52, 19],
      'neu',
      below.moniker,
    ]);
    expect((await map.tap([52, 22])).metadata).toBeUndefined();
    expect((await map.tap([51, 20.3])).metadata, 'in the hole').toBeUndefined();
  });

  it('tells which of two layers over one source was hit', async () => {
    const map = await openTappableMap();
    const layers: Map2DFeatureLayer[] = [];
    for (const zIndex of [1, 2]) {
      const towns = await map.addLayer('towns', {}, zIndex);
      await towns.answer([pointOf('a')]);
      layers.push(towns.shown.layer as Map2DFeatureLayer);
    }
    const { feature } = await map.tap([52, 19]);
    // Both layers drew a feature with the same id and moniker, so the event's metadata can't tell
    // them apart. Only the upper layer may claim the feature that the event carries.
    expect(layers.map((layer) => layer.holds(feature))).toEqual([false, true]);
  });

  it('lets a finger keep its hold on a marker whose look changes', async () => {
    const map = await openTappableMap();
    // Edits of an in-memory source show at once, without being stored first. That is what lets a
    // test change a feature in the middle of a drag.
    const { changeHandle } = await map.addLayer(
      { id: 'm', type: 'inMemoryStore', name: 'vertices' },
      driven({ icon }, { angle: 'icon/rotationAngle' }),
    );
    const id = changeHandle.createFeature(pointOf('x', { draggable: true })).getId()!;
    // The drag hangs on this very element. The rotation is later looked for on it, so a marker
    // that was redrawn with a new image would fail the test.
    const image = await vi.waitUntil(() => map.container.querySelector('img'));
    map.fire('mousedown', [52, 19]);
    // Ten pixels are more than the few that the widget ignores, so this move starts the drag
    // before the look changes.
    map.fire('mousemove', [52, 19], [10, 0]);
    changeHandle.updateFeature(id, new FeatureChunk(null, { angle: '45' }));
    await expect.poll(() => image.style.transform).toBe('rotate(45deg)');
    map.fire('mousemove', [52, 20]);
    map.fire('mouseup', [52, 20]);
    await expect
      .poll(() => map.heard.map(([gesture]) => gesture))
      .toEqual(['dragstart', 'drag', 'drag', 'dragend']);
    // Events have whole pixels, so the longitude is only held to within 0.05 degrees.
    expect(map.heard.at(-1)![1].position.getCoords()[1]).toBeCloseTo(20, 1);
  });

  it.each([
    ['pin', 32],
    ['neighbour', 21],
  ])('lets a finger on the head of a tall pin drag the %s, %i px from another', async (...row) => {
    const [dragged, distance] = row;
    const map = await openTappableMap();
    // The anchor is the middle of the lower edge, so the head, 40 pixels up, is on the image but
    // far from the pin's own place.
    const tall = { icon: { ...icon, size: [20, 50], anchor: [10, 50] } };
    const { changeHandle } = await map.addLayer({ id: 'm', type: 'inMemoryStore', name: 'pins' }, tall);
    const { x, y } = map.pixelOf([52, 19]);
    // The neighbour's place is level with the finger. At 32 pixels the pin under the finger is
    // dragged. At 21 the neighbour is, though its image starts 11 pixels to the right of the
    // finger: its place is near enough, while the pin's own is 40 away.
    const beside = map.widget.getMap().containerPointToLatLng([x + distance, y - 40]);
    changeHandle.createFeature(pointOf('', { draggable: true, name: 'pin' }));
    changeHandle.createFeature(pointOf('', { draggable: true, name: 'neighbour' }, [beside.lat, beside.lng]));
    await vi.waitUntil(() => map.container.querySelectorAll('img').length === 2);
    map.fire('mousedown', [52, 19], [0, -40]);
    map.fire('mousemove', [52, 19], [0, -60]);
    map.fire('mouseup', [52, 19], [0, -60]);
    await vi.waitUntil(() => map.heard.at(-1)?.[0] === 'dragend');
    expect(map.heard.at(-1)![1].feature.getProperties().name).toBe(dragged);
  });

  // At zoom 2, in the first two systems, 1024 pixels make 360 degrees. From 170 east, 100 pixels
  // would lead to 205.2, so the point is held at 180. From 185.625 it was beyond the edge already,
  // so 16 pixels take it freely on to 191.25, while its latitude is still held at 85.05.
  it.each<[crs: string, place: number[], offset: [number, number], held: [number, number]]>([
    ['EPSG:3857', [0, 170], [100, 10], [-3.5, 180]],
    ['EPSG:3857', [80, 0], [0, -180], [85.05, 0]],
    ['EPSG:3857', [80, 185.625], [16, -180], [85.05, 191.25]],
    ['EPSG:4326', [-80, -170], [-100, 100], [-90, -180]],
    ['EPSG:4326', [-80, -191.25], [-16, 100], [-90, -196.875]],
    ['EPSG:2180', [52, 379], [16, 0], [51.82, 383.672879]],
  ])('in %s, holds a point from %j at the edge of the world, unless it lay beyond', async (...row) => {
    const [crs, place, offset, [latitude, longitude]] = row;
    const map = await openTappableMap(crs);
    const { changeHandle } = await map.addLayer({ id: 'm', type: 'inMemoryStore', name: 'v' }, { icon });
    map.widget.getMap().setView(place as [number, number], 2, { animate: false });
    changeHandle.createFeature(pointOf('x', { draggable: true }, place));
    const handle = await vi.waitUntil(() => map.container.querySelector('.leaflet-marker-draggable'));
    map.fire('mousedown', place);
    for (const type of ['mousemove', 'mouseup']) map.fire(type, place, offset);
    await vi.waitUntil(() => map.heard.at(-1)?.[0] === 'dragend');
    const { position } = map.heard.at(-1)![1];
    // The latitude may be off by 0.05 degrees, the longitude only by 0.000005, as it is the one
    // held at an exact edge or carried past it.
    expect(position.getCoords()).toEqual([expect.closeTo(latitude, 1), expect.closeTo(longitude, 5)]);
    // The handle itself must stand at the held place, not just the position that the event tells.
    const { x, y } = handle.getBoundingClientRect();
    expect(map.pixelOf([latitude, longitude]).distanceTo([x, y])).toBeLessThan(1);
  });
});

describe('labels and pop-ups', () => {
  const labelsOf = (container: HTMLElement) => [
    ...container.querySelectorAll<HTMLElement>('.leaflet-tooltip'),
  ];

  it('shows values as text, in a look that no attribute can break out of', async () => {
    const map = await openMap();
    const textStyle = { propertyName: 'names.own', style: { color: '#fff', backgroundColor: '#0097ba' } };
    const towns = await map.addLayer('towns', driven({ textStyle }, { font: 'textStyle/style/font' }));
    // Were the font put into a style rule as it stands, its brace would end the rule and the rest
    // would hide the page's body. The check of the body's display below looks for just that.
    await towns.answer([
      pointOf('a', { names: { own: '<b>A</b>' }, font: 'x} body {display: none', tooltipDirection: 'top' }),
      pointOf('nameless', {}, [53, 19]),
    ]);
    const [label, ...others] = labelsOf(map.container);
    expect([label!.textContent, others]).toEqual(['<b>A</b>', []]);
    expect(getComputedStyle(label!)).toMatchObject({ color: 'rgb(255, 255, 255)', opacity: '0.9' });
    // The label's little arrow is drawn with a border, which has to take the label's background:
    // #0097ba is rgb(0, 151, 186).
    expect(getComputedStyle(label!, '::before').borderTopColor).toBe('rgb(0, 151, 186)');
    expect(getComputedStyle(document.body).display).toBe('block');
    await map.mapadapter.removeLayer(towns.shown);
    expect(labelsOf(map.container)).toEqual([]);
  });

  it('shows the fixed text for a feature that lacks the property', async () => {
    const map = await openMap();
    const style = driven({ textStyle: { propertyName: 'name' } }, { kind: 'textStyle/value' });
    const towns = await map.addLayer('towns', style);
    // The first has both properties, and its name goes before the fixed text. The second has no
    // name, so the text that its `kind` put into the style shows.
    await towns.answer([
      pointOf('a', { name: 'Kutno', kind: 'town' }),
      pointOf('b', { kind: 'farm' }, [53, 19]),
    ]);
    expect(labelsOf(map.container).map(({ textContent }) => textContent)).toEqual(['Kutno', 'farm']);
  });

  it('shows no label over another, and keeps those that stand through a pan', async () => {
    const map = await openMap();
    const towns = await map.addLayer('towns', { textStyle: { propertyName: 'name' } });
    // A grid of 30 rows, 0.2 degrees apart, with 900 names: far more than there is room for, so
    // most labels have to give way.
    const features = Array.from({ length: 900 }, (_, n) =>
      pointOf(`${n}`, { name: `Town ${n}` }, [49 + (n % 30) / 5, 16 + n / 150]),
    );
    await towns.answer(features);
    const before = labelsOf(map.container);
    map.pan(5);
    await towns.answer(features);
    const boxes = labelsOf(map.container).map((label) => label.getBoundingClientRect());
    const overlapping = boxes.filter((a) =>
      boxes.some(
        (b) => a !== b && a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom,
      ),
    );
    // With no labels at all the check for overlaps would pass too, hence a least number.
    expect(boxes.length).toBeGreaterThan(10);
    expect(overlapping).toEqual([]);
    // The labels are compared as elements, so one that was removed and made anew at the same place
    // counts as lost. A fifth may go, since the pan pushes some off the view.
    expect(before.filter((label) => label.isConnected).length).toBeGreaterThan(before.length * 0.8);
  });

  it('opens a cleaned pop-up at a feature that asks for one', async () => {
    const creator = () => async () => '<b>Here</b><img src="x:" onerror="alert(1)">';
    const map = await openMap(undefined, {
      extendedPopupContentResolverFactoryPatterns: [
        { pattern: [{ instantPopup: { type: 'note' } }], creator },
      ],
    });
    const towns = await map.addLayer('towns');
    await towns.answer([
      pointOf('a', { instantPopup: { type: 'note', cssClassName: 'note' } }),
      pointOf('b', { instantPopup: { type: 'other' } }),
    ]);
    const popups = [...map.container.querySelectorAll('.leaflet-popup.note .leaflet-popup-content > div')];
    // Only the feature of type "note" matches the pattern, so there is one pop-up. Its markup
    // stays, but the image has lost its handler: the expression allows no letter "o" inside the
    // tag, and so no "onerror".
    expect(popups.map(({ innerHTML }) => innerHTML)).toEqual([
      expect.stringMatching(/^<b>Here<\/b><img[^o]*>$/),
    ]);
    expect(await towns.getIds()).toEqual(['a', 'b']);
  });
});

it('finds drawn features by reference and by class', async () => {
  const map = await openMap();
  const { featuresProvider: provider } = map;
  // With no layer on the map an unknown class just finds nothing. The same call is made again at
  // the end, when there are layers, and then it is refused.
  expect(await provider.filterFeaturesByPredicate('any')).toEqual([]);
  const roads = await map.addLayer('roads', {}, 2);
  await roads.answer([featureOf('a', 'LineString', ring(1))]);
  const towns = await map.addLayer('towns', {}, 1);
  await towns.answer([pointOf('a'), pointOf('b')]);
  const [roadA, townB, townC] = [
    new FeatureReference('a', roads.moniker),
    new FeatureReference('b', towns.moniker),
    new FeatureReference('c', towns.moniker),
  ];

  // Roads were added first, but the order is by ascending priority: towns have 1 and roads 2.
  expect(provider.getEnabledFeatureClassIds()).toEqual([towns.moniker, roads.moniker]);
  // Town c was never drawn. Among several references it is passed over in silence, but asked for
  // alone it is an error.
  const found = await provider.filterFeaturesByReferences([roadA, townC, townB]);
  expect(found.map((each) => each.getGeometry().getType())).toEqual(['LineString', 'Point']);
  const named = await provider.filterFeaturesAndMetadataByPredicate((each) => each.getId() === 'a');
  expect(named.map(({ metadata }) => metadata.featureClassId)).toEqual([towns.moniker, roads.moniker]);
  await expect(provider.getFeatureByReference(townC)).rejects.toThrow(
    `feature ${townC.getId()} does not exist on the map`,
  );
  await expect(provider.filterFeaturesByPredicate('any')).rejects.toThrow(
    'must be an existing feature class identifier',
  );
});
