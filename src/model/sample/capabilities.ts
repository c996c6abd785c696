/*
 * Holds what the sample's services, layers and feature types say of themselves, as plain records.
 * Services point to their root layer, operations and grids, some inline and some by an id that a
 * list further down defines, so an id has to be changed in both places. The functions take the
 * base address and append paths such as `/wms` to it, so it must come without a slash at its end.
 * Grids are computed from a number of levels, counted from 0: 17 levels give the identifiers 0 to
 * 16.
 */
import type { Sample } from './document';

/**
 * Picks one member of the metadata union by its `type`, so that a helper can be typed by the exact
 * record it contributes to.
 */
type Metadata<Type> = Extract<Sample['servicesMetadata'][number], { type: Type }>;

const mapCrses = ['EPSG:3857', 'EPSG:4326', 'EPSG:2180'];
/**
 * The namespace of the harbour feature names. The service metadata and the separate feature type
 * both use it, since a qualified name only matches when namespace and local name are the same.
 */
const harbour = 'urn:webgis:harbour';
/**
 * Stands both for what the `getFeature` operation offers and for the output of the single feature
 * types, so the two can't drift apart.
 */
const featureFormats = ['text/xml; subtype=gml/3.1.1', 'application/json'];

/**
 * Half the width of the square EPSG:3857 world in metres, so the grid's top left corner is
 * (-halfWorld, halfWorld). It has to agree with the scale denominator at level 0: with the
 * standard WMTS pixel of 0.28 mm, 559082264.0287178 × 0.00028 × 256 gives about 40075016.69
 * metres, which is twice this value. If only one of them changed, tiles would be placed wrongly.
 */
const halfWorld = 20037508.342789244;

/** The grid that web maps share: the world is one tile of 256 pixels at level 0, four at level 1, and so on. */
export const webMercatorGrid = (
  id: string,
  levels: number,
): Metadata<'wmtsServiceMetadata'>['tileMatrixSets'][number] => ({
  id,
  supportedCRS: 'EPSG:3857',
  googleMapsCompatible: true,
  tileMatrices: Array.from({ length: levels }, (_, level) => ({
    identifier: String(level),
    tileWidth: 256,
    tileHeight: 256,
    matrixWidth: 2 ** level,
    matrixHeight: 2 ** level,
    scaleDenominator: 559082264.0287178 / 2 ** level,
    topLeftCorner: [-halfWorld, halfWorld],
  })),
});

/** What the services say of themselves, kept with the configuration so that no service needs to be asked. */
export const servicesMetadata = (base: string): Sample['servicesMetadata'] => [
  {
    id: 'world-wms',
    type: 'wmsServiceMetadata',
    serviceTitle: 'Countries and places',
    version: '1.3.0',
    operationsMetadata: {
      getCapabilities: 'world-wms-capabilities',
      getMap: { endpoints: { get: `${base}/wms` }, parameters: { formats: ['image/png', 'image/jpeg'] } },
      getFeatureInfo: {
        endpoints: { get: `${base}/wms` },
        parameters: { formats: ['application/json', 'text/xml'] },
      },
    },
    rootLayer: 'world-wms-layers',
  },
  {
    id: 'harbour-wfs',
    type: 'wfsServiceMetadata',
    serviceTitle: 'Harbour features',
    version: '1.1.0',
    operationsMetadata: {
      getCapabilities: { endpoints: { get: `${base}/wfs` } },
      describeFeatureType: { endpoints: { get: `${base}/wfs` } },
      getFeature: {
        endpoints: { get: `${base}/wfs`, post: `${base}/wfs` },
        parameters: { formats: featureFormats },
      },
      transaction: { endpoints: { post: `${base}/wfs` } },
    },
    featureTypes: ['hydrants', 'parcels', 'roads'].map((localName) => ({
      name: { namespace: harbour, localName },
      title: `${localName[0]?.toUpperCase()}${localName.slice(1)}`,
      outputFormats: featureFormats,
      defaultCrs: 'EPSG:4326',
      otherCrses: ['EPSG:3857', 'EPSG:2180'],
    })),
  },
  {
    id: 'charts',
    type: 'wmtsServiceMetadata',
    serviceTitle: 'Sea charts',
    version: '1.0.0',
    operationsMetadata: {
      getCapabilities: { endpoints: { get: `${base}/wmts/charts` } },
      getTile: { endpoints: { get: `${base}/wmts/charts` }, parameters: { formats: ['image/png'] } },
    },
    rootLayer: 'charts-layers',
    tileMatrixSets: [webMercatorGrid('charts-grid', 17)],
  },
  {
    id: 'photos',
    type: 'wmtsServiceMetadata',
    serviceTitle: 'Aerial photos',
    version: '1.0.0',
    operationsMetadata: {
      getCapabilities: { endpoints: { get: `${base}/wmts/photos` } },
      getTile: { endpoints: { get: `${base}/wmts/photos` }, parameters: { formats: ['image/jpeg'] } },
    },
    rootLayer: {
      layers: [
        {
          name: 'aerial-photo',
          title: 'Aerial photo',
          crs: ['EPSG:3857'],
          formats: ['image/jpeg'],
          styles: ['default'],
          tileMatrixSetLinks: [{ tileMatrixSetId: 'photos-grid', supportedCRS: 'EPSG:3857' }],
        },
      ],
    },
    tileMatrixSets: [webMercatorGrid('photos-grid', 20)],
  },
  {
    id: 'harbour-plan',
    type: 'qaptServiceMetadata',
    rootLayer: { title: 'Harbour plan', name: 'harbour', crs: mapCrses, layers: ['harbour-plan-legend'] },
  },
  {
    id: 'stored-layers',
    type: 'dbServiceMetadata',
    // The first of the systems is the one that the table is stored in.
    tables: ['hydrants', 'parcels', 'roads'].map((name) => ({
      name,
      supportedCrses: ['EPSG:4326', 'EPSG:3857', 'EPSG:2180'],
    })),
  },
  {
    id: 'stored-package',
    type: 'gpkgServiceMetadata',
    contents: ['hydrants', 'parcels', 'roads'].map((name) => ({
      name,
      dataType: 'features',
      supportedCrses: ['EPSG:4326', 'EPSG:3857', 'EPSG:2180'],
    })),
  },
  {
    id: 'stored-tiles',
    type: 'gpkgServiceMetadata',
    contents: [
      {
        name: 'base',
        title: 'Stored map',
        dataType: 'tiles',
        format: 'image/png',
        tileMatrixSetId: 'stored-grid',
        supportedCrses: ['EPSG:3857'],
      },
    ],
    tileMatrixSets: [webMercatorGrid('stored-grid', 14)],
  },
];

/**
 * The `world-wms` metadata names this record by id, while the other services write the same kind
 * of description inline. Its format is that of the capabilities document and not of map images,
 * which are listed with `getMap`.
 */
export const operationsMetadata = (base: string): Sample['operationsMetadata'] => [
  {
    id: 'world-wms-capabilities',
    endpoints: { get: `${base}/wms` },
    parameters: { formats: ['text/xml'] },
  },
];

/**
 * Layer trees that the services enter by id. For the charts the path is `charts-layers`, then
 * `sea-chart`, which is named as a child by id, and from there the link to `charts-grid` in the
 * service's own tile matrix sets. The WMS tree has its children inline instead.
 * `harbour-plan-legend` is no root: it hangs below the inline root layer of `harbour-plan`.
 */
export const layersMetadata: Sample['layersMetadata'] = [
  {
    id: 'world-wms-layers',
    title: 'Countries and places',
    name: 'world',
    crs: mapCrses,
    layers: [
      { title: 'Land', name: 'land', isQueryable: true },
      { title: 'Borders', name: 'borders' },
      { title: 'Places', name: 'places', isQueryable: true },
    ],
  },
  { id: 'charts-layers', layers: ['sea-chart'] },
  {
    id: 'sea-chart',
    name: 'sea-chart',
    title: 'Sea chart',
    crs: ['EPSG:3857'],
    formats: ['image/png'],
    styles: ['default'],
    tileMatrixSetLinks: [{ tileMatrixSetId: 'charts-grid', supportedCRS: 'EPSG:3857' }],
  },
  // The publishing service names its legends and their items by number.
  {
    id: 'harbour-plan-legend',
    title: 'Berths and quays',
    name: '3',
    crs: mapCrses,
    layers: [
      { title: 'Berths', name: '12' },
      { title: 'Quays', name: '14' },
    ],
  },
];

/**
 * Describes the same feature type as the `roads` item of `harbour-wfs`, with the same qualified
 * name, title, formats and default system. There the title is derived from the local name, `roads`
 * giving `Roads`; here it is written out, so a change to one needs the same change to the other.
 */
export const featureTypes: Sample['featureTypes'] = [
  {
    id: 'roads',
    title: 'Roads',
    name: { namespace: harbour, localName: 'roads' },
    outputFormats: featureFormats,
    defaultCrs: 'EPSG:4326',
  },
];
