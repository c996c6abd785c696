/*
 * Builds the whole document of a map application from a few options. createMap returns at once
 * with an id, a name and a function; the document itself is put together when that function is
 * called with an address, because the services' URLs contain it. The layers of the map service
 * come from the same tree of layers that the service's own description is built from here, while
 * feature and tile services are described by neighbouring modules. Parts of the document refer to
 * one another by id only, so nothing but matching texts holds them together.
 */
import { SCHEMA_V10 } from '../../src/model/document/schema-versions';
import { crses } from '../../src/model/sample/maps';
import type { ConfigurationDocument } from '../../src/model/schema';
import { baseMap, type Layer, rootLayer } from '../map/layers';
import { pictureFormats } from '../map/pictures';
import { systems } from '../map/planes';
import { townAttributes } from '../wfs/feature-types';
import { infoFormats } from '../wms-feature-info';
import { describeFeatureService, featureEntries, featureSources } from './feature-layers';
import { describeTileService } from './tile-service';

/** A map application that the configuration service offers. */
export interface Configuration {
  /**
   * A client asks for the document by this id, so it has to be unique among the configurations on
   * offer.
   */
  readonly id: string;
  readonly name: string;
  /** The document, with the services at this server's address. */
  readonly createDocument: (address: string) => ConfigurationDocument;
}

/**
 * What differs from one map to another. Everything else in the document is the same for all of
 * them, apart from the source of the base map, which follows from displayCrs.
 */
interface MapOptions {
  readonly id: string;
  readonly name: string;
  /** The reference system in which the map is shown. */
  readonly displayCrs: string;
  /**
   * Longitude comes first, as the camera position declares with the axes 'enu'. EPSG:4326 by
   * itself would put latitude first, so swapped numbers would show another place.
   */
  readonly centre: readonly [lng: number, lat: number];
  /** Of the camera, in metres. */
  readonly height: number;
  /** Towns are found by the feature service, unless the search backend is named here. */
  readonly townSearch?: 'places' | 'gazetteer';
}

/**
 * The list of metadata is optional in a document, so undefined has to be removed before the type
 * of an element can be taken.
 */
type ServiceMetadata = NonNullable<ConfigurationDocument['servicesMetadata']>[number];
type WmsMetadata = Extract<ServiceMetadata, { type: 'wmsServiceMetadata' }>;
/**
 * The schema also allows a text in place of the root layer. Leaving it out lets describeLayer
 * return, and nest, objects alone.
 */
type WmsLayer = Exclude<WmsMetadata['rootLayer'], string>;

/** Feature services and databases must be told in which property to look. */
export const searchablesByName = () =>
  [
    { id: 'countries', name: 'Countries', dataset: 'countries' },
    { id: 'places', name: 'Towns', dataset: 'places' },
  ].map((searchable) => ({ ...searchable, anyTextSupport: false, anyTextProperties: ['name'] }));

/** Metres. The demo knows no streets: from nearer, a town would be a dot on an empty screen. */
const minHeight = 25_000;

const attribution = 'Natural Earth, GeoNames';

/** A base map with layers of features over it. Tiles exist in web Mercator only, elsewhere the map service draws both. */
export const createMap = ({
  id,
  name,
  displayCrs,
  centre,
  height,
  townSearch = 'places',
}: MapOptions): Configuration => ({
  id,
  name,
  // Each call builds a new document, so two clients that reach the server by different addresses
  // each get URLs that start with their own.
  createDocument: (address) => {
    // Decides only what stands behind the id 'base': the tile service for EPSG:3857, or the base
    // layer of the map service for others such as EPSG:2180. The legend and the dataset are the
    // same in both cases.
    const hasTiles = displayCrs === 'EPSG:3857';
    // Ids form a chain from the legend to a server. The entry 'towns' names the dataset 'towns',
    // which names the source 'towns', which names the service 'maps', which names 'mapsMetadata'
    // from describeMapService. Changing an id at one step breaks the chain unless the next step
    // changes too. Feature types bring their own names as ids for entries, datasets and sources,
    // so these must differ from the ids written here. Both town searches are listed as searchables
    // for every map; townSearch only picks the one that is active beside 'countries'.
    return {
      schema: SCHEMA_V10,
      appName: name,
      startingWorkspaceId: 'workspace',
      clientConfiguration: {
        useProxy: false,
        mapConfiguration: { id: 'heights', minHeight, maxHeight: 300_000_000 },
      },
      workspaces: [
        {
          id: 'workspace',
          name,
          legends: ['legend'],
          cameraPositions: ['start'],
          mapCompositions: ['composition'],
          activeLegends: { main: 'legend' },
          activeCameraPositions: { main: 'start' },
          activeSearches: { main: ['countries', townSearch] },
        },
      ],
      mapCompositions: [{ id: 'composition', name, legend: 'legend', cameraPosition: 'start' }],
      legends: [
        {
          id: 'legend',
          name,
          entries: [
            { id: 'base', name: baseMap.title, dataset: 'base' },
            {
              id: 'towns',
              name: 'Towns by population',
              dataset: 'towns',
              visible: false,
              style: { image: { format: 'image/png', transparent: true } },
            },
            ...featureEntries(),
            {
              id: 'overlays',
              name: 'Overlays',
              entries: [
                { id: 'outlines', name: 'Outlines of countries', dataset: 'outlines', visible: false },
                { id: 'names', name: 'Names of places', dataset: 'names', visible: false },
              ],
            },
            { id: 'townTiles', name: 'Town sizes in tiles', dataset: 'townTiles', visible: false },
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
            coords: [...centre],
          },
          pitch: 0,
          roll: 0,
          yaw: 0,
          height,
        },
      ],
      searchables: [...searchablesByName(), { id: 'gazetteer', name: 'Gazetteer', dataset: 'gazetteer' }],
      datasets: [
        { id: 'gazetteer', sources: ['gazetteer'] },
        { id: 'towns', sources: ['towns'] },
        { id: 'base', sources: ['base'] },
        ...featureSources(address).map(({ id }) => ({ id, sources: [id] })),
        { id: 'outlines', sources: ['outlines'] },
        { id: 'names', sources: ['names'] },
        { id: 'townTiles', sources: ['townTiles'] },
      ],
      featureSourceDescriptions: [
        {
          id: 'towns',
          type: 'wmsLayer',
          service: 'maps',
          layerName: 'population',
          featureTypeMetadata: { attributesMetadata: townAttributes },
        },
        { id: 'outlines', type: 'wmsLayer', service: 'maps', layerName: 'borders' },
        { id: 'names', type: 'wmsLayer', service: 'maps', layerName: 'places' },
        { id: 'townTiles', type: 'wmtsLayer', service: 'wmts', layerName: 'population' },
        hasTiles
          ? { id: 'base', type: 'slippyMapLayer', service: 'tiles' }
          : { id: 'base', type: 'wmsLayer', service: 'maps', layerName: baseMap.name },
        ...featureSources(address),
        { id: 'gazetteer', type: 'searchBackendDataset', service: 'search', backendDatasetId: 'places' },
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
        {
          id: 'features',
          name: 'Feature service',
          type: 'wfsService',
          url: `${address}/wfs`,
          serviceMetadata: 'featuresMetadata',
        },
        {
          id: 'search',
          name: 'Search backend',
          type: 'searchBackendService',
          url: `${address}/search-backend`,
        },
        {
          id: 'wmts',
          name: 'Tile service',
          type: 'wmtsService',
          url: `${address}/wmts`,
          attribution,
          serviceMetadata: 'wmtsMetadata',
        },
      ],
      servicesMetadata: [
        describeMapService(address),
        describeFeatureService(`${address}/wfs`),
        describeTileService(address),
      ],
      crses,
    };
  },
});

/** What the service's capabilities say, so that a client need not ask. */
function describeMapService(address: string): WmsMetadata {
  // Takes the formats as separate arguments: operation('text/xml') gives the list ['text/xml'].
  // The endpoint ends in "?", ready for parameters, unlike the URL of the service itself.
  const operation = (...formats: string[]) => ({
    endpoints: { get: `${address}/wms?` },
    parameters: { formats },
  });
  // Calls itself for the layers below, with an empty list for a layer that has none, which ends
  // the recursion. A layer without children can be queried only if it has a find; a group can be
  // queried as soon as it has a child, whatever that child offers. Each layer lists every
  // reference system by itself.
  const describeLayer = ({ name, title, layers = [], find }: Layer): WmsLayer => ({
    name,
    title,
    crs: [...systems.keys()],
    // The base map would answer every tap, ahead of the layers above it.
    isQueryable: name !== baseMap.name && (find !== undefined || layers.length > 0),
    layers: layers.map(describeLayer),
  });
  // The id has to be the one that the service 'maps' names as its metadata. Picture and info
  // formats are read from the lists of the modules for pictures and feature info, so a format
  // added there appears here as well.
  return {
    id: 'mapsMetadata',
    type: 'wmsServiceMetadata',
    version: '1.3.0',
    serviceTitle: rootLayer.title,
    operationsMetadata: {
      getCapabilities: operation('text/xml'),
      getMap: operation(...pictureFormats.keys()),
      getFeatureInfo: operation(...infoFormats),
    },
    rootLayer: describeLayer(rootLayer),
  };
}
