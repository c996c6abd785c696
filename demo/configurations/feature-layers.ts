import type { ConfigurationDocument } from '../../src/model/schema';
import { defaultCrs, otherCrses, serviceTitle } from '../wfs/descriptions';
import { featureNamespace, featurePrefix, featureTypes, geometryFieldName } from '../wfs/feature-types';
import { featureFormats, type WfsVersion } from '../wfs/formats';

type Entry = Extract<ConfigurationDocument['legends'][number]['entries'][number], { dataset: string }>;
type Source = Extract<ConfigurationDocument['featureSourceDescriptions'][number], { type: 'wfsFeatureType' }>;
type ServiceMetadata = NonNullable<ConfigurationDocument['servicesMetadata']>[number];

/** Metres of camera height. From higher up, the towns of a view would be thousands. */
const townsBelow = 100_000;

const dot = (color: string, radius: number) => ({
  fill: { color, opacity: 0.9 },
  stroke: { color: '#ffffff', width: 2, opacity: 1 },
  radius,
});

/** How each feature type is shown, and from which heights. */
const looks: Readonly<Record<string, Partial<Entry>>> = {
  countries: {
    visible: false,
    // Nearer than this, their outlines are too coarse for the base map.
    heightBounds: { lowerBound: 300_000 },
    style: {
      vector: { fill: { color: '#f2c14e', opacity: 0.25 }, stroke: { color: '#8a6a12', width: 1.5 } },
    },
  },
  borders: {
    heightBounds: { upperBound: 2_500_000 },
    style: { vector: { stroke: { color: '#7b4b94', width: 3, opacity: 0.6 } } },
  },
  places: { heightBounds: { upperBound: townsBelow }, style: { vector: dot('#0b6e99', 7) } },
  capitals: {
    heightBounds: { lowerBound: townsBelow, upperBound: 10_000_000 },
    style: { vector: dot('#b3261e', 6) },
  },
};

export const featureEntries = (): Entry[] =>
  featureTypes.map(({ name, title }) => ({ id: name, name: title, dataset: name, ...looks[name] }));

export const featureSources = (): Source[] =>
  featureTypes.map(({ name, geometryType, attributes }) => ({
    id: name,
    type: 'wfsFeatureType',
    service: 'features',
    typeName: { localName: name, namespace: featureNamespace },
    featurePrefix,
    geometryFieldName,
    geometryType,
    primaryKeyFieldName: 'id',
    featureTypeMetadata: { crudPermissions: {}, attributesMetadata: attributes },
  }));

/** What the service's capabilities say, so that a client need not ask. */
export function describeFeatureService(
  address: string,
  version: WfsVersion = '2.0.0',
): Extract<ServiceMetadata, { type: 'wfsServiceMetadata' }> {
  const formats = [...featureFormats.keys()];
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
