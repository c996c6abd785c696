import { baseMap, type Layer, rootLayer } from '../map/layers';
import { nationalGridDefinition, systems } from '../map/planes';
import { infoFormats } from '../wms-feature-info';

/** A map application that the configuration service offers. */
export interface Configuration {
  readonly id: string;
  readonly name: string;
  /** The document, with the services at this server's address. */
  readonly createDocument: (address: string) => object;
}

export interface MapOptions {
  readonly id: string;
  readonly name: string;
  /** The reference system in which the map is shown. */
  readonly displayCrs: string;
  readonly centre: readonly [lng: number, lat: number];
  /** Of the camera, in metres. */
  readonly height: number;
}

const schema = 'https://schemas.webgis.example/webgis/jsonSchema/v1.0';
const attribution = 'Natural Earth, GeoNames';

/** A map with a base map and the towns over it. Tiles exist in web Mercator only, elsewhere the map service draws both. */
export const createMap = ({ id, name, displayCrs, centre, height }: MapOptions): Configuration => ({
  id,
  name,
  createDocument: (address) => {
    const hasTiles = displayCrs === 'EPSG:3857';
    return {
      schema,
      appName: name,
      startingWorkspaceId: 'workspace',
      clientConfiguration: { useProxy: false },
      workspaces: [
        {
          id: 'workspace',
          name,
          legends: ['legend'],
          cameraPositions: ['start'],
          mapCompositions: ['composition'],
          activeLegends: { main: 'legend' },
          activeCameraPositions: { main: 'start' },
        },
      ],
      mapCompositions: [{ id: 'composition', name, legend: 'legend', cameraPosition: 'start' }],
      legends: [
        {
          id: 'legend',
          name,
          entries: [
            {
              id: 'towns',
              name: 'Towns by population',
              dataset: 'towns',
              visible: false,
              style: { image: { format: 'image/png', transparent: true } },
            },
            { id: 'base', name: baseMap.title, dataset: 'base' },
          ],
        },
      ],
      cameraPositions: [
        {
          id: 'start',
          name: 'Start',
          displayCRS: displayCrs,
          geoPosition: {
            type: 'point',
            crsCode: { base: 'EPSG:4326', fixedAxes: 'enu' },
            coords: centre,
          },
          pitch: -90,
          roll: 0,
          yaw: 0,
          height,
        },
      ],
      datasets: [
        { id: 'towns', sources: ['towns'] },
        { id: 'base', sources: ['base'] },
      ],
      featureSourceDescriptions: [
        {
          id: 'towns',
          type: 'wmsLayer',
          service: 'maps',
          layerName: 'population',
          featureTypeMetadata: { attributesMetadata: townAttributes },
        },
        hasTiles
          ? { id: 'base', type: 'slippyMapLayer', service: 'tiles' }
          : { id: 'base', type: 'wmsLayer', service: 'maps', layerName: baseMap.name },
      ],
      services: [
        {
          id: 'maps',
          name: 'Map service',
          type: 'wmsService',
          url: `${address}/wms`,
          attribution,
          serviceMetadata: 'mapsMetadata',
        },
        { id: 'tiles', name: 'Map tiles', type: 'osmService', url: `${address}/tiles`, attribution },
      ],
      servicesMetadata: [describeMapService(address)],
      crses,
    };
  },
});

const townAttributes = {
  name: { title: 'Name', type: 'text', index: 0 },
  country: { title: 'Country', type: 'text', index: 1 },
  population: { title: 'Population', type: 'number', index: 2 },
  capital: { title: 'Capital', type: 'boolean', index: 3, trueValue: 'yes', falseValue: 'no' },
};

/** What the service's capabilities say, so that a client need not ask. */
function describeMapService(address: string): object {
  const operation = (...formats: string[]) => ({
    endpoints: { get: `${address}/wms?` },
    parameters: { formats },
  });
  const describeLayer = ({ name, title, layers = [], find }: Layer): object => ({
    name,
    title,
    crs: [...systems.keys()],
    isQueryable: find !== undefined || layers.length > 0,
    layers: layers.map(describeLayer),
  });
  return {
    id: 'mapsMetadata',
    type: 'wmsServiceMetadata',
    version: '1.3.0',
    serviceTitle: rootLayer.title,
    operationsMetadata: {
      getCapabilities: operation('text/xml'),
      getMap: operation('image/png', 'image/jpeg'),
      getFeatureInfo: operation(...infoFormats),
    },
    rootLayer: describeLayer(rootLayer),
  };
}

const north = 0;
const east = 1;
const degree = { name: 'DMSH', fromMetersRatio: Math.PI / 180 };
const metre = { name: 'metre', fromMetersRatio: 1 };

const crses = [
  {
    id: 'wgs84',
    code: 'EPSG:4326',
    name: 'WGS 84',
    axes: [
      { direction: north, label: 'Lat' },
      { direction: east, label: 'Lon' },
    ],
    wGS84BBox: extentOf('EPSG:4326'),
    proj4Config: '+proj=longlat +datum=WGS84 +no_defs',
    isGeographic: true,
    unit: degree,
  },
  {
    id: 'webMercator',
    code: 'EPSG:3857',
    name: 'WGS 84 / Pseudo-Mercator',
    axes: [
      { direction: east, label: 'X' },
      { direction: north, label: 'Y' },
    ],
    wGS84BBox: extentOf('EPSG:3857'),
    proj4Config:
      '+proj=merc +a=6378137 +b=6378137 +lat_ts=0 +lon_0=0 +x_0=0 +y_0=0 +k=1 +units=m +nadgrids=@null +wktext +no_defs',
    isGeographic: false,
    unit: metre,
  },
  {
    id: 'nationalGrid',
    code: 'EPSG:2180',
    name: 'ETRF2000-PL / CS92',
    axes: [
      { direction: north, label: 'x' },
      { direction: east, label: 'y' },
    ],
    wGS84BBox: extentOf('EPSG:2180'),
    proj4Config: nationalGridDefinition,
    isGeographic: false,
    unit: metre,
  },
];

function extentOf(code: string): object {
  return systems.get(code)!.extent;
}
