import type { Geometry as GeoJsonGeometry } from 'geojson';
import { InvalidArgument, isAbsent, isFunction } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { isUnsafeKey } from '../../kernel/objects';
import { atOnce, type Steps, type Turns } from '../../kernel/turns';
import { childrenOf, findInside, parseXml, throwIfException, type XmlElement } from '../../kernel/xml';
import type { CrsBase } from '../crs';
import { crsCodeOf } from '../crs-names';
import { Feature, type Properties } from '../feature';
import { EmptyGeometry } from '../geometry';
import { readEach } from './bad-features';
import { type Customizer, InternalToGeoJson, toInternalGeometry, type WrittenFeature } from './geojson';
import { type Dimension, dimensionOf, usualDimension } from './gml-dimension';
import { isGml, isGmlGeometry, readGmlGeometry } from './gml-geometry';

const logger = getLogger('InternalFactory');
const schemaInstance = 'http://www.w3.org/2001/XMLSchema-instance';

/** A feature as the document has it: values as texts, positions in the document's axis order. */
interface FeatureMember {
  readonly readGeometry: () => GeoJsonGeometry | undefined;
  readonly properties: Properties;
}

function rootOf(source: unknown): XmlElement | undefined {
  if (source instanceof Document) return source.documentElement;
  if (source instanceof Element) return source;
  if (typeof source !== 'string') throw new InvalidArgument('Invalid source provided');
  return parseXml(source);
}

/** A name that comes again makes its value a list. */
function add(properties: Properties, name: string, value: unknown): void {
  if (isUnsafeKey(name)) return;
  properties[name] = Object.hasOwn(properties, name) ? [properties[name], value].flat() : value;
}

/** A text, null for one that is declared missing, or a record of what is inside. */
function readValue(property: XmlElement): unknown {
  const first = property.firstElementChild;
  if (first === null) {
    const isNil = /^(true|1)$/.test(property.getAttributeNS(schemaInstance, 'nil') ?? '');
    return isNil ? null : property.textContent;
  }
  // Moments and measures come wrapped in elements of their own.
  if (isGml(first) && first.nextElementSibling === null) return readValue(first);
  const values: Properties = {};
  for (const child of childrenOf(property)) add(values, child.localName, readValue(child));
  return values;
}

/** The envelope of a collection or feature suggests the number of values for all inside it. */
const boundsDimension = ({ firstElementChild: bounds }: XmlElement, inherited: Dimension): Dimension =>
  bounds === null ? inherited : dimensionOf(bounds, inherited, false);

/** A geometry deeper inside, for features whose place is part of a record. */
function findGeometry(feature: XmlElement, dimension: Dimension): GeoJsonGeometry | undefined {
  const element = findInside(feature, isGmlGeometry);
  return element && readGmlGeometry(element, dimension);
}

function readFeature(feature: XmlElement, inherited: Dimension): FeatureMember {
  let dimension = inherited;
  const shapes: XmlElement[] = [];
  const properties: Properties = {};
  for (const property of childrenOf(feature)) {
    const content = property.firstElementChild;
    if (property.localName === 'boundedBy') {
      dimension = boundsDimension(property, inherited);
    } else if (content !== null && isGmlGeometry(content)) {
      shapes.push(content);
    } else add(properties, property.localName, readValue(property));
  }
  const readGeometry = (): GeoJsonGeometry | undefined => {
    for (const shape of shapes) {
      const geometry = readGmlGeometry(shape, dimension);
      if (geometry !== undefined) return geometry;
    }
    return findGeometry(feature, dimension);
  };
  return { readGeometry, properties };
}

const collections = new Set(['FeatureCollection', 'SimpleFeatureCollection', 'Tuple']);

/** The features of a collection, one or many to a member, and those of collections inside members. */
function* readCollection(collection: XmlElement, inherited: Dimension): Generator<FeatureMember> {
  let dimension = inherited;
  for (const property of childrenOf(collection)) {
    switch (property.localName) {
      case 'boundedBy':
        dimension = boundsDimension(property, inherited);
        break;
      case 'featureMember':
      case 'featureMembers':
      case 'member':
        for (const feature of childrenOf(property)) {
          if (collections.has(feature.localName)) yield* readCollection(feature, dimension);
          else yield readFeature(feature, dimension);
        }
        break;
      case 'truncatedResponse':
        for (const report of childrenOf(property)) throwIfException(report);
    }
  }
}

/** Some services answer in a CRS of their own choice: then this line tells why features are out of place. */
function warnOfOtherCrs(root: XmlElement, crs: CrsBase): void {
  const named = findInside(root, (each) => each.getAttribute('srsName'));
  const code = crsCodeOf(named?.getAttribute('srsName') ?? '');
  if (code.startsWith('EPSG:') && code !== crs.getCode()) {
    logger.warn(`The answer is in ${code}, but was asked for in ${crs.getCode()}`);
  }
}

/** The features of a collection, in document order. An exception report fails with its text. */
function* readFeatures(root: XmlElement | undefined, crs: CrsBase): Steps<Feature[]> {
  if (root === undefined) throw new Error('InvalidResponse: The answer is not valid XML');
  throwIfException(root);
  warnOfOtherCrs(root, crs);
  const features = yield* readEach(
    readCollection(root, usualDimension),
    ({ readGeometry, properties }) => {
      const geometry = readGeometry();
      if (geometry === undefined) {
        logger.warn('Geometry is not defined. Creating feature with empty geometry');
      }
      return new Feature(geometry ? toInternalGeometry(geometry, crs) : EmptyGeometry, properties);
    },
    ({ properties }) => new Feature(EmptyGeometry, properties),
  );
  // Any other document has no members either, and must not pass for an empty view.
  if (features.length === 0 && !root.localName.endsWith('Collection')) {
    throw new Error(`InvalidResponse: The answer holds ${root.localName} in place of features`);
  }
  return features;
}

/** Features in the given CRS, which must have the document's axis order, or what the customizer makes of them. */
export function WfsGml3ToInternalTranslator<R = Feature>(
  source: unknown,
  crs: CrsBase,
  customizer?: Customizer<Feature, R>,
): R[] {
  if (isAbsent(crs)) throw new InvalidArgument('crs cannot be null');
  const features = atOnce(readFeatures(rootOf(source), crs));
  return isFunction(customizer) ? features.map((feature) => customizer(feature)) : (features as R[]);
}

/** Characters up to which the browser's parser is done in about a frame. Most answers need no other to be loaded. */
const shortText = 65_536;

/** The same features of an answer of any size. */
export async function readGmlInTurns(turns: Turns, source: unknown, crs: CrsBase): Promise<Feature[]> {
  const root =
    typeof source === 'string' && source.length > shortText
      ? await turns.run((await import('../../kernel/xml-stream')).parseXmlInSteps(source))
      : rootOf(source);
  return turns.run(readFeatures(root, crs));
}

/** GeoJSON, longitude or easting first. The document is in degrees, latitude first, unless its CRS is given. */
export const WfsGml3ToGeoJsonTranslator = (
  source: unknown,
  crs: CrsBase = EmptyGeometry.getCRS(),
): WrittenFeature[] => InternalToGeoJson<WrittenFeature>(WfsGml3ToInternalTranslator(source, crs));
