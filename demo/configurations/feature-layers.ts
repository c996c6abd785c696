/*
 * Describes the feature service to a client: the legend entries with their styles, the sources
 * behind them, and the metadata of the service. All three are derived from the one list of feature
 * types, so a new type turns up in each of them. A type's name is the key throughout: it is the id
 * of the entry, of its dataset and of its source, and it selects the look. Small helpers build the
 * styles, partly as rules that pair a filter with a style.
 */
import type { ConfigurationDocument } from '../../src/model/schema';
import { defaultCrs, otherCrses, serviceTitle } from '../wfs/descriptions';
import {
  attributesAt,
  featureNamespace,
  featurePrefix,
  featureTypes,
  geometryFieldName,
} from '../wfs/feature-types';
import { featureFormats, type WfsVersion } from '../wfs/formats';

/**
 * Groups of entries have no dataset of their own, so this leaves the entries that show one.
 */
type Entry = Extract<ConfigurationDocument['legends'][number]['entries'][number], { dataset: string }>;
type Source = Extract<ConfigurationDocument['featureSourceDescriptions'][number], { type: 'wfsFeatureType' }>;
type ServiceMetadata = NonNullable<ConfigurationDocument['servicesMetadata']>[number];

/** Metres of camera height. From higher up, the towns of a view would be thousands. */
const townsBelow = 100_000;

/**
 * The white stroke sets a dot off from the map and from dots that it overlaps.
 */
export const dot = (color: string, radius: number) => ({
  fill: { color, opacity: 0.9 },
  stroke: { color: '#ffffff', width: 2, opacity: 1 },
  radius,
});

/**
 * The offset moves the text aside from a dot. The callers with dots pass one less than the radius,
 * such as 6 for a radius of 7; areas leave it at 0.
 */
const label = (color: string, offsetX = 0) => ({
  textStyle: { propertyName: 'name', style: { color, backgroundColor: '#ffffff', offsetX } },
});

/**
 * Compares a property with a literal. The literal is a text even for numbers, and "as const" keeps
 * the operators as the exact words that the schema's types ask for.
 */
const rule = <S>(
  name: string,
  operator: 'propertyIsGreaterThanOrEqualTo' | 'propertyIsEqualTo' | 'propertyIsNotEqualTo',
  value: string,
  style: S,
) => ({
  filter: {
    operator,
    operands: [
      { operator: 'valueReference' as const, value: name },
      { operator: 'literal' as const, value },
    ],
  },
  style,
});

/**
 * The ranges made with this are open upwards and therefore overlap. With the limits 10,000 and
 * 100,000, a town of 50,000 meets the rules for 0 and for 10,000. Only the first rule of
 * namedTowns holds the colours of the dot; the later ones hold just a radius and a label, so the
 * order from low to high matters.
 */
const atLeast = <S>(name: string, value: number, style: S) =>
  rule(name, 'propertyIsGreaterThanOrEqualTo', `${value}`, style);

/** A selected town keeps its label, and takes the colours of the default selection style. */
export const namedTowns = (color: string, [few, many]: readonly [number, number]) => ({
  primary: {
    entries: [
      atLeast('population', 0, { ...dot(color, 5), ...label(color, 4) }),
      atLeast('population', few, { radius: 7, ...label(color, 6) }),
      atLeast('population', many, { radius: 10, ...label(color, 9) }),
    ],
  },
  selection: { radius: 11, ...label(color, 10) },
});

/**
 * At a quarter of full opacity, the base map stays visible through the area.
 */
const country = (color: string) => ({
  fill: { color, opacity: 0.25 },
  stroke: { color: '#8a6a12', width: 1.5 },
  ...label('#5c4400'),
});

/** How each feature type is shown, and from which heights. */
const looks: Readonly<Record<string, Partial<Entry>>> = {
  countries: {
    visible: false,
    // Nearer than this, their outlines are too coarse for the base map.
    heightBounds: { lowerBound: 300_000 },
    style: {
      vector: {
        primary: {
          entries: [
            rule('name', 'propertyIsNotEqualTo', '', country('#f2c14e')),
            rule('name', 'propertyIsEqualTo', 'Poland', { fill: { color: '#2a9d8f' } }),
          ],
        },
      },
    },
  },
  borders: {
    heightBounds: { upperBound: 2_500_000 },
    style: {
      vector: {
        primary: {
          entries: [
            atLeast('length', 0, { stroke: { color: '#7b4b94', width: 2, opacity: 0.6 } }),
            atLeast('length', 400, { stroke: { width: 4 } }),
          ],
        },
      },
    },
  },
  places: {
    heightBounds: { upperBound: townsBelow },
    style: { vector: namedTowns('#0b6e99', [10_000, 100_000]) },
  },
  capitals: {
    heightBounds: { lowerBound: townsBelow, upperBound: 10_000_000 },
    // The base map names them already.
    style: { vector: dot('#b3261e', 6) },
  },
};

/**
 * The look is spread last, so it could replace the id or name as well. A type without a look adds
 * nothing and keeps the client's defaults.
 */
export const featureEntries = (): Entry[] =>
  featureTypes.map(({ name, title }) => ({ id: name, name: title, dataset: name, ...looks[name] }));

/**
 * The id equals the dataset of the entry above, and the dataset list of a document is made from
 * these ids. The empty crudPermissions list no permission to create, change or delete.
 */
export const featureSources = (address: string): Source[] =>
  featureTypes.map((type) => ({
    id: type.name,
    type: 'wfsFeatureType',
    service: 'features',
    typeName: { localName: type.name, namespace: featureNamespace },
    featurePrefix,
    geometryFieldName,
    geometryType: type.geometryType,
    primaryKeyFieldName: 'id',
    featureTypeMetadata: { crudPermissions: {}, attributesMetadata: attributesAt(type, address) },
  }));

/** What the service's capabilities say, so that a client need not ask. */
export function describeFeatureService(
  address: string,
  version: WfsVersion = '2.0.0',
): Extract<ServiceMetadata, { type: 'wfsServiceMetadata' }> {
  // The same formats are named twice below, for the operation as a whole and for each feature
  // type.
  const formats = [...featureFormats.keys()];
  // Shared by the two operations that are asked with GET and answer in XML. Features can be asked
  // for with GET or POST, while transactions take POST alone.
  const description = { endpoints: { get: address }, parameters: { formats: ['text/xml'] } };
  return {
    id: 'featuresMetadata',
    type: 'wfsServiceMetadata',
    version,
    serviceTitle,
    operationsMetadata: {
      getCapabilities: description,
      describeFeatureType: description,
      getFeature: { endpoints: { get: address, post: address }, parameters: { formats } },
      transaction: { endpoints: { post: address }, parameters: { formats: ['text/xml'] } },
    },
    featureTypes: featureTypes.map(({ name, title }) => ({
      name: { localName: name, namespace: featureNamespace },
      title,
      outputFormats: formats,
      defaultCrs,
      otherCrses,
    })),
  };
}
