/*
 * Writes GetFeature requests for WFS 1.1.0 and 2.0.0, either as the query of an address or as an
 * XML document to POST. Both ways look up the version's dialect first, so an unsupported version
 * fails before any option is read. The naming helpers are shared with the transaction documents,
 * which keeps prefixes and namespace bindings alike in reading and writing.
 */
import { checkIfIsObject, checkThat, isObject } from '../../kernel/checks';
import { rowOf } from '../../kernel/factories';
import type { HttpRequest } from '../../kernel/http';
import { type FilterAsset, leafValues } from '../../model/filters/filter-tree';
import { encodeFilter, type FilterEncoding } from '../filters/filter-encoding';
import { boxOf } from '../filters/filter-geometries';
import { type Attributes, checkPrefix, declaration, element } from '../filters/xml-writing';

/** What differs between the versions of WFS. */
const dialects = {
  '1.1.0': {
    namespace: 'http://www.opengis.net/wfs',
    schema: 'http://schemas.opengis.net/wfs/1.1.0/wfs.xsd',
    keys: { typeName: 'TYPENAME', namespace: 'NAMESPACE', limit: 'maxFeatures' },
    attributes: { typeName: 'typeName', limit: 'maxFeatures' },
    bindingSign: '=',
    noTypeName: 'Invalid typeNames  provided.',
  },
  '2.0.0': {
    namespace: 'http://www.opengis.net/wfs/2.0',
    schema: 'http://schemas.opengis.net/wfs/2.0/wfs.xsd',
    keys: { typeName: 'TYPENAMES', namespace: 'NAMESPACES', limit: 'COUNT' },
    attributes: { typeName: 'typeNames', limit: 'count' },
    bindingSign: ',',
    noTypeName: 'Invalid typeNames provided.',
  },
};

/** How requests name a feature type and its geometry. */
export interface FeatureTypeNaming extends Omit<FilterEncoding, 'fesVersion'> {
  /** The local name. */
  readonly typeName: string;
  /**
   * An empty prefix counts as none.
   */
  readonly featurePrefix?: string | undefined;
  readonly namespace?: string | undefined;
}

export interface GetFeatureOptions extends FeatureTypeNaming {
  /**
   * It only labels the request: no coordinates are transformed here to match it.
   */
  readonly srsName: string;
  /**
   * A GET fails without it, whereas a POST writes an empty attribute.
   */
  readonly outputFormat?: string | undefined;
  /**
   * Zero is a limit and is sent; only a missing value leaves the limit out.
   */
  readonly maxFeatures?: number | undefined;
  /** Its coordinates are written as they stand. */
  readonly filter?: FilterAsset | undefined;
}

/**
 * Prefix "t" and type "roads" give "t:roads". The prefix must be bound in the same request, which
 * bindingOf does for documents and the namespace key for queries.
 */
export function qualifiedName({ featurePrefix, typeName }: FeatureTypeNaming): string {
  if (!featurePrefix) return typeName;
  checkPrefix(featurePrefix);
  return `${featurePrefix}:${typeName}`;
}

/** Binds the prefix of the qualified name, where the namespace is known. */
export const bindingOf = ({ featurePrefix, namespace }: FeatureTypeNaming): Attributes =>
  namespace ? declaration(featurePrefix, namespace) : {};

/** Tells on a document's root by which schema it is written. */
export function schemaOf(version: string): Attributes {
  const { namespace, schema } = rowOf(dialects, version);
  return {
    'xmlns:xsi': 'http://www.w3.org/2001/XMLSchema-instance',
    'xsi:schemaLocation': `${namespace} ${schema}`,
  };
}

export const wfsNamespaceOf = (version: string): string => rowOf(dialects, version).namespace;

/**
 * The charset in the header must match the encoding in which the text is sent.
 */
export const postDocument = (address: string, document: string): HttpRequest => ({
  path: address,
  method: 'POST',
  entity: document,
  headers: { 'Content-Type': 'text/xml; charset=utf-8' },
});

/** A box alone has a key of its own. */
function selection(filter: FilterAsset, encoding: FilterEncoding): [key: string, value: string] {
  // The operator is compared without regard to case. Any other filter, even one that merely
  // contains a box, travels as an encoded document.
  if (filter.operator?.toLowerCase() !== 'bbox') return ['Filter', encodeFilter(filter, encoding)];
  const { box, crsCode } = boxOf(leafValues(filter.operands, 'literal')[0]);
  // join() puts commas between the parts: [10, 50, 11, 51] with EPSG:4326 gives
  // "10,50,11,51,EPSG:4326". The geometry field's name has no place in this form.
  return ['BBOX', [...box, crsCode].join()];
}

/** GetFeature as the query of an address. */
export function getFeatureQuery(version: string, options: GetFeatureOptions): string {
  const { keys, bindingSign, noTypeName } = rowOf(dialects, version);
  checkIfIsObject('options', options);
  const { typeName, featurePrefix, namespace, filter, outputFormat, srsName, maxFeatures } = options;
  checkThat(typeof typeName === 'string', noTypeName);
  // Unlike the POST, this form cannot do without a filter.
  checkThat(isObject(filter), 'Invalid filter provided.');
  checkThat(typeof outputFormat === 'string', 'Invalid outputFormat provided.');
  checkThat(typeof srsName === 'string', 'Invalid srsName provided.');
  // For prefix "t" and namespace "urn:t" this is "t=urn:t" in 1.1.0 and "t,urn:t" in 2.0.0.
  // Without a namespace the result goes unused, as the pair below is dropped.
  const binding = featurePrefix ? featurePrefix + bindingSign + namespace : namespace;
  const pairs = [
    ['VERSION', version],
    ['SERVICE', 'WFS'],
    ['REQUEST', 'GetFeature'],
    [keys.typeName, qualifiedName(options)],
    [keys.namespace, namespace ? `xmlns(${binding})` : undefined],
    ['OUTPUTFORMAT', outputFormat],
    ['SRSName', srsName],
    [keys.limit, typeof maxFeatures === 'number' ? maxFeatures : undefined],
    selection(filter, { ...options, fesVersion: version }),
  ] as const;
  // Undefined values drop the whole pair, while 0 and empty texts stay. Only values are escaped;
  // the keys are constants that need none.
  return pairs
    .flatMap(([key, value]) => (value === undefined ? [] : [`${key}=${encodeURIComponent(value)}`]))
    .join('&');
}

/** GetFeature as the document of a POST. Its texts go without the blanks around them. */
export function getFeatureDocument(version: string, options: GetFeatureOptions): string {
  const dialect = rowOf(dialects, version);
  checkThat(isObject(options), 'options must be an object');
  const { typeName, filter, gmlVersion, geometryFieldName, srsName } = options;
  checkThat(typeof typeName === 'string', 'typeName must be a string');
  checkThat(typeof srsName === 'string', 'srsName must be a string');
  // Without a filter the query element stays empty and so asks for every feature, up to the limit
  // if one is given.
  const query = element(
    'wfs:Query',
    {
      [dialect.attributes.typeName]: qualifiedName(options),
      srsName,
      ...bindingOf(options),
    },
    filter ? encodeFilter(filter, { fesVersion: version, gmlVersion, geometryFieldName }) : '',
  );
  // An undefined limit is left out by the element writer, while an undefined format becomes an
  // empty attribute.
  const attributes = {
    'xmlns:wfs': dialect.namespace,
    service: 'WFS',
    version,
    outputFormat: options.outputFormat ?? '',
    ...schemaOf(version),
    [dialect.attributes.limit]: options.maxFeatures ?? undefined,
  };
  // Each run of text after a ">" is trimmed, so "> Long road <" becomes ">Long road<", literals of
  // the filter included. This relies on ">" being escaped inside attribute values, since a bare
  // one there would be taken for the end of a tag.
  return element('wfs:GetFeature', attributes, query).replace(/>([^<]+)/g, (_, text) => `>${text.trim()}`);
}
