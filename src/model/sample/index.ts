import { SCHEMA_V10 } from '../document/schema-versions';
import { featureTypes, layersMetadata, operationsMetadata, servicesMetadata } from './capabilities';
import type { Sample } from './document';
import { legends } from './legends';
import { cameraPositions, crses, mapCompositions, workspaces } from './maps';
import { services } from './services';
import { datasets, featureSourceDescriptions, searchables, synchronization } from './sources';
import { featureStyles, filters, staticVectorStyles } from './styles';

/**
 * A whole configuration that uses every kind of record, for tests and for the demo.
 *
 * The workspace that opens first, "world", shows only what the demo serves: base map tiles and a WMS. The second,
 * "harbour", holds all else. The stored databases are `layers.gpkg` and `tiles.gpkg` in the device's data directory.
 *
 * @param base the address under which all its services stand, without a final "/"
 */
export const sampleConfiguration = (base: string): Sample =>
  // Whoever loads a document may write into its records.
  structuredClone({
    schema: SCHEMA_V10,
    appName: 'Harbour inspection',
    startingWorkspaceId: 'world',
    workspaces,
    mapCompositions: mapCompositions(base),
    cameraPositions,
    legends,
    datasets: datasets(base),
    featureSourceDescriptions: featureSourceDescriptions(base),
    services: services(base),
    servicesMetadata: servicesMetadata(base),
    operationsMetadata: operationsMetadata(base),
    layersMetadata,
    featureTypes,
    crses,
    filters,
    staticVectorStyles,
    featureStyles,
    searchables,
    synchronization,
    clientConfiguration: 'field-client',
    configurations: [
      {
        id: 'field-client',
        useProxy: false,
        systemOfMeasurement: 'metric',
        mapConfiguration: { id: 'field-map', minHeight: 200, maxHeight: 300_000_000 },
        cameraDevice: { quality: 60 },
      },
    ],
    applicationApiCustomConfigurationId: 'script',
    customConfigurations: [
      { id: 'script', properties: { greeting: 'Good morning', reportTo: 'harbour office' } },
    ],
  });
