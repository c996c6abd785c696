/*
 * Lists where layers and features come from and makes them available to the map, to searches and
 * to synchronization. A description points to a service by id and to a layer, table or feature
 * type within it, or builds on another description through its source. Legends and searchables do
 * not name descriptions but datasets, which are derived from them; synchronization names two
 * descriptions directly. The base address is needed here only for the addresses inside the
 * metadata, and datasets passes it on merely to obtain the ids and types.
 */
import type { Sample } from './document';
import { hydrantMetadata, parcelMetadata, placeMetadata } from './inspection';

/**
 * A WFS type is identified by namespace and local name together, so this must equal the namespace
 * that the service declares. featurePrefix is only a shorthand for it.
 */
const namespace = 'urn:webgis:harbour';

/**
 * The id chosen here is also the id of the dataset: "hydrants" becomes { id: 'hydrants', sources:
 * ['hydrants'] }. "weather" gets none, being a tileLayer, so a legend cannot name it.
 * "pillar-hydrants" and "hydrant-files" both rest on "hydrants" and need it to exist. The stored
 * hydrants have their own key, fid, and keep the key of the service, ref, as remoteId; the stored
 * parcels have no remoteId and take no part in synchronization.
 */
export const featureSourceDescriptions = (base: string): Sample['featureSourceDescriptions'] => [
  { id: 'base-map', type: 'slippyMapLayer', service: 'base-map' },
  { id: 'street-map', type: 'hereLayer', service: 'street-map', layerName: 'normal.day' },
  { id: 'satellite', type: 'bingMapsLayer', service: 'satellite', imagerySet: 'AerialWithLabels' },
  { id: 'land', type: 'wmsLayer', service: 'world-wms', layerName: 'land' },
  { id: 'borders', type: 'wmsLayer', service: 'world-wms', layerName: 'borders' },
  {
    id: 'places',
    type: 'wmsLayer',
    service: 'world-wms',
    layerName: 'places',
    featureTypeMetadata: placeMetadata,
  },
  { id: 'sea-chart', type: 'wmtsLayer', service: 'charts', layerName: 'sea-chart' },
  { id: 'aerial-photo', type: 'wmtsLayer', service: 'photos', layerName: 'aerial-photo' },
  {
    id: 'harbour-plan',
    type: 'qaptLayer',
    service: 'harbour-plan',
    legendEntries: [
      { Id: 12, LegendId: 3 },
      { Id: 14, LegendId: 3 },
    ],
  },
  { id: 'cranes', type: 'fennicLayer', service: 'cranes', layerName: 'cranes' },
  { id: 'seabed', type: 'korrindLayer', service: 'seabed', layerName: 'seabed' },
  { id: 'weather', type: 'tileLayer', service: 'charts', layerName: 'weather' },

  {
    id: 'hydrants',
    type: 'wfsFeatureType',
    service: 'harbour-wfs',
    typeName: { namespace, localName: 'hydrants' },
    featurePrefix: 'harbour',
    geometryFieldName: 'geometry',
    primaryKeyFieldName: 'ref',
    geometryType: 'Point',
    featureTypeMetadata: hydrantMetadata(base),
  },
  {
    id: 'parcels',
    type: 'wfsFeatureType',
    service: 'harbour-wfs',
    typeName: { namespace, localName: 'parcels' },
    featurePrefix: 'harbour',
    geometryFieldName: 'geometry',
    primaryKeyFieldName: 'code',
    geometryType: 'MultiPolygon',
    featureTypeMetadata: parcelMetadata,
  },
  {
    id: 'roads',
    type: 'wfsFeatureType',
    service: 'harbour-wfs',
    typeName: { namespace, localName: 'roads' },
    featurePrefix: 'harbour',
    geometryFieldName: 'geometry',
    primaryKeyFieldName: 'name',
    geometryType: 'MultiLineString',
  },
  {
    id: 'pillar-hydrants',
    type: 'query',
    source: 'hydrants',
    filter: {
      operator: 'propertyIsEqualTo',
      operands: [
        { operator: 'valueReference', value: 'kind' },
        { operator: 'literal', value: 'pillar' },
      ],
    },
  },
  {
    id: 'hydrant-files',
    type: 'blob',
    name: 'hydrant-files',
    source: 'hydrants',
    featureTypeMetadata: {
      crudPermissions: { isCreatePermitted: true },
      attributesMetadata: {
        report: { type: 'attachment', title: 'Report', serviceUrl: `${base}/files` },
      },
    },
  },

  { id: 'offline-map', type: 'dbTileLayer', service: 'stored-tiles', layerName: 'base' },
  {
    id: 'stored-hydrants',
    type: 'dbFeatureType',
    service: 'stored-layers',
    tableName: 'hydrants',
    geometryColumnName: 'geom',
    geometryType: 'Point',
    primaryKeyFieldName: 'fid',
    remoteId: 'ref',
    featureTypeMetadata: hydrantMetadata(base),
  },
  {
    id: 'stored-parcels',
    type: 'dbFeatureType',
    service: 'stored-package',
    tableName: 'parcels',
    geometryColumnName: 'geom',
    geometryType: 'MultiPolygon',
    primaryKeyFieldName: 'fid',
    featureTypeMetadata: parcelMetadata,
  },

  {
    id: 'berths',
    type: 'qaptFeatureClass',
    service: 'harbour-plan',
    sourceItemId: '17',
    geometryAttributeName: 'SHAPE',
    resultType: 'KIND',
  },
  { id: 'addresses', type: 'searchBackendDataset', service: 'search', backendDatasetId: 'addresses' },
  { id: 'aerial-images', type: 'calveraCatalogDataset', service: 'image-catalog' },
];

/** Every source that the map or a search can read is a dataset of its own, under the same id. */
export const datasets = (base: string): Sample['datasets'] => [
  ...featureSourceDescriptions(base)
    .filter(({ type }) => type !== 'tileLayer')
    .map(({ id }) => ({ id, sources: [id] })),
  {
    id: 'all-hydrants',
    description: 'The hydrants of the service and those stored on the device',
    sources: ['hydrants', 'stored-hydrants'],
  },
];

/**
 * The ids are what a workspace lists under searchables and activeSearches, while dataset has to be
 * an id that datasets yields. The entries differ on purpose in what they leave out: anyTextSupport
 * is false, absent or true, and anyTextProperties appears only for the hydrants. Its names, ref
 * and kind, are attributes from hydrantMetadata and have to follow a renaming there.
 */
export const searchables: Sample['searchables'] = [
  {
    id: 'hydrants',
    name: 'Hydrants',
    dataset: 'hydrants',
    anyTextSupport: false,
    anyTextProperties: ['ref', 'kind'],
  },
  { id: 'stored-hydrants', name: 'Stored hydrants', dataset: 'stored-hydrants', anyTextProperties: ['ref'] },
  { id: 'berths', name: 'Berths', dataset: 'berths' },
  { id: 'addresses', name: 'Addresses', dataset: 'addresses', anyTextSupport: true },
  { id: 'aerial-images', name: 'Aerial images', dataset: 'aerial-images', anyTextSupport: true },
];

/**
 * Both ends are ids of source descriptions, not of datasets. The bbox holds texts, since the
 * schema refuses numbers there, in the order west, south, east, north: longitudes 18.5 to 18.7 and
 * latitudes 54.3 to 54.4, around the centre of the "harbour" camera position.
 */
export const synchronization: Sample['synchronization'] = [
  {
    id: 'hydrants',
    localFsd: 'stored-hydrants',
    remoteFsd: 'hydrants',
    service: 'synchronization',
    mode: 'continuous',
    options: { outputCrs: 'EPSG:4326', bbox: ['18.5', '54.3', '18.7', '54.4'] },
  },
];
