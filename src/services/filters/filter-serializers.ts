/*
 * Each serializer is bound to one dialect by `serializerOf`, which checks the filter and picks
 * `writeBox` or `writeLike` by its operator. Both build the inner elements first and wrap them in
 * a `Filter` that carries the namespace declaration. The dialects differ in the name of the
 * property element and in the prefixes, which are chosen separately for boxes, texts and GML.
 */
import { checkThat, isObject } from '../../kernel/checks';
import { escapeXml } from '../../kernel/xml';
import { comparedBy, type FilterAsset, leafValues } from '../../model/filters/filter-tree';
import { boxOf } from './filter-geometries';
import { declaration, element } from './xml-writing';

/**
 * A box or the beginning of a text as a filter document with each namespace declared once, for editions that write
 * requests of their own. What the map itself sends is written by `encodeFilter`.
 */

export interface FilterSerializer {
  serialize(filter: FilterAsset, geometryFieldName?: string): string;
}

interface Dialect {
  readonly namespace: string;
  readonly property: string;
  /** An empty one stands for the default namespace. */
  readonly prefixes: { readonly box: string; readonly like: string; readonly gml: string };
}

/**
 * Fixes the prefix first, so that the function it returns can name many elements: "fes" and "BBOX"
 * give "fes:BBOX", an empty prefix gives "BBOX".
 */
const inSpace = (prefix: string) => (name: string) => (prefix ? `${prefix}:${name}` : name);

function writeBox(
  { operands }: FilterAsset,
  field: string,
  { namespace, property, prefixes }: Dialect,
): string {
  const { box, crsCode } = boxOf(leafValues(operands, 'literal')[0]);
  const [own, gml] = [inSpace(prefixes.box), inSpace(prefixes.gml)];
  const envelope = element(
    gml('Envelope'),
    { ...declaration(prefixes.gml, 'http://www.opengis.net/gml'), srsName: crsCode },
    element(gml('lowerCorner'), {}, box.slice(0, 2).join(' ')),
    element(gml('upperCorner'), {}, box.slice(2).join(' ')),
  );
  // The property has to stand before the envelope, and the field name is escaped because `element`
  // takes its content as finished XML.
  const operator = element(own('BBOX'), {}, element(own(property), {}, escapeXml(field)), envelope);
  return element(own('Filter'), declaration(prefixes.box, namespace), operator);
}

/**
 * Only the property and the literal are written, each found by its operator; the "*" added after
 * the literal makes it match as a beginning.
 */
function writeLike({ operands }: FilterAsset, { namespace, property, prefixes }: Dialect): string {
  const { valueReference, literal } = comparedBy(operands);
  checkThat(
    typeof valueReference === 'string' && typeof literal === 'string',
    'Expected operands to have a valueReference and a literal',
  );
  const own = inSpace(prefixes.like);
  const operator = element(
    own('PropertyIsLike'),
    { wildCard: '*', singleChar: '?', escapeChar: '\\' },
    element(own(property), {}, escapeXml(valueReference)),
    element(own('Literal'), {}, `${escapeXml(literal)}*`),
  );
  return element(own('Filter'), declaration(prefixes.like, namespace), operator);
}

const serializerOf = (dialect: Dialect): FilterSerializer => ({
  serialize(filter, geometryFieldName = '') {
    // Null is told apart from other values that are no object, as it has a message of its own.
    if (filter === null) throw new Error('ArgumentNull: filter is null.');
    checkThat(isObject(filter), 'Invalid filter provided.');
    // Lower case makes "BBOX" and "bbox" equal; a missing operator gives undefined and ends at the
    // last error.
    const operator = filter.operator?.toLowerCase();
    if (operator === 'bbox') return writeBox(filter, geometryFieldName, dialect);
    if (operator === 'propertyislike') return writeLike(filter, dialect);
    throw new Error('Unsupported filter type provided');
  },
});

/**
 * In a box the default namespace belongs to the GML envelope, so the filter's elements need the
 * "ogc" prefix. A text has no GML in it, so there the filter takes the default namespace itself.
 */
export const wfs110FilterSerializer = serializerOf({
  namespace: 'http://www.opengis.net/ogc',
  property: 'PropertyName',
  prefixes: { box: 'ogc', like: '', gml: '' },
});

export const wfs200FilterSerializer = serializerOf({
  namespace: 'http://www.opengis.net/fes/2.0',
  property: 'ValueReference',
  prefixes: { box: 'fes', like: 'fes', gml: 'gml' },
});
