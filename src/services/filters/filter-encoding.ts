/*
 * Turns a filter tree into the XML of an OGC `Filter` element, in encoding 1.1.0 or 2.0.0.
 * `encodeFilter` picks the dialect and joins it with the geometry field and a GML writer into one
 * context. `encodeOperator` then looks the operator up in a table and lets the content function
 * found there write the operands. "And" and "Or" lead back to `encodeOperator`, so the recursion
 * ends at comparisons, ranges, boxes and geometries. The whole walk shares one GML writer, because
 * that writer counts the ids of geometries.
 */
import { checkIfIsString, checkThat, isObject } from '../../kernel/checks';
import { rowOf } from '../../kernel/factories';
import { escapeXml } from '../../kernel/xml';
import {
  comparedBy,
  type FilterAsset,
  type FilterNode,
  type GeometryRecord,
  type LeafOperator,
  leafValues,
} from '../../model/filters/filter-tree';
import { boxOf } from './filter-geometries';
import { createGmlWriter, type GmlVersion, type GmlWriter } from './gml-writing';
import { type Attributes, declaration, element } from './xml-writing';

/** What differs between the versions of OGC's filter encoding. */
const dialects = {
  '1.1.0': {
    prefix: 'ogc',
    namespace: 'http://www.opengis.net/ogc',
    property: 'PropertyName',
    gmlPrefix: '',
  },
  '2.0.0': {
    prefix: 'fes',
    namespace: 'http://www.opengis.net/fes/2.0',
    property: 'ValueReference',
    gmlPrefix: 'gml',
  },
};
type Dialect = (typeof dialects)[keyof typeof dialects];

export interface FilterEncoding {
  /**
   * A key of `dialects`, "1.1.0" or "2.0.0"; the type is a plain string, so it is only looked up
   * at run time.
   */
  readonly fesVersion: string;
  /** Of boxes and geometries; 3.1.1 unless given. */
  readonly gmlVersion?: GmlVersion | undefined;
  /** The feature type's geometry property: boxes and geometries do not name it themselves. */
  readonly geometryFieldName?: string | undefined;
  /** Further declarations, by prefix. */
  readonly namespaces?: Readonly<Record<string, string>> | undefined;
}

type Context = Dialect & Pick<FilterEncoding, 'geometryFieldName'> & { readonly gml: GmlWriter };
type Operands = readonly FilterNode[];

/**
 * Finds the value by its operator and not by its position, so the operands may come in any order.
 * A value that is no string is refused, while an empty one passes.
 */
function textOf(operands: Operands, kind: LeafOperator): string {
  const text = comparedBy(operands)[kind];
  checkThat(typeof text === 'string', `Expected operands to have operator ${kind}`);
  return text;
}

/**
 * Takes the first literal only, and it has to be an object: a box or a geometry, never text.
 */
function placeOf(operands: Operands): object {
  const [place] = leafValues(operands, 'literal');
  checkThat(isObject(place), 'Expected operands to have operator literal');
  return place;
}

/**
 * Text of nothing but blanks becomes an empty element. Other text keeps its outer blanks, since
 * the trimmed form is only compared and not written.
 */
const textElement = ({ prefix }: Context, name: string, text: string): string =>
  element(`${prefix}:${name}`, {}, text.trim() === '' ? '' : escapeXml(text));

const property = (operands: Operands, context: Context): string =>
  textElement(context, context.property, textOf(operands, 'valueReference'));

/**
 * Only boxes and geometries need the field name, so a filter without them can be encoded when none
 * is given.
 */
function geometryProperty(context: Context): string {
  checkIfIsString('geometryFieldName', context.geometryFieldName);
  return textElement(context, context.property, context.geometryFieldName);
}

type Content = (operands: Operands, context: Context) => string;

const comparison: Content = (operands, context) =>
  property(operands, context) + textElement(context, 'Literal', textOf(operands, 'literal'));

/** Wildcards keep their meaning. A backslash that escapes none stands for itself: at the end it would take the "*". */
const beginning: Content = (operands, context) => {
  // The pattern takes a backslash together with a following "*", "?" or backslash, and padding to
  // two characters changes only a lone one. So `a\*` keeps its escape, while `a\b` becomes `a\\b`
  // before the final "*" is added.
  const pattern = textOf(operands, 'literal').replace(/\\[*?\\]?/g, (escaped) => escaped.padEnd(2, '\\'));
  return property(operands, context) + textElement(context, 'Literal', `${pattern}*`);
};

const range: Content = (operands, context) => {
  const boundary = (name: string, kind: LeafOperator) =>
    element(`${context.prefix}:${name}`, {}, textElement(context, 'Literal', textOf(operands, kind)));
  return (
    property(operands, context) +
    boundary('LowerBoundary', 'lowerBoundary') +
    boundary('UpperBoundary', 'upperBoundary')
  );
};

const envelope: Content = (operands, context) => {
  // The box stands in the axis order of its CRS and is not swapped here: [10, 50, 11, 51] gives
  // the corners "10 50" and "11 51".
  const { box, crsCode } = boxOf(placeOf(operands));
  const { gmlPrefix, gml } = context;
  // Without a GML prefix the envelope declares GML as the default namespace on itself. That
  // reaches only the envelope and its corners, as the filter's own elements carry a prefix.
  const inGml = (name: string) => (gmlPrefix ? `${gmlPrefix}:${name}` : name);
  return (
    geometryProperty(context) +
    element(
      inGml('Envelope'),
      { ...declaration(gmlPrefix, gml.namespace), srsName: crsCode },
      element(inGml('lowerCorner'), {}, box.slice(0, 2).join(' ')),
      element(inGml('upperCorner'), {}, box.slice(2).join(' ')),
    )
  );
};

const geometry: Content = (operands, context) =>
  geometryProperty(context) + context.gml.writeGeometry(placeOf(operands) as GeometryRecord);

const filters: Content = (operands, context) =>
  operands.map((operand) => encodeOperator(operand as FilterAsset, context)).join('');

/** Servers nest the SQL of a long list item by item: they refuse it or, worse, find nothing. */
const alternatives: Content = (operands, context) => {
  // Up to eight operands stay in one flat "Or". Beyond that each half becomes an "Or" of its own
  // and is split again if still too long: 20 operands become two of 10, then four of 5, so the
  // depth grows only with the logarithm of the length.
  if (operands.length <= 8) return filters(operands, context);
  const middle = operands.length >> 1;
  return [operands.slice(0, middle), operands.slice(middle)]
    .map((half) => encodeOperator({ operator: 'or', operands: half } as FilterAsset, context))
    .join('');
};

/**
 * Element name, writer of the content and fixed attributes for each operator; the `Record` type
 * makes the compiler ask for a row when an operator is added. The attributes of `propertyIsLike`
 * must agree with the "*" and the backslashes that `beginning` writes.
 */
const operators: Readonly<Record<FilterAsset['operator'], readonly [string, Content, Attributes?]>> = {
  propertyIsEqualTo: ['PropertyIsEqualTo', comparison],
  propertyIsNotEqualTo: ['PropertyIsNotEqualTo', comparison],
  propertyIsLessThan: ['PropertyIsLessThan', comparison],
  propertyIsLessThanOrEqualTo: ['PropertyIsLessThanOrEqualTo', comparison],
  propertyIsGreaterThan: ['PropertyIsGreaterThan', comparison],
  propertyIsGreaterThanOrEqualTo: ['PropertyIsGreaterThanOrEqualTo', comparison],
  propertyIsLike: ['PropertyIsLike', beginning, { wildCard: '*', singleChar: '?', escapeChar: '\\' }],
  propertyIsBetween: ['PropertyIsBetween', range],
  bbox: ['BBOX', envelope],
  intersects: ['Intersects', geometry],
  and: ['And', filters],
  or: ['Or', alternatives],
};

function encodeOperator({ operator, operands }: FilterAsset, context: Context): string {
  const [name, content, attributes] = rowOf(operators, operator);
  checkThat(Array.isArray(operands), 'Expected operands to not be a null');
  // Some servers refuse an "And" or "Or" of one.
  if ((operator === 'and' || operator === 'or') && operands.length === 1) return filters(operands, context);
  // The prefix is bound again on each operator element, so each can be read without its
  // surrounding `Filter`.
  const { prefix, namespace } = context;
  return element(
    `${prefix}:${name}`,
    { ...declaration(prefix, namespace), ...attributes },
    content(operands, context),
  );
}

/**
 * Gives a caller the same binding that `encodeFilter` declares, such as `xmlns:fes` for "2.0.0".
 */
export function filterDeclarationOf(fesVersion: string): Attributes {
  const { prefix, namespace } = rowOf(dialects, fesVersion);
  return declaration(prefix, namespace);
}

/** The filter as the `Filter` element of a request, its coordinates as they stand. */
export function encodeFilter(
  filter: FilterAsset,
  { fesVersion, gmlVersion, geometryFieldName, namespaces = {} }: FilterEncoding,
  gml = createGmlWriter(gmlVersion),
): string {
  const dialect = rowOf(dialects, fesVersion);
  if (!isObject(filter)) throw new Error('Expected filter to not be a null');
  // The dialect comes last, so its namespace wins when a given one uses the same prefix.
  const declarations = [...Object.entries(namespaces), [dialect.prefix, dialect.namespace] as const].map(
    ([prefix, namespace]) => declaration(prefix, namespace),
  );
  // A caller that puts several filters into one document can pass one GML writer to all of them,
  // so that the ids run on instead of starting over at "g1".
  return element(
    `${dialect.prefix}:Filter`,
    Object.assign({}, ...declarations),
    encodeOperator(filter, { ...dialect, geometryFieldName, gml }),
  );
}
