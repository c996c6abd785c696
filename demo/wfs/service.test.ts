/*
 * Starts the demo once and questions its feature service over HTTP, as a client would. The helper
 * ask sends a request, read takes the features out of a GeoJSON answer, and names reduces them to
 * sorted names that can be compared with a list. Filters are put together as XML by is, like,
 * meets and point. All tests share one server; the one transaction sent here is refused, so the
 * data stay the same whatever the order of the tests.
 */
import type { FeatureCollection, MultiPolygon } from 'geojson';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Demo, startDemo } from '../server';
import { findAll, readXml } from './xml';

let demo: Demo;
beforeAll(async () => {
  // Port 0 lets the operating system choose a free port, so requests must take their address from
  // the started demo.
  demo = await startDemo({ port: 0, pageFolder: '.' });
});
afterAll(() => demo.close());

/**
 * The given pairs are spread last, so a test can replace GetFeature by another request.
 */
const ask = (pairs: Record<string, string>, path = '') =>
  fetch(`${demo.address}/wfs${path}?${new URLSearchParams({ request: 'GetFeature', ...pairs })}`);

async function read(typeNames: string, pairs: Record<string, string>, path?: string) {
  const response = await ask({ typeNames, outputFormat: 'application/json', ...pairs }, path);
  return ((await response.json()) as FeatureCollection).features;
}
/**
 * Sorted by character code, so the expected lists have to be in that order too, whatever order the
 * service answers in.
 */
const names = async (...request: Parameters<typeof read>) =>
  (await read(...request)).map(({ properties }) => properties!.name).sort();

const is = (operator: string, name: string, literal: string, attributes = '') =>
  `<PropertyIs${operator}${attributes}><ValueReference>${name}</ValueReference><Literal>${literal}</Literal></PropertyIs${operator}>`;
const like = (pattern: string) => is('Like', 'name', pattern, ' wildCard="*" singleChar="?" escapeChar="!"');
const meets = (geometry: string) =>
  `<Intersects><ValueReference>shape</ValueReference>${geometry}</Intersects>`;
const point = (position: string) => meets(`<Point srsName="EPSG:4326"><pos>${position}</pos></Point>`);

// The pattern w?r*w finds Warsaw although its case differs, while the escaped star in War!* stands
// for a star itself and finds nothing. The point at 28.2 east lies in Lesotho, which South Africa
// surrounds, so a lost hole would add a second name. The point at 175 west tests the part of
// Russia beyond the date line. The line names no reference system and is read in the default one.
it.each([
  ['capitals', like('w?r*w'), ['Warsaw']],
  ['capitals', like('War!*'), []],
  [
    'capitals',
    `<Or>${is('EqualTo', 'name', 'Oslo')}${is('EqualTo', 'name', 'N&#39;Djamena')}</Or>`,
    ["N'Djamena", 'Oslo'],
  ],
  [
    'places',
    `<And>${is('EqualTo', 'country', 'Poland')}${is('GreaterThan', 'population', '760000')}<Not>${like('War*')}</Not></And>`,
    ['Łódź'],
  ],
  ['countries', point('-29.5 28.2'), ['Lesotho']],
  ['countries', point('66.5 -175'), ['Russia']],
  [
    'countries',
    meets('<LineString><posList>52 12 52 25</posList></LineString>'),
    ['Belarus', 'Germany', 'Poland'],
  ],
])('finds %s by %s', async (type, filter, expected) => {
  expect(await names(type, { filter: `<Filter>${filter}</Filter>` })).toEqual(expected);
});

// Much the same area in four notations. EPSG:4326 and EPSG:2180 put the north first and CRS:84 the
// east; below the path of the last case EPSG:2180 is read with the east first, so its pairs are
// swapped.
it.each([
  ['', '52,14,52.5,15,EPSG:4326'],
  ['', '14,52,15,52.5,CRS:84'],
  ['', '470000,160000,520000,230000,urn:ogc:def:crs:EPSG::2180'],
  ['/east-first', '160000,470000,230000,520000,EPSG:2180'],
])('at "%s" finds the border that crosses the box %s', async (path, bbox) => {
  expect(await names('borders', { bbox }, path)).toEqual(['Germany – Poland']);
});

it('keeps the holes of countries, and no ring jumps across the date line', async () => {
  const countries = await read('countries', {});
  const polygonsOf = (name: string) =>
    (countries.find(({ properties }) => properties!.name === name)!.geometry as MultiPolygon).coordinates;
  // Two rings are an outline and one hole, and no polygon of the country may have more.
  expect(Math.max(...polygonsOf('South Africa').map((rings) => rings.length))).toBe(2);
  for (const ring of ['Russia', 'Fiji'].flatMap(polygonsOf).flat()) {
    expect(ring.at(-1)).toEqual(ring[0]);
    // A step from 179.9 to -179.9 would differ by 359.8 degrees, far above the 90 allowed between
    // neighbours. The first position has none before it and is passed over.
    expect(ring.some(([lng], at) => at > 0 && Math.abs(lng! - ring[at - 1]![0]!) > 90)).toBe(false);
  }
});

it('answers in pages', async () => {
  // The index counts from 0 and the keys from 1, so skipping 5000 places leads to the key 5001.
  const page = await read('places', { startIndex: '5000', count: '2' });
  expect(page.map(({ id }) => id)).toEqual(['places.5001', 'places.5002']);
});

it.each(['1.1.0', '2.0.0'])('describes itself and its feature types in version %s', async (version) => {
  const root = async (pairs: Record<string, string>) =>
    readXml(await (await ask({ version, ...pairs })).text());
  const capabilities = await root({ request: 'GetCapabilities' });
  expect(findAll(capabilities, 'Name').map(({ text }) => text)).toContain('world:borders');
  const schema = await root({ request: 'DescribeFeatureType', typeName: 'world:borders' });
  // The order counts here. As findAll does not look inside an element it has found, the
  // declaration of the type must not enclose those of its fields.
  expect(findAll(schema, 'element').map(({ attributes }) => attributes.name)).toEqual([
    'borders',
    'shape',
    'id',
    'name',
    'length',
  ]);
});

// The first case expects 200 because version 1.1.0 reports its errors with that status. In the
// fourth, the closing Filter meets an And that is still open. The last has 31 conditions, one more
// than are allowed.
it.each<[Record<string, string>, number, string]>([
  [{ version: '1.1.0', typeName: 'nothing' }, 200, 'There is no feature type nothing'],
  [{ srsName: 'EPSG:1' }, 400, 'There is no reference system EPSG:1'],
  [{ bbox: '1,2,x,4' }, 400, 'is no list of coordinates'],
  [{ filter: '<Filter><And></Filter>' }, 400, 'not well-formed'],
  [{ filter: `<Filter>${is('EqualTo', 'colour', 'red')}</Filter>` }, 400, 'the property colour'],
  [{ filter: `<Or>${'<And/>'.repeat(31)}</Or>` }, 400, 'no more than 30'],
])('refuses %j', async (pairs, status, reason) => {
  const response = await ask({ typeNames: 'capitals', ...pairs });
  expect(response.status).toBe(status);
  expect(findAll(readXml(await response.text()), 'ExceptionText')[0]!.text).toContain(reason);
});

it('refuses an insert whose fields are in no namespace', async () => {
  // The prefix w is bound to a namespace, but name has no prefix and there is no default
  // namespace, so the field belongs to none.
  const feature = '<w:places xmlns:w="urn:w"><name>A</name></w:places>';
  const body = `<Transaction version="1.1.0"><Insert>${feature}</Insert></Transaction>`;
  const answer = await fetch(`${demo.address}/wfs`, { method: 'POST', body });
  expect(await answer.text()).toContain('The field name is in no namespace');
});
