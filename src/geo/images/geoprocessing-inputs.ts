/*
 * Builds the addresses of a geoprocessing server's models and writes plain values and geometries
 * as the named, typed inputs of a request. Most writers come from inputOf, which fixes a type name
 * and a conversion once and leaves the name and value to the caller. Geometries take a longer way:
 * they become one feature collection, then GeoJSON, to which the geometry's code and the CRS are
 * added. Nothing is sent from here, and input that can't be written throws.
 */
import { appendPath } from '../../kernel/addresses';
import { checkThat } from '../../kernel/checks';
import { pathSegment } from '../../kernel/http';
import { Feature, FeatureCollection } from '../feature';
import { InternalToGeoJson } from '../formats/geojson';
import type { Geometry } from '../geometry';

/** The addresses of the geoprocessing server, and the typed inputs that its models take. */

export interface ProcessAddress {
  /** Its name on the server. */
  readonly model?: string | undefined;
  readonly service: { readonly url?: string | null | undefined };
}

export interface ProcessInput {
  readonly Name: string;
  readonly Data: { readonly Type: unknown; readonly Value?: unknown; readonly Input?: boolean };
}

/**
 * A service without a URL counts as an empty one, so the path is still appended and nothing throws
 * here.
 */
const addressOf = ({ service }: ProcessAddress, path: string): string => appendPath(service.url ?? '', path);
const modelOf = ({ model }: ProcessAddress): string => pathSegment(model ?? '');

/**
 * Without a Value the member is undefined, and JSON leaves it out.
 */
const createInput = (Name: string, Type: unknown, Value?: unknown): ProcessInput => ({
  Name,
  Data: { Type, Value },
});

/**
 * For example, inputOf('Bool', write) called with 'a' and false gives the name 'a', the type
 * 'LUMEQ.Bool' and the value 0. Without a conversion the value is written as it is.
 */
const inputOf =
  <V>(type: string, write: (value: V) => unknown = (value) => value) =>
  (name: string, value: V): ProcessInput =>
    createInput(name, `LUMEQ.${type}`, write(value));

const pathInput = (Name: string, type: string, Value: unknown, Input: boolean): ProcessInput => ({
  Name,
  Data: { Type: `LUMEQ.${type}`, Value, Input },
});

const geometryCodes = new Map([
  ['Point', 0],
  ['LineString', 1],
  ['Polygon', 3],
]);

function geometryCodeOf(geometries: readonly Geometry[]): number {
  // The set keeps each type once, so two points and a line give two entries, and a second entry
  // means a mixture.
  const [type = '', other] = new Set(geometries.map((geometry) => geometry.getType()));
  if (other !== undefined) {
    throw new Error(
      'ArgumentError: Multiple geometry types in one feature collection are not supported by geoproc helper',
    );
  }
  const code = geometryCodes.get(type);
  // Compared with undefined because the code of a Point is 0, which a plain truth test would
  // refuse.
  if (code === undefined)
    throw new Error(`ArgumentError: Geometry type ${type} is not supported by geoproc helper`);
  return code;
}

/**
 * Turns "EPSG:4326" into "urn:ogc:def:crs:EPSG::4326". The authority may be in any case, and the
 * number is whatever follows the last colon.
 */
function urnOf(code: string): string {
  const parts = code.split(':');
  checkThat(
    parts[0]!.toUpperCase() === 'EPSG',
    `The geoprocessing server takes no CRS but those of EPSG: ${code}`,
  );
  return `urn:ogc:def:crs:EPSG::${parts.at(-1)}`;
}

function writeFeatureSet(given: Geometry | readonly Geometry[]): object {
  // A single geometry and a list of them are treated alike from here on.
  const geometries = [given].flat();
  // Built before the types are compared, so an empty list already fails here, as an invalid
  // FeatureCollection.
  const collection = new FeatureCollection(geometries.map((geometry) => new Feature(geometry, {})));
  const geometryInfo = { geometryType: geometryCodeOf(geometries), numDimensions: 2 };
  // The CRS that the GeoJSON writer may have added is taken out: image space goes without one, and
  // map space gets the URN form below.
  const { crs: _crs, ...written } = InternalToGeoJson([collection])[0]!;
  const set = { ...written, numberOfFeatures: geometries.length };
  // Pixels have no EPSG code, so this branch must return before urnOf is reached.
  if (collection.getCRS().getType() === 'imageSpace') {
    return { ...set, geometryInfo: { ...geometryInfo, interpretations: ['X', 'Y'] } };
  }
  const crs = { type: 'name', properties: { name: urnOf(collection.getCRS().getCode()) } };
  return { ...set, crs, geometryInfo: { ...geometryInfo, coordinateReferenceSystemID: crs } };
}

const boundaryCrs = {
  type: 'TPRJ',
  properties: {
    code: 'LUMEQ/Predefined/Coordinate Reference Systems/2D/Geographic Coordinate Systems/EPSG Coordinate Systems/WGS 84 (4326)',
  },
};

/** The polygon stands where other inputs have their type. No client sends one, so no server has shown a better form. */
function createBoundaryInput(name: string, box: string | readonly number[]): ProcessInput {
  // Text is split at a comma with one space: "1,2,3,4" stays a single part and fails the check of
  // the length. The parts of a text remain text, while a list keeps its numbers.
  const bbox = typeof box === 'string' ? box.split(', ') : box;
  checkThat(bbox.length === 4, 'bbox array must contains 4 elements');
  const [minX, minY, maxX, maxY] = bbox;
  const coordinates = [
    [maxX, minY],
    [maxX, maxY],
    [minX, maxY],
    [minX, minY],
  ];
  return createInput(name, { type: 'Polygon', bbox, coordinates, crs: boundaryCrs });
}

export const GeoprocessingClientHelper = {
  createGeoprocessingUrl: (process: ProcessAddress) =>
    addressOf(process, `/api/v1.0/models/${modelOf(process)}`),
  createBrantleGeoprocessingUrl: (process: ProcessAddress) =>
    addressOf(process, `/geoprocesses/${modelOf(process)}/execute`),
  createBrantleGeoprocessingBaseUrl: (process: ProcessAddress) => addressOf(process, '/geoprocesses/'),
  createInput,
  // Null is written as it is, so a file that isn't there still has its input in the request.
  createFileInput: (name: string, value: string | null, isInput = true) =>
    pathInput(name, 'File', value, isInput),
  createDirectoryInput: (name: string, value: string) => pathInput(name, 'Directory', value, true),
  createFeatureSetIn: inputOf('FeatureSet', writeFeatureSet),
  createDoubleInput: inputOf('Double', (value: number | string) => Number.parseFloat(String(value))),
  createIntegerInput: inputOf('Int', (value: number | string) => Number.parseInt(String(value), 10)),
  createStringInput: inputOf<string>('String'),
  createScalarInput: inputOf<unknown>('Scalar'),
  createDistanceUnitInput: inputOf<string>('DistanceUnitType'),
  createBoolInput: inputOf('Bool', (value: boolean) => (value ? 1 : 0)),
  createListOfStrings: inputOf('List', (texts: readonly string[]) => ({
    Items: texts.map((Value) => ({ Type: 'LUMEQ.String', Value })),
  })),
  createBoundaryInput,
};
