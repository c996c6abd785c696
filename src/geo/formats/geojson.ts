/*
 * Converts GeoJSON to internal geometries and features and back, and reads a feature service's
 * answer. Reading descends from object to feature to geometry; rules check the coordinates and
 * name the fault before the class of that kind is built. Writing descends likewise, with one
 * position writer chosen from the item's CRS. Axis order changes in writing only, so whatever is
 * read must already have the order of its CRS. An answer is translated as it stands first; only if
 * that fails are its features repaired and translated again.
 */
import type * as GeoJson from 'geojson';
import {
  checkIfIsArray,
  checkIfIsFunction,
  checkIfIsNonEmptyString,
  checkIfIsObjectWithMethods,
  checkIfObjectHasPropertiesThat,
  checkThat,
  InvalidArgument,
  isAbsent,
  isFunction,
  isPlainObject,
} from '../../kernel/checks';
import { parseJsonInSteps } from '../../kernel/json';
import { ownMember } from '../../kernel/objects';
import { atOnce, mapInSteps, type Steps } from '../../kernel/turns';
import { throwIfExceptionReport } from '../../kernel/xml';
import { type AxisOrder, AxisOrderMapperCreator, type Position } from '../axes';
import type { CoordsGeometry } from '../builders';
import { closed, listOf, mapPositions, type Rule } from '../coordinates';
import type { CrsBase } from '../crs';
import { Feature, FeatureCollection } from '../feature';
import { type CoordsType, EmptyGeometry, Geometry, GeometryCollection, geometryKinds } from '../geometry';
import { readEach, withoutEmptyParts } from './bad-features';

/**
 * Wider than what can be written: a geometry whose kind has no entry in `kinds` is accepted by
 * this type and refused by `writeGeometry`.
 */
export type Internal = Geometry | Feature | FeatureCollection;

/**
 * Answers the message of the first fault, or undefined when there is none. The numbers are checked
 * before their count, so ['1'] is told that it needs numbers and [1] that it needs two.
 */
const position: Rule = (value) => {
  if (!Array.isArray(value)) return 'A point must have an array of posstions';
  // Going by index reads a hole in the list as undefined and refuses it; `every` would skip it.
  for (let index = 0; index < value.length; index++) {
    if (typeof value[index] !== 'number') return 'A point positions must be numbers';
  }
  if (value.length < 2) return 'A point must contain at least two positions';
  return value.length > 3 ? 'A point cannot contain more than three positions' : undefined;
};
const line = listOf(
  position,
  'A line string must have an array of posstions',
  2,
  'A line string must have at least two point coordinates',
);
/**
 * A line with one more condition: [0, 9], [9, 9], [0, 0] passes as a line but not as a ring, since
 * its ends differ.
 */
const ring = closed(line, 0, undefined, 'A line ring must have the first and the last point same');
const polygon = listOf(ring, 'A polygon must have an array of posstions');

/** What each kind is called in messages, and the rule for its coordinates. */
const kinds: Readonly<Record<CoordsType, readonly [name: string, rule: Rule]>> = {
  Point: ['point', position],
  MultiPoint: [
    'multi point',
    listOf(
      position,
      'A multi point must have an array of posstions',
      1,
      'A multi point coordinates list cannot be empty',
    ),
  ],
  LineString: ['line string', line],
  MultiLineString: [
    'multi line string',
    listOf(
      line,
      'A multi line string must have an array of posstions',
      1,
      'A multi line string must contain at least one line string',
    ),
  ],
  Polygon: ['polygon', polygon],
  MultiPolygon: [
    'multi polygon',
    listOf(
      polygon,
      'A multi polygon must have an array of posstions',
      1,
      'A multi polygon must contain at least one polygon',
    ),
  ],
};

/**
 * Throws at the first fault and changes nothing. Null passes, as it stands for no place.
 */
function checkGeometry(geometry: GeoJson.Geometry | null): void {
  if (geometry === null) return;
  // Undefined gets this far, since only null has returned above, hence the `?.`.
  checkThat(!isAbsent(geometry?.type), 'Provided item is not a GeoJsonGeometryObject');
  if (geometry.type === 'GeometryCollection') {
    const { geometries } = geometry;
    checkThat(Array.isArray(geometries), 'A geometry collection must have a geometries property');
    checkThat(geometries.length > 0, 'A geometry collection must not be empty');
    // Members may be collections themselves and are checked to any depth.
    geometries.forEach(checkGeometry);
    return;
  }
  // Looks at own members only. A type such as "toString" would otherwise be found on the
  // prototype, and the next line would fail with an error that says nothing about the geometry.
  checkThat(Object.hasOwn(kinds, geometry.type), 'Specified object is not a valid geometry');
  const [name, rule] = kinds[geometry.type];
  checkThat(!isAbsent(geometry.coordinates), `A ${name} must have a coordinates property`);
  const fault = rule(geometry.coordinates);
  if (fault !== undefined) throw new InvalidArgument(fault);
}

/** The internal form of a geometry whose positions stand in the axis order of the CRS. */
export function toInternalGeometry(geometry: GeoJson.Geometry | null, crs: CrsBase): Geometry {
  // Checks nothing itself, so it is for geometries already known to be well formed; others go
  // through `readGeometry`.
  if (geometry === null) return EmptyGeometry;
  return geometry.type === 'GeometryCollection'
    ? new GeometryCollection(geometry.geometries.map((member) => toInternalGeometry(member, crs)))
    : new geometryKinds[geometry.type](crs, geometry.coordinates as never);
}

/** The same for a geometry from outside, whose faults are named. */
export function readGeometry(geometry: GeoJson.Geometry | null, crs: CrsBase): Geometry {
  // Has to come first: an unknown type would find no class to construct and fail without a useful
  // message. The class may still refuse what passes here.
  checkGeometry(geometry);
  return toInternalGeometry(geometry, crs);
}

/**
 * Does not look at `type`, which lets members of a collection leave it out.
 */
function readFeature(feature: GeoJson.Feature, crs: CrsBase): Feature {
  const { geometry, properties, id } = feature;
  // Only a missing geometry is a fault; null is a feature without a place.
  checkThat(geometry !== undefined, 'A feature must have a geometry property');
  checkThat(properties !== undefined, 'A feature must have a properties property');
  checkThat(isPlainObject(properties), 'A feature properties property must be an object');
  // Empty parts go before the check, which would refuse them. A polygon with coordinates [] thus
  // becomes a feature without a place, and a multi polygon [[[]], [ring]] is read as [[ring]].
  return new Feature(readGeometry(withoutEmptyParts(geometry), crs), properties, id);
}

/**
 * Whatever is neither a feature nor a collection of them is taken for a geometry, so an unknown
 * type such as "Circle" is reported as an invalid geometry. A geometry given on its own keeps its
 * empty parts and is refused for them, unlike the same one inside a feature.
 */
function readObject(object: GeoJson.GeoJSON, crs: CrsBase): Internal {
  checkThat(!isAbsent(object?.type), 'Provided item is not a GeoJsonObject');
  if (object.type === 'Feature') return readFeature(object, crs);
  if (object.type !== 'FeatureCollection') return readGeometry(object, crs);
  const { features } = object;
  checkThat(!isAbsent(features), 'A feature collection must contains a features property');
  checkThat(Array.isArray(features), 'A feature coordinates features property must be an array');
  checkThat(features.length > 0, 'A feature collection must not be empty');
  return new FeatureCollection(features.map((feature) => readFeature(feature, crs)));
}

/** Changes each item that was read, for instance to add where it comes from. */
export type Customizer<I = Feature, R = unknown> = (item: I) => R;

/** One value for each object. Coordinates must already stand in the axis order of the CRS. */
export function GeoJsonToInternal(
  geoJson: GeoJson.GeoJSON | readonly GeoJson.GeoJSON[],
  crs: CrsBase,
  customizer?: Customizer<never>,
): Internal[] {
  // An empty list is no fault and gives an empty list.
  if (isAbsent(geoJson)) throw new InvalidArgument('geoJson is undefined');
  const objects = Array.isArray(geoJson) ? geoJson : [geoJson];
  const items = objects.map((object) => readObject(object, crs));
  // The customizer gets the item alone; handing it to `map` directly would pass the index as a
  // second argument.
  return isFunction(customizer) ? items.map((item) => customizer(item as never) as Internal) : items;
}

export interface GeoJsonOptions {
  /** Writes longitude or easting first, as GeoJSON has it. True unless given. */
  readonly mapAxes?: boolean | undefined;
}

/**
 * Holds the code only, not the axis order. A reader cannot tell from it how positions written with
 * `mapAxes: false` are ordered.
 */
interface NamedCrs {
  crs: { type: 'name'; properties: { name: string } };
}
/** GeoJSON that names its CRS, as older readers want it. */
export type WrittenGeoJson = GeoJson.GeoJSON & NamedCrs;
export type WrittenFeature = GeoJson.Feature<GeoJson.Geometry | null> & NamedCrs;

/**
 * Keyed by the type of the CRS. One whose type has no entry can be written only with `mapAxes:
 * false`.
 */
const targetAxes: Readonly<Record<string, AxisOrder>> = { mapSpace: 'enu', imageSpace: 'esu' };

/**
 * Chosen once for each item and then used for all its positions. With north first in the CRS, [54,
 * 18, 7] is written as [18, 54, 7].
 */
function positionWriter(crs: CrsBase, mapAxes: boolean): (position: Position) => Position {
  // Needed even when nothing is reordered: the written positions would otherwise be those of the
  // internal geometry, and changing the GeoJSON would change it too.
  const copy = (position: Position): Position => [...position];
  if (!mapAxes) return copy;
  const target = targetAxes[crs.getType()];
  checkThat(
    target !== undefined,
    `Cannot serialize an internal object with the CRS of type ${crs.getType()}`,
  );
  return crs.getAxes() === target ? copy : AxisOrderMapperCreator(crs.getAxes(), target);
}

function writeGeometry(geometry: Geometry, write: (position: Position) => Position): GeoJson.Geometry | null {
  // Compared by identity, as there is one shared object for having no place.
  if (geometry === EmptyGeometry) return null;
  const type = geometry.getType();
  if (geometry instanceof GeometryCollection) {
    // Members are written with the writer of the whole collection, not one of their own.
    const geometries = geometry.getGeometries().map((member) => writeGeometry(member, write));
    return { geometries, type } as GeoJson.GeometryCollection;
  }
  // Being a `Geometry` is not enough: a bounding box is one, but has no kind in GeoJSON and ends
  // here.
  checkThat(Object.hasOwn(kinds, type), `Cannot serialize internal type ${type} to GeoJSON`);
  const coordinates = mapPositions((geometry as CoordsGeometry).getCoords(), write);
  return { coordinates, type } as unknown as GeoJson.Geometry;
}

/** The order of the members counts: texts made of the result are hashed. */
const writeFeature = (feature: Feature, write: (position: Position) => Position): GeoJson.Feature =>
  ({
    id: feature.getId(),
    properties: feature.getProperties(),
    geometry: writeGeometry(feature.getGeometry(), write),
    type: 'Feature',
  }) as GeoJson.Feature;

function writeObject(item: Internal, mapAxes: boolean): WrittenGeoJson {
  const isInternal = item instanceof Geometry || item instanceof Feature || item instanceof FeatureCollection;
  checkThat(isInternal, 'Specified object is not an internal geometry');
  const crs = item.getCRS();
  // One writer serves all features of a collection, so they have to share the axis order of the
  // CRS it reports.
  const write = positionWriter(crs, mapAxes);
  const object =
    item instanceof FeatureCollection
      ? { features: item.getFeatures().map((feature) => writeFeature(feature, write)), type: item.getType() }
      : item instanceof Feature
        ? writeFeature(item, write)
        : writeGeometry(item, write);
  // The empty geometry on its own is written as null and stays null, without a `crs`. Otherwise
  // `crs` comes last, which is part of the order that hashed texts depend on.
  return (object && {
    ...object,
    crs: { type: 'name', properties: { name: crs.getCode() } },
  }) as WrittenGeoJson;
}

/** GeoJSON that names its CRS. A customizer gets the internal item and its GeoJSON, and answers the result. */
export function InternalToGeoJson<R = WrittenGeoJson>(
  internalGeoObjectList: readonly Internal[],
  options?: GeoJsonOptions | null,
  customizer?: (item: never, geoJson: never) => R,
): R[] {
  checkThat(!isAbsent(internalGeoObjectList), 'internalGeoObjectList is a mandatory argument');
  checkThat(Array.isArray(internalGeoObjectList), 'internalGeoObjectList must be an array');
  return internalGeoObjectList.map((item) => {
    // Null options, or options without `mapAxes`, mean longitude first.
    const geoJson = writeObject(item, options?.mapAxes ?? true);
    return isFunction(customizer) ? customizer(item as never, geoJson as never) : (geoJson as R);
  });
}

/**
 * Features are recognised by these methods, not by their class, so a translator may answer objects
 * of its own.
 */
const featureMethods = [
  'getGeometry',
  'getId',
  'getProperties',
  'getCRS',
  'getFormat',
  'getValue',
  'getType',
];

/**
 * Features from outside as `GeoJsonToInternal` takes them: a geometry that it would refuse is taken out, and missing
 * properties are empty ones. Not for what is written back, which would lose these geometries.
 */
export const readableFeatures = (features: readonly GeoJson.Feature[]): Steps<GeoJson.Feature[]> =>
  readEach(
    features.filter(isPlainObject),
    (feature: GeoJson.Feature) => {
      // A missing geometry becomes null here, because `readFeature` accepts null but refuses
      // undefined.
      const geometry = withoutEmptyParts(feature.geometry ?? null);
      // The geometry classes ask more than the format does. Any CRS will do for finding out.
      readGeometry(geometry, EmptyGeometry.getCRS());
      // Reached only if the geometry could be read. The feature keeps its GeoJSON form, with the
      // empty parts taken out.
      return withPlace(feature, geometry);
    },
    (feature) => withPlace(feature, null),
  );

/**
 * Makes a new object and leaves the given one as it was. The spread comes first so that the
 * repaired members win, while others such as the id are kept. The type is filled in because
 * features are translated singly, and an object without one would be refused.
 */
const withPlace = (feature: GeoJson.Feature, geometry: GeoJson.Geometry | null): GeoJson.Feature => {
  const properties = isPlainObject(feature.properties) ? feature.properties : {};
  return { ...feature, type: feature.type ?? 'Feature', geometry, properties } as GeoJson.Feature;
};

/** Some services tell their exceptions in the format that was asked for. */
function throwIfJsonException(answer: unknown): void {
  const exceptions = ownMember(answer, 'exceptions');
  if (!Array.isArray(exceptions) || exceptions.length === 0) return;
  // The text is preferred and the code stands in for it; several exceptions give one line each.
  throw new Error(exceptions.map((each) => ownMember(each, 'text') ?? ownMember(each, 'code')).join('\n'));
}

/**
 * The further parameters are `never` so that translators with parameters of any type fit.
 */
type ObjectsTranslator = (features: GeoJson.Feature[], ...more: never[]) => unknown;

/** Reads a service's answer, as text or parsed, with the given translator of GeoJSON objects. */
export function* readGeoJsonAnswer(
  response: unknown,
  translator: ObjectsTranslator,
  ...more: unknown[]
): Steps<Feature[]> {
  if (typeof response === 'string') checkIfIsNonEmptyString('wfsGeoJsonResponse', response);
  // Comes before parsing, since a report in XML would otherwise be taken for broken JSON and its
  // reason lost.
  throwIfExceptionReport(response);
  const answer = typeof response === 'string' ? yield* parseAnswer(response) : response;
  // Comes before the check for `features`, which an answer that tells of an exception may lack.
  throwIfJsonException(answer);
  checkIfObjectHasPropertiesThat('wfsGeoJsonResponse', answer, { features: checkIfIsArray });
  const given = (answer as GeoJson.FeatureCollection).features;
  // Each feature goes in a list of its own, so the work can pause between two of them.
  const translate = (feature: GeoJson.Feature): unknown => translator([feature], ...(more as never[]));
  let lists: unknown[];
  // Any failure leads to the second attempt, even one from the translator's customizer. That
  // attempt starts again at the first feature, so translator and customizer may see a feature
  // twice. What fails then reaches the caller.
  try {
    lists = yield* mapInSteps(given, translate);
  } catch {
    // Only now: looking for bad features takes as long as reading all.
    lists = yield* mapInSteps(yield* readableFeatures(given), translate);
  }
  // Only the first result is examined, and an answer without features has none to examine.
  if (lists.length > 0) checkIfIsArray('geoJsonToInternalTranslator()', lists[0]);
  // Joins the lists in the order of the answer; a translator may give none or several features for
  // one.
  const features = lists.flat() as Feature[];
  if (features.length > 0) checkIsFeature('geoJsonToInternalTranslator()[0]', features[0]!);
  return features;
}

export function WfsGeoJsonResponseToInternalTranslator(geoJsonToInternalTranslator: ObjectsTranslator) {
  // Checked when the translator is set up, so a wrong one fails before there is any answer to
  // read.
  checkIfIsFunction('geoJsonToInternalTranslator', geoJsonToInternalTranslator);
  return (response: unknown, ...more: unknown[]): Feature[] =>
    atOnce(readGeoJsonAnswer(response, geoJsonToInternalTranslator, ...more));
}

/** As `JSON.parse`; a collection's features are parsed some at a time. */
export const parseGeoJson = (text: string): Steps<unknown> => parseJsonInSteps(text, 'features');

function* parseAnswer(text: string): Steps<unknown> {
  try {
    // The `yield*` keeps parsing inside the `try`. Returning the steps themselves would let their
    // errors arise later, outside the `catch`.
    return yield* parseGeoJson(text);
  } catch (cause) {
    throw new Error('InvalidResponse: The answer is not valid JSON', { cause });
  }
}

function checkIsFeature(name: string, feature: Feature): void {
  // Comes first because the next check calls two of these methods. It already stops plain
  // geometries, which have no `getProperties`.
  checkIfIsObjectWithMethods(name, feature, featureMethods);
  checkThat(
    feature.getFormat() === 'internal' && feature.getType() === 'Feature',
    `${name} is not an internal feature`,
  );
}
