import type { CoordinatesOf, CoordsType, Position } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { rowOf } from '../../kernel/factories';
import type { GeometryRecord } from '../../model/filters/filter-tree';
import { type Attributes, element } from './xml-writing';

/** What differs between the versions of GML. The newer one wants an id on every geometry. */
const dialects = {
  '3.1.1': {
    namespace: 'http://www.opengis.net/gml',
    hasIds: false,
    lines: ['gml:MultiLineString', 'gml:lineStringMember'],
    polygons: ['gml:MultiPolygon', 'gml:polygonMember'],
  },
  '3.2': {
    namespace: 'http://www.opengis.net/gml/3.2',
    hasIds: true,
    lines: ['gml:MultiCurve', 'gml:curveMember'],
    polygons: ['gml:MultiSurface', 'gml:surfaceMember'],
  },
} as const;
export type GmlVersion = keyof typeof dialects;

type Line = readonly Position[];
type Writer<C> = (coordinates: C, outer: Attributes) => string;

function dimensionOf(line: Line | undefined): Attributes {
  checkThat(line?.[0] !== undefined, 'Expected every line and polygon to have positions');
  return { srsDimension: line[0].length };
}

/** Nothing in a list tells where a position ends: a shorter one would shift all that follow it. */
const checkEven = (positions: Line): void =>
  checkThat(
    positions.every(({ length }) => length === positions[0]!.length),
    'Expected all positions of a line or polygon to have the same number of values',
  );

/** Some servers look for the dimension here alone, and take it for 2 where that is silent. */
function positions(name: 'gml:pos' | 'gml:posList', line: Line, isTold = false): string {
  const { srsDimension } = dimensionOf(line);
  return element(name, isTold || srsDimension !== 2 ? { srsDimension } : {}, line.flat().join(' '));
}

const point: Writer<Position> = (position, outer) =>
  element('gml:Point', { ...outer, srsDimension: position.length }, positions('gml:pos', [position]));

const lineString: Writer<Line> = (line, outer) => {
  checkEven(line);
  return element('gml:LineString', { ...outer, ...dimensionOf(line) }, positions('gml:posList', line));
};

/** A polygon alone tells its dimension itself; as a member it leaves that to its rings. */
const polygon =
  (isMember: boolean): Writer<readonly Line[]> =>
  (rings, outer) => {
    const ofPolygon = dimensionOf(rings[0]);
    checkEven(rings.flat());
    const boundaries = rings.map((ring, index) => {
      const linearRing = element('gml:LinearRing', {}, positions('gml:posList', ring, isMember));
      return element(index === 0 ? 'gml:exterior' : 'gml:interior', {}, linearRing);
    });
    return element('gml:Polygon', isMember ? outer : { ...outer, ...ofPolygon }, boundaries.join(''));
  };

export interface GmlWriter {
  readonly namespace: string;
  /** Its coordinates are written as they stand. */
  writeGeometry(geometry: GeometryRecord): string;
}

/** For one document, within which the ids of geometries must differ. */
export function createGmlWriter(version: GmlVersion = '3.1.1'): GmlWriter {
  const { namespace, hasIds, lines, polygons } = dialects[version];
  let count = 0;
  const nextId = (): Attributes => (hasIds ? { 'gml:id': `g${++count}` } : {});
  const many =
    <C>([name, memberName]: readonly [string, string], write: Writer<C>): Writer<readonly C[]> =>
    (members, outer) =>
      element(
        name,
        outer,
        members.map((member) => element(memberName, {}, write(member, nextId()))).join(''),
      );
  const writers: { readonly [T in CoordsType]: Writer<CoordinatesOf[T]> } = {
    Point: point,
    LineString: lineString,
    Polygon: polygon(false),
    MultiPoint: many(['gml:MultiPoint', 'gml:pointMember'], point),
    MultiLineString: many(lines, lineString),
    MultiPolygon: many(polygons, polygon(true)),
  };
  return {
    namespace,
    writeGeometry({ type, coordinates, crsCode }) {
      checkThat(Array.isArray(coordinates), 'Expected coordinates type to be an object');
      checkThat(typeof type === 'string', 'Expected type to be a string');
      const outer = { 'xmlns:gml': namespace, ...nextId(), srsName: crsCode };
      return rowOf(writers, type)(coordinates as never, outer);
    },
  };
}
