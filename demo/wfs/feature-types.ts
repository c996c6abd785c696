/*
 * Defines the feature types of the service and makes their features from the atlas and the list of
 * places. Each type has a read function that builds its features on demand, with geometry in
 * degrees. Countries are cut at the date line, borders are taken from the arcs that two countries
 * share, and towns and capitals come from one list. Callers find a type with typeNamed, its
 * features with read, and their geometry in another plane with partsOn. A feature's parts hold at
 * least one shape each, which the spatial filters rely on.
 */
import type { MultiPolygon, Polygon } from 'geojson';
import { feature, mesh, neighbors } from 'topojson-client';
import { mediaAttributes, referencesOf } from '../blobs/towns';
import { toFeature } from '../map/layers';
import { once } from '../map/once';
import { readPlaces } from '../map/places';
import type { Plane } from '../map/planes';
import { clip, type Shape, toShape } from '../map/shapes';
import { project, readAtlas, unroll } from '../map/world';
import { OgcError } from '../ogc';
import { localName } from './xml';

export const featurePrefix = 'world';
export const featureNamespace = 'https://demo.example/world';
export const geometryFieldName = 'shape';

/** A point, a line, or a polygon's outer ring and its holes. */
export type Part = readonly Shape[];

export interface Feature {
  /** With the primary key, "id". */
  readonly properties: Readonly<Record<string, string | number>>;
  /** In degrees. */
  readonly parts: readonly Part[];
  /** By a transaction. Its references to files are then among its properties. */
  readonly isWritten?: boolean;
}

/** As a configuration describes it for the feature panel. */
type Attribute = { readonly title: string; readonly index: number } & (
  | { readonly type: 'text' }
  | { readonly type: 'number' }
  | { readonly type: 'boolean'; readonly trueValue: string; readonly falseValue: string }
);

/**
 * One entry drives several things: the published schema, the properties a filter may name and the
 * fields listed for the panel. A key in attributes must therefore equal the key in the properties
 * of the features.
 */
export interface FeatureType {
  readonly name: string;
  readonly title: string;
  readonly geometryType: 'Point' | 'MultiLineString' | 'MultiPolygon';
  /** All properties but the key. */
  readonly attributes: Readonly<Record<string, Attribute>>;
  /** Its features also refer to the towns' photos and other files. */
  readonly hasMedia?: boolean;
  readonly read: () => readonly Feature[];
}

/**
 * The literal types kept by "as const" are needed for the entries to fit the Attribute union.
 * Other feature types reuse the name entry with its index 0, so their own attributes go on from 1.
 */
export const townAttributes = {
  name: { title: 'Name', type: 'text', index: 0 },
  country: { title: 'Country', type: 'text', index: 1 },
  population: { title: 'Population', type: 'number', index: 2 },
  capital: { title: 'Capital', type: 'boolean', index: 3, trueValue: 'yes', falseValue: 'no' },
} as const;

/** The weightiest first, which is also the order of their keys. */
const readTowns = (isWanted: (isCapital: boolean) => boolean): Feature[] =>
  readPlaces().flatMap((place, index) =>
    isWanted(place.isCapital)
      ? {
          properties: { id: index + 1, ...toFeature(place).properties },
          parts: [[toShape([place.lng, place.lat])]],
        }
      : [],
  );

function closed(points: ArrayLike<number>): Shape {
  // The last point is compared with the first: 0 0, 4 0, 4 3 gets 0 0 appended, while a closed
  // ring stays as it is. An empty list compares undefined with undefined, counts as closed and
  // stays empty.
  const isClosed = points[0] === points[points.length - 2] && points[1] === points[points.length - 1];
  return toShape(isClosed ? points : [...Array.from(points), points[0]!, points[1]!]);
}

/** A polygon that crosses the date line becomes one on each side of it. */
const cutAtDateLine = (rings: readonly Shape[]): Part[] =>
  [-360, 0, 360].flatMap((turn) => {
    // Unrolled rings may run past 180 degrees, so each of three turns of the world gets its
    // window. A ring from 170 to 190 leaves 170 to 180 in the middle window; the next one, 180 to
    // 540, leaves 180 to 190, which is moved back to -180 to -170.
    const side = { west: turn - 180, east: turn + 180, south: -90, north: 90 };
    const cut = rings.map((ring) =>
      Array.from(clip(ring, side, true), (value, at) => (at % 2 ? value : value - turn)),
    );
    // Fewer than six numbers are fewer than three points and enclose nothing. Such a ring becomes
    // undefined instead of being filtered out at once, so that a hole cannot move up into the
    // place of the outer ring.
    const [outer, ...holes] = cut.map((points) => (points.length < 6 ? undefined : closed(points)));
    // A polygon that only touches the edge of a window is clipped to a line without width, which
    // is dropped here.
    const hasArea = outer !== undefined && outer.bounds.west < outer.bounds.east;
    return hasArea ? [[outer, ...holes.filter((hole) => hole !== undefined)]] : [];
  });

function readCountries(): Feature[] {
  const atlas = readAtlas('50m');
  const { features } = feature(atlas, atlas.objects.countries);
  // Both lists follow the order of the geometries in the atlas, so one index serves for a country,
  // its neighbours and their names.
  const adjoining = neighbors(atlas.objects.countries.geometries);
  return features.map(({ geometry, properties: { name } }, index) => {
    const { type, coordinates } = geometry as Polygon | MultiPolygon;
    // A single polygon is wrapped in a list, so that both kinds are handled as a list of polygons.
    const polygons = (type === 'Polygon' ? [coordinates] : coordinates) as MultiPolygon['coordinates'];
    const neighbours = adjoining[index]!.filter((other) => other !== index);
    return {
      properties: {
        id: index + 1,
        name,
        neighbours: neighbours
          .map((other) => features[other]!.properties.name)
          .sort()
          .join(', '),
      },
      parts: polygons.flatMap((rings) =>
        cutAtDateLine(
          rings
            .map(unroll)
            .filter((points) => points.length > 0)
            .map(toShape),
        ),
      ),
    };
  });
}

const kilometresPerDegree = 111.2;

/**
 * Adds up the steps between points in degrees. A degree of longitude shrinks with the cosine of
 * the latitude: from 10 to 12 degrees east at 60 degrees north is 2 × 0.5 = 1 degree, or 111.2 km.
 * This flat reckoning suits short steps. A shape of fewer than two points has length 0.
 */
function lengthOf({ points }: Shape): number {
  let degrees = 0;
  for (let i = 2; i < points.length; i += 2) {
    const eastwards = (points[i]! - points[i - 2]!) * Math.cos((points[i + 1]! * Math.PI) / 180);
    degrees += Math.hypot(eastwards, points[i + 1]! - points[i - 1]!);
  }
  return degrees * kilometresPerDegree;
}

/** One for each two neighbours, as fine as the base map draws them. */
function readBorders(): Feature[] {
  const atlas = readAtlas('10m');
  const { geometries } = atlas.objects.countries;
  // Neighbours name each other, so a pair turns up twice. Keeping only the higher index leaves
  // one: 3 and 7 give [3, 7] and not [7, 3].
  const pairs = neighbors(geometries).flatMap((others, one) =>
    others.filter((other) => other > one).map((other) => [geometries[one]!, geometries[other]!]),
  );
  return pairs.map((pair, index) => {
    // The mesh sees these two countries alone. An arc used by one of them, such as a coast or the
    // border with a third country, comes with a equal to b and is left out; what remains is their
    // common border.
    const { coordinates } = mesh(atlas, { type: 'GeometryCollection', geometries: pair }, (a, b) => a !== b);
    const lines = coordinates.map((line) => toShape(line.flat()));
    const names = pair.map(({ properties }) => (properties as { name: string }).name);
    // Rounded once, after summing, so errors do not add up over many lines; the schema declares
    // the length as an integer.
    const length = Math.round(lines.reduce((sum, line) => sum + lengthOf(line), 0));
    return {
      properties: { id: index + 1, name: names.sort().join(' – '), length },
      parts: lines.map((line) => [line]),
    };
  });
}

/**
 * Towns are numbered before they are filtered, so a capital has the same id under "places" and
 * "capitals". The order here is also the order in the capabilities.
 */
export const featureTypes: readonly FeatureType[] = [
  {
    name: 'countries',
    title: 'Countries',
    geometryType: 'MultiPolygon',
    attributes: { name: townAttributes.name, neighbours: { title: 'Neighbours', type: 'text', index: 1 } },
    read: once(readCountries),
  },
  {
    name: 'borders',
    title: 'Frontiers',
    geometryType: 'MultiLineString',
    attributes: { name: townAttributes.name, length: { title: 'Length in km', type: 'number', index: 1 } },
    read: once(readBorders),
  },
  {
    name: 'places',
    title: 'Towns and villages',
    geometryType: 'Point',
    attributes: townAttributes,
    hasMedia: true,
    read: once(() => readTowns(() => true)),
  },
  {
    name: 'capitals',
    title: 'Capitals',
    geometryType: 'Point',
    attributes: townAttributes,
    hasMedia: true,
    read: once(() => readTowns((isCapital) => isCapital)),
  },
];

/**
 * Compares what localName makes of the requested name, but quotes the name in full when no type
 * fits.
 */
export function typeNamed(name: string): FeatureType {
  const type = featureTypes.find((each) => each.name === localName(name));
  if (!type) throw new OgcError('InvalidParameterValue', `There is no feature type ${name}`);
  return type;
}

/** All that a configuration lists for the panel. */
export const attributesAt = (type: FeatureType, address: string) => ({
  ...type.attributes,
  ...(type.hasMedia && mediaAttributes(address)),
});

/** All that a feature is handed out with. */
export const propertiesAt = (type: FeatureType, { properties, isWritten }: Feature, address: string) =>
  type.hasMedia && !isWritten ? { ...properties, ...referencesOf(properties, address) } : properties;

/**
 * Takes plane, type and feature one after the other, each step wrapped in once. Projecting may
 * split a shape into several or leave none, hence flatMap. Rings are closed again afterwards, and
 * parts left empty are dropped, so a first shape exists in each.
 */
const laidOut = once((plane: Plane) =>
  once((type: FeatureType) => {
    const isRing = type.geometryType === 'MultiPolygon';
    return once(({ parts }: Feature): Part[] =>
      parts
        .map((part) => part.flatMap(({ points }) => project(points, plane, isRing)))
        .map((part) => (isRing ? part.map(({ points }) => closed(points)) : part))
        .filter((part) => part.length > 0),
    );
  }),
);

/** A feature's place in the units of a plane. A country's grid shows only what lies near the country. */
export const partsOn = (plane: Plane, type: FeatureType, feature: Feature): readonly Part[] =>
  plane.name === 'degrees' ? feature.parts : laidOut(plane)(type)(feature);
