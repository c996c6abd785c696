/*
 * These tests run the geometry manipulator without a map, on three in-memory change accumulators
 * that stand for the vertex, edge and fill layers. Handles are addressed by their position, and
 * the outcome is read from the features the layers hold, the geometry returned and the removal
 * flags loaded. The central table replays short scripts of drags, activations and removals, then
 * compares the layers with those of a manipulator built afresh from the expected geometry. That
 * ties the step-by-step updates to the result of starting anew.
 */
import { describe, expect, it, vi } from 'vitest';
import { FeatureSetChangeAccumulator } from '../../data';
import { type CoordsGeometry, geometryFactory, Point, type Position } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import { geometryManipulatorFactory, type RemovalFlag } from './geometry-manipulator';

const crs = mapCrs('EPSG:3857');

/** "0 0, 8 0" is a line of two positions. */
const line = (text: string) =>
  text.split(', ').map((each) => each.split(' ').map(Number) as never as Position);

/**
 * Rings are closed: the first position comes again at the end, so five positions make four
 * corners.
 */
const square = line('0 0, 8 0, 8 8, 0 8, 0 0');
/**
 * Three corners are the fewest a polygon keeps, so nothing can be removed from it until a midpoint
 * becomes a corner.
 */
const triangle = line('0 0, 8 0, 0 8, 0 0');
/**
 * Serves as the inner ring of polygons and also as the second line of a MultiLineString. In both
 * roles it gets no handles and must come through edits unchanged.
 */
const hole = line('1 1, 2 1, 1 2, 1 1');
const path = line('0 0, 4 0, 4 4');

function manipulate(geometryType: string, coordinates: unknown) {
  const layer = () => new FeatureSetChangeAccumulator();
  const layers = { vertices: layer(), edges: layer(), fill: layer() };
  const flags: unknown[] = [];
  // The push happens before the promise is returned, so the tests can read the flags right after a
  // step without awaiting.
  const loadModel = async (flag: RemovalFlag) => flags.push(flag.isRemoveVertexEnabled);
  const manipulator = geometryManipulatorFactory.create(
    { geometryType },
    geometryFactory.create({ type: geometryType }, crs, coordinates as never),
    { ...layers, isRemoveVertexEnabledHandle: { loadModel } },
  );
  // Reads the present state of a layer, with updates and deletions applied, not a log of what was
  // written.
  const coordsIn = (name: keyof typeof layers) =>
    layers[name].getCreatedFeatures().map((feature) => (feature.getGeometry() as CoordsGeometry).getCoords());
  const getHandles = () =>
    layers.vertices.getCreatedFeatures().map((feature) => ({
      id: feature.getId()!,
      at: (feature.getGeometry() as Point).getCoords().join(' '),
      ...(feature.getProperties() as { type: string; isActive: boolean }),
    }));
  // Looks among the handles as they are now, so a later step must use the position an earlier one
  // left behind. A position without a handle throws here, and if two coincide the first is taken.
  const idAt = (at: string) => getHandles().find((handle) => handle.at === at)!.id;
  return {
    manipulator,
    layers,
    flags,
    idAt,
    getHandles,
    coordsIn,
    drag: (from: string, to: string) =>
      manipulator.updateVertexPosition(idAt(from), new Point(crs, line(to)[0]!)),
    /** All that the three layers show, whatever the order and the ids. */
    getPicture: () => ({
      handles: getHandles()
        .map(({ type, at }) => `${type} ${at}`)
        .sort(),
      edges: coordsIn('edges').map(String).sort(),
      fill: coordsIn('fill'),
    }),
  };
}

describe('GeometryManipulator', () => {
  it('shows a polygon as corners, midpoints, an edge for each side and a fill with its hole', () => {
    const { getPicture, getHandles, flags } = manipulate('Polygon', [triangle, hole]);
    expect(getPicture()).toEqual({
      handles: ['ghost 0 4', 'ghost 4 0', 'ghost 4 4', 'solid 0 0', 'solid 0 8', 'solid 8 0'],
      edges: ['0,0,8,0', '0,8,0,0', '8,0,0,8'],
      fill: [[triangle, hole]],
    });
    // The array must match in length too, so this also proves that a single handle is active: the
    // first corner, without any activation.
    expect(getHandles().filter(({ isActive }) => isActive)).toMatchObject([{ at: '0 0', draggable: true }]);
    expect(flags).toEqual([false]);
  });

  it('shows each line as one edge, and gives handles to the first alone', () => {
    // The midpoint averages the height as well: 10 and 20 give 15. The second line adds an edge
    // but no handle.
    const { getPicture } = manipulate('MultiLineString', [line('0 0 10, 4 0 20'), line('7 7 0, 9 9 0')]);
    expect(getPicture()).toEqual({
      handles: ['ghost 2 0 15', 'solid 0 0 10', 'solid 4 0 20'],
      edges: ['0,0,10,4,0,20', '7,7,0,9,9,0'],
      fill: [],
    });
  });

  // A step is "from > to" for a drag, a position for activating the handle there, or "remove".
  it.each([
    [
      'Polygon',
      [square, hole],
      ['0 0 > -2 -2'],
      [line('-2 -2, 8 0, 8 8, 0 8, -2 -2'), hole],
      '-2 -2',
      [true],
    ],
    ['Polygon', [triangle], ['4 4 > 8 8'], [square], '8 8', [false, true]],
    ['Polygon', [triangle], ['0 4 > -2 4'], [line('0 0, 8 0, 0 8, -2 4, 0 0')], '-2 4', [false, true]],
    ['Polygon', [triangle], ['4 0'], [line('0 0, 4 0, 8 0, 0 8, 0 0')], '4 0', [false, true]],
    ['Polygon', [square, hole], ['8 0', 'remove'], [line('8 8, 0 8, 0 0, 8 8'), hole], '8 8', [true, false]],
    ['Polygon', [square], ['0 8', 'remove'], [line('0 0, 8 0, 8 8, 0 0')], '0 0', [true, false]],
    ['Polygon', [square], ['remove', 'remove'], [line('8 0, 8 8, 0 8, 8 0')], '8 0', [true, false]],
    [
      'Polygon',
      [square],
      ['8 0', 'remove', '4 4 > 6 0'],
      [line('8 8, 0 8, 0 0, 6 0, 8 8')],
      '6 0',
      [true, false, true],
    ],
    ['LineString', line('0 0, 4 0'), ['2 0 > 2 6'], line('0 0, 2 6, 4 0'), '2 6', [false, true]],
    ['LineString', path, ['0 0 > 0 2', '4 4 > 6 6', '6 6 > 8 8'], line('0 2, 4 0, 8 8'), '8 8', [true]],
    ['LineString', path, ['remove', 'remove'], line('4 0, 4 4'), '4 0', [true, false]],
    ['LineString', path, ['4 0', 'remove'], line('0 0, 4 4'), '4 4', [true, false]],
    ['LineString', path, ['4 4', 'remove'], line('0 0, 4 0'), '4 0', [true, false]],
    ['MultiLineString', [path], ['4 4 > 6 6'], [line('0 0, 4 0, 6 6')], '6 6', [true]],
    ['MultiLineString', [path, hole], ['remove'], [line('4 0, 4 4'), hole], '4 0', [true, false]],
    ['Point', [1, 2], ['1 2 > 3 4', 'remove'], [3, 4], '3 4', [false]],
  ])('edits a %s %j by %j', (type, coordinates, steps, expected, active, flags) => {
    const edited = manipulate(type, coordinates);
    const { manipulator } = edited;
    // Removing a vertex activates the one after it. For a ring that one also becomes the first
    // position: without 8 0 the square reads 8 8, 0 8, 0 0, 8 8. At the end of an open line the
    // one before it is taken. At three corners, two line positions or a single point, a removal
    // does nothing.
    for (const step of steps) {
      const [from, to] = step.split(' > ');
      if (step === 'remove') manipulator.removeActiveVertex();
      else if (to === undefined) manipulator.activateVertex(edited.idAt(from!));
      else edited.drag(from!, to);
    }
    const geometry = manipulator.getGeometry();
    expect([geometry.getType(), geometry.getCoords()]).toEqual([type, expected]);
    // The picture sorts handles and edges and leaves out ids, since those depend on the steps
    // taken. The fill isn't normalised, so the position at which a ring starts has to agree.
    expect(edited.getPicture()).toEqual(manipulate(type, expected).getPicture());
    // Exactly one handle is active after any of the scripts, and its id is the one the manipulator
    // reports.
    expect(edited.getHandles().filter(({ isActive }) => isActive)).toMatchObject([
      { at: active, id: manipulator.getActiveVertexFeatureId() },
    ]);
    // The first flag comes from creation, and further ones only when the answer changes: dragging
    // the same line three times still gives just [true].
    expect(edited.flags).toEqual(flags);
  });

  it('keeps the feature of a dragged midpoint, and writes only what a move changes', () => {
    const { idAt, drag, layers } = manipulate('Polygon', [square]);
    const held = idAt('4 0');
    drag('4 0', '4 -2');
    // The midpoint turns into a corner under the same id, so a drag in progress goes on with the
    // feature it started with.
    expect(idAt('4 -2')).toBe(held);
    // Set only after the midpoint has become a corner, so the features created by that step are
    // not counted.
    const updates = Object.values(layers).map((layer) => vi.spyOn(layer, 'updateFeature'));
    drag('4 -2', '4 -4');
    // In the order vertices, edges, fill: the corner and the midpoints on both sides of it, the
    // two sides that meet there, and the one fill. Other handles and edges are not rewritten.
    expect(updates.map(({ mock }) => mock.calls.length)).toEqual([3, 2, 1]);
  });

  it('refuses what is none of its handles', () => {
    const { manipulator, layers } = manipulate('LineString', path);
    // The id does exist, but in the edge layer, and only ids of handles are accepted.
    expect(() => manipulator.activateVertex(layers.edges.getCreatedFeatures()[0]!.getId()!)).toThrow(
      'InvalidArgument: vertexFeatureId is unknown to the manipulator',
    );
  });
});
