/*
 * Checks the building of filters, the moving of their places into another CRS, and the reduction
 * of nested queries to one filter over one source. All tests share one context, whose document
 * holds the CRS definitions and one operand that can be found by its id. Filters are built as
 * plain assets, passed through the converter, and compared as assets again. The transformation
 * tests dwell on axis order, the date line and boxes whose edges bend.
 */
import { describe, expect, test } from 'vitest';
import type { Line } from '../../geo/coordinates';
import { crsAssets, mapCrs, projectedCrsAssets } from '../../geo/crs.fixture';
import type { FilterAsset, GeometryRecord } from '../../model/filters/filter-tree';
import { createContext, crs } from '../services.fixture';
import { boxOf } from './filter-geometries';

const { filterConverter, prepareQuery, modelManager, coordinatesTransformer } = createContext({
  document: {
    crses: [...crsAssets, ...projectedCrsAssets],
    operands: [{ id: 'name', operator: 'valueReference', value: 'name' }],
  },
});
/**
 * The methods can be taken off the converter because they are arrow functions, which keep their
 * this.
 */
const { createBBOXFilter, createFilterModel, createPropertyIsEqualToFilter, transformFilterGeometries } =
  filterConverter;
const named = (literal: string) => createPropertyIsEqualToFilter({ valueReference: 'name', literal });
const boxIn = (filter: FilterAsset) => boxOf((filter.operands[0] as { value: unknown }).value);

describe('filter models', () => {
  test('join into a tree that keeps their order', async () => {
    const operands = await Promise.all(
      ['a', 'b'].map((literal) => createFilterModel('propertyIsLike', { valueReference: 'name', literal })),
    );
    const like = (value: string) => ({
      operator: 'propertyIsLike',
      type: 'expressionOperand',
      operands: [
        { operator: 'valueReference', value: 'name', type: 'terminalOperand' },
        { operator: 'literal', value, type: 'terminalOperand' },
      ],
    });
    expect(await (await createFilterModel('or', { operands })).toAsset()).toEqual({
      operator: 'or',
      type: 'expressionOperand',
      operands: [like('a'), like('b')],
    });
  });

  test('find operands of the document by their id', async () => {
    // The operand is given as a bare string, which stands for the id of the operand in the
    // context's document.
    const model = await modelManager.getModel('filter', { ...named('a'), operands: ['name'] });
    expect(await model.toAsset()).toMatchObject({ operands: [{ id: 'name', value: 'name' }] });
  });

  test.each([
    ['', { operands: [] }, 'filterType must be a non-empty string'],
    ['propertyIsEqualTo', {}, 'parameters must be a non-empty object'],
    ['intersects', { type: 'Point' }, 'provided filterType is not supported'],
    ['propertyIsLike', { valueReference: 'name' }, 'asset must have the value property'],
    ['bbox', { coordinates: '1,2,3,4' }, 'bboxCoordinates provided. It must be an array'],
  ])('"%s" of %j is refused', async (filterType, parameters, reason) => {
    // The checks run in the order of the arguments, so an empty type is reported before its
    // parameters are looked at. A comparison without a literal passes them all and fails only when
    // the model is made or written, hence the chained toAsset.
    const model = createFilterModel(filterType as never, parameters as never);
    await expect(model.then((made) => made.toAsset())).rejects.toThrow(`InvalidArgument: ${reason}`);
  });
});

describe('the places of a filter', () => {
  test('move at any depth, and the given tree stays as it was', async () => {
    const point: GeometryRecord = { type: 'Point', coordinates: [0, 90], crsCode: 'EPSG:4326' };
    const moved: GeometryRecord = { ...point, coordinates: [1, 2], crsCode: 'EPSG:3857' };
    // Both operands carry an id, to tell a place that was left alone from one that was written
    // anew: the first is already in EPSG:3857 and keeps its id, the second is replaced by an
    // operand without one.
    const operands = [moved, point].map((value) => ({ operator: 'literal', id: 'x', value }) as const);
    const filter: FilterAsset = {
      operator: 'and',
      operands: [named('a'), { operator: 'or', operands: [{ operator: 'intersects', operands }] }],
    };
    const before = structuredClone(filter);
    // EPSG:4326 puts latitude first, so [0, 90] is the equator at 90 degrees east: half of
    // 20037508.34 metres, and 0 northwards.
    const value = { ...moved, coordinates: [expect.closeTo(10018754.17, 1), expect.closeTo(0)] };
    expect((await transformFilterGeometries(filter, mapCrs('EPSG:3857'))).operands).toEqual([
      named('a'),
      {
        operator: 'or',
        operands: [{ operator: 'intersects', operands: [operands[0], { operator: 'literal', value }] }],
      },
    ]);
    // The transformation works on a clone, so a caller may go on using the filter it passed in.
    expect(filter).toEqual(before);
  });

  test('stand in the own axis order of their code, whichever order the asked CRS has', async () => {
    const filter = createBBOXFilter([10, 50, 11, 51], 'CRS:84');
    // Only the code of the asked CRS is read, so its enu order has no effect. CRS:84 has longitude
    // first, and the result follows EPSG:4326 with latitude first.
    const converted = await transformFilterGeometries(filter, mapCrs('EPSG:4326', 'enu'));
    expect(converted).toEqual(createBBOXFilter([50, 10, 51, 11], 'EPSG:4326'));
  });

  test('need no coordinate system when they are in the asked one', async () => {
    const filter = createBBOXFilter([1, 2, 3, 4], 'EPSG:1');
    // This context has no definition of EPSG:1. The equal codes are noticed before any CRS is
    // looked up, so that does not matter here.
    expect(await transformFilterGeometries(filter, crs('EPSG:1'))).toEqual(filter);
  });

  // Metres on the Mercator plane for one degree of longitude, about 111319.49.
  const mercator = 20_037_508.34 / 180;
  // In the first row the middle is 179.75. Should 180.5 land at -179.5, it lies 359.25 / 360 of a
  // lap away, more than half, so one lap is added and 180.5 returns. In the last row the middle is
  // 0 and 170 is less than half a lap away, so the wide shape stays wide.
  test.each([
    ['EPSG:3857', 'EPSG:4326', [179, 180.5, 179.5]],
    ['EPSG:4326', 'EPSG:3857', [179, 180.5, 179.5]],
    ['EPSG:4326', 'EPSG:3857', [-179, -180.5, -179.5]],
    ['EPSG:4326', 'EPSG:3857', [170, -170, 175, 172]],
  ])('keep a shape in one piece from %s to %s, with the longitudes %j', async (from, to, longitudes) => {
    const ring = [...longitudes, longitudes[0]!];
    // The shapes lie on the equator. EPSG:4326 takes the longitude second, Mercator takes it first
    // and in metres; the comparison below undoes this for the target.
    const positions = ring.map((east) => (from === 'EPSG:4326' ? [0, east] : [east * mercator, 0]));
    const value = { type: 'Polygon', coordinates: [positions], crsCode: from };
    const filter = { operator: 'intersects', operands: [{ operator: 'literal', value }] };
    const { operands } = await transformFilterGeometries(filter as never, mapCrs(to));
    const [moved] = (operands[0] as { value: GeometryRecord }).value.coordinates as readonly Line[];
    expect(moved!.map(([first, second]) => (to === 'EPSG:4326' ? second : first! / mercator))).toEqual(
      ring.map((east) => expect.closeTo(east)),
    );
  });

  test('enclose the whole edge of a box', async () => {
    const [degrees, europe] = [mapCrs('EPSG:4326'), mapCrs('EPSG:3035')];
    const poland = createBBOXFilter([49, 14, 55, 24], 'EPSG:4326');
    const [minX, minY, maxX, maxY] = boxIn(await transformFilterGeometries(poland, europe)).box;
    const [west, north] = coordinatesTransformer.transformSync(degrees, europe, [55, 14] as const);
    const [east, south] = coordinatesTransformer.transformSync(degrees, europe, [49, 24] as const);
    // The two opposite corners give only a lower bound. Parallels are curved in EPSG:3035, so an
    // edge may bulge beyond its corners, and the box has to reach at least this far.
    expect([minX <= west, maxY >= north, maxX >= east, minY <= south]).toEqual([true, true, true, true]);
  });

  // The rows fail at different steps: on the filter itself, on a box without an operand or
  // corners, on a literal that is no geometry, and on a code that cannot be looked up.
  test.each([
    [{ operator: 'literal', value: 1 }, 'filter must have operands property'],
    [{ operator: 'bbox', operands: [] }, 'Expected bbox to have an operand'],
    [{ operator: 'bbox', operands: [{ operator: 'literal', value: {} }] }, 'an envelope with two corners'],
    [{ operator: 'intersects', operands: [{ operator: 'literal', value: 'x' }] }, 'to be a geometry'],
    [createBBOXFilter([1, 2, 3, 4], 'EPSG:1'), 'CRSNotFound'],
  ])('cannot move in %j', async (filter, reason) => {
    await expect(transformFilterGeometries(filter as FilterAsset, crs('EPSG:3857'))).rejects.toThrow(reason);
  });
});

describe('a prepared query', () => {
  const roads = { type: 'wfsFeatureType', service: { type: 'wfsService' } };
  // The filter of the outer query comes first, that of the query within it second.
  const both = { operator: 'and', operands: [named('outer'), named('inner')] };

  test.each([
    [roads, named('outer')],
    [{ type: 'blob', source: roads }, named('outer')],
    [{ type: 'query', source: roads, filter: named('inner') }, both],
  ])('over %j has one filter and the source itself', async (source, filter) => {
    // The given query is frozen, so an assignment to one of its own members would throw instead of
    // passing unnoticed.
    const query = Object.freeze({ type: 'query', source, filter: named('outer') });
    expect(await prepareQuery(query, crs('EPSG:4326'))).toEqual({ type: 'query', source: roads, filter });
  });

  test('needs a filter', async () => {
    await expect(prepareQuery({ type: 'query', source: roads }, crs('EPSG:4326'))).rejects.toThrow(
      'InvalidArgument: queryFsd.filter must be provided',
    );
  });
});
