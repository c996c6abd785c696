/*
 * Turns records that carry their place as well-known text into features, and GeoJSON features back
 * into such records. Reading checks the list as a whole, then hands `readEach` two ways to make a
 * feature: one that reads the text, and one with an empty geometry for a record whose text fails.
 * Both end in `toFeature`, which changes the record it is given. Writing leaves its input alone
 * and builds new records.
 */
import type { Feature as GeoJsonFeature, Geometry as GeoJsonGeometry } from 'geojson';
import { checkIfIsArray, InvalidArgument, isAbsent, isPlainObject } from '../../kernel/checks';
import { atOnce, type Steps } from '../../kernel/turns';
import type { CrsBase } from '../crs';
import { Feature, type Properties } from '../feature';
import { EmptyGeometry, type Geometry } from '../geometry';
import { readEach } from './bad-features';
import { readGeometry } from './geojson';
import { isEmptyGeometry, readWkt, writeWkt } from './wkt';

export interface PlainRecordOptions {
  /** The field that holds the geometry as well-known text. */
  readonly geometryFieldName: string;
  /** The field whose value becomes the feature's id, and stays a property. */
  readonly fidName?: string | undefined;
}

/**
 * An absent value and a readable but empty text such as `POINT EMPTY` both give the shared
 * `EmptyGeometry`. A value that is no text, or a text that `readWkt` can't read, throws, and that
 * sends the record to the second maker in `readPlainRecords`.
 */
function readWktGeometry(text: unknown, crs: CrsBase): Geometry {
  if (isAbsent(text)) return EmptyGeometry;
  const geometry: GeoJsonGeometry | undefined = typeof text === 'string' ? readWkt(text) : undefined;
  if (geometry === undefined) throw new InvalidArgument('Unsupported geometry type');
  return isEmptyGeometry(geometry) ? EmptyGeometry : readGeometry(geometry, crs);
}

function toFeature(
  record: Properties,
  geometry: Geometry,
  { geometryFieldName, fidName }: PlainRecordOptions,
): Feature {
  // This deletes from the caller's own object, so the geometry has to be read before the call, as
  // the arguments in `readPlainRecords` do. A field that holds null is left among the properties.
  if (!isAbsent(record[geometryFieldName])) delete record[geometryFieldName];
  const id = fidName === undefined ? undefined : record[fidName];
  // The id becomes a text while the property keeps its type: a record with id 7 gives the id '7'
  // and the property 7.
  return new Feature(geometry, record, isAbsent(id) ? null : String(id));
}

/** One feature for each record. The records become the features' properties and lose their geometry field. */
export function* readPlainRecords(
  plainObjectList: readonly Properties[],
  crs: CrsBase,
  options?: PlainRecordOptions,
): Steps<Feature[]> {
  // As this is a generator, these checks run at its first step and not when it is called.
  if (isAbsent(plainObjectList)) throw new InvalidArgument('plainObjectList is undefined');
  if (!Array.isArray(plainObjectList)) throw new InvalidArgument('plainObjectList must be an array');
  // An empty list is answered before the options are looked at, so it needs none.
  if (plainObjectList.length === 0) return [];
  // One wrong item fails the whole list, and does so before any record has lost its field.
  if (!plainObjectList.every(isPlainObject))
    throw new InvalidArgument('Provided item is not an plain object');
  if (!options?.geometryFieldName) throw new InvalidArgument('geometryFieldName must be provided');
  return yield* readEach<Properties, Feature>(
    plainObjectList,
    (record) => toFeature(record, readWktGeometry(record[options.geometryFieldName], crs), options),
    (record) => toFeature(record, EmptyGeometry, options),
  );
}

export const PlainWithWktGeometryToInternalTranslator = (
  ...given: Parameters<typeof readPlainRecords>
): Feature[] => atOnce(readPlainRecords(...given));

type WrittenFeature = Pick<GeoJsonFeature<GeoJsonGeometry | null>, 'geometry' | 'properties'>;

/** One record for each feature: its properties and, under `geometry`, the text of its place. The id is not carried. */
export function GeoJsonToPlainWithWktTranslator<R = Properties>(
  geoJsonObjectList: readonly WrittenFeature[],
  _crs?: unknown,
  customizer?: (feature: WrittenFeature, record: Properties) => R,
): R[] {
  checkIfIsArray('geoJsonObjectList', geoJsonObjectList);
  return geoJsonObjectList.map((feature: WrittenFeature) => {
    const { geometry, properties } = feature;
    // A feature without a geometry gets no `geometry` key at all, so a property of that name
    // survives. With a geometry, the text comes later in the spread and replaces such a property.
    // Null properties spread to nothing.
    const record: Properties = { ...properties, ...(geometry?.type && { geometry: writeWkt(geometry) }) };
    return customizer ? customizer(feature, record) : (record as R);
  });
}
