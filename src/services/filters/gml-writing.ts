import type { CoordinatesOf, CoordsType, Position } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { rowOf } from '../../kernel/factories';
import type { GeometryRecord } from '../../model/filter-tree';
import { type Attributes, element } from './xml-writing';

/** That of GML 3.1.1, which requests of all versions use. */
export const gmlNamespace = 'http://www.opengis.net/gml';

type Line = readonly Position[];
type Writer<C> = (coordinates: C, outer: Attributes) => string;

function dimensionOf(line: Line | undefined): Attributes {
  checkThat(line?.[0] !== undefined, 'Expected every line and polygon to have positions');
  return { srsDimension: line[0].length };
}

const posList = (line: Line, attributes: Attributes = {}): string =>
  element('gml:posList', attributes, line.flat().join(' '));

const point: Writer<Position> = (position, outer) =>
  element(
    'gml:Point',
    { ...outer, srsDimension: position.length },
    element('gml:pos', {}, position.join(' ')),
  );

const lineString: Writer<Line> = (line, outer) =>
  element('gml:LineString', { ...outer, ...dimensionOf(line) }, posList(line));

/** A polygon alone tells its dimension itself; as a member it leaves that to its rings. */
const polygon =
  (isMember: boolean): Writer<readonly Line[]> =>
  (rings, outer) => {
    const ofPolygon = dimensionOf(rings[0]);
    const boundaries = rings.map((ring, index) => {
      const ofRing = dimensionOf(ring);
      const linearRing = element('gml:LinearRing', {}, posList(ring, isMember ? ofRing : {}));
      return element(index === 0 ? 'gml:exterior' : 'gml:interior', {}, linearRing);
    });
    return element('gml:Polygon', isMember ? outer : { ...outer, ...ofPolygon }, boundaries.join(''));
  };

const many =
  <C>(name: string, memberName: string, write: Writer<C>): Writer<readonly C[]> =>
  (members, outer) =>
    element(name, outer, members.map((member) => element(memberName, {}, write(member, {}))).join(''));

const writers: { readonly [T in CoordsType]: Writer<CoordinatesOf[T]> } = {
  Point: point,
  LineString: lineString,
  Polygon: polygon(false),
  MultiPoint: many('gml:MultiPoint', 'gml:pointMember', point),
  MultiLineString: many('gml:MultiLineString', 'gml:lineStringMember', lineString),
  MultiPolygon: many('gml:MultiPolygon', 'gml:polygonMember', polygon(true)),
};

/** One geometry as GML 3.1.1, its coordinates as they stand. */
export function writeGmlGeometry({ type, coordinates, crsCode }: GeometryRecord): string {
  checkThat(Array.isArray(coordinates), 'Expected coordinates type to be an object');
  checkThat(typeof type === 'string', 'Expected type to be a string');
  return rowOf(writers, type)(coordinates as never, { 'xmlns:gml': gmlNamespace, srsName: crsCode });
}
