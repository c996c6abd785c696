/*
 * Makes a configuration whose layers come from two GeoPackage files instead of web services. It
 * lets createMap build an ordinary document and then replaces six of its sections with ones that
 * name stored tables. What is left, such as the workspace, the camera position and the reference
 * systems, still comes from createMap. The new sections must therefore keep the ids that the rest
 * refers to: the legend 'legend' and the searchables 'countries' and 'places'.
 */
import { webMercatorGrid } from '../../src/model/sample/capabilities';
import type { ConfigurationDocument } from '../../src/model/schema';
import { baseMap } from '../map/layers';
import { systems } from '../map/planes';
import { baseMapFile, placesFile, storedTypes, tileRegions, tileTable } from '../packages';
import { geometryColumnName } from '../packages/geopackage';
import { attributesAt } from '../wfs/feature-types';
import { type Configuration, createMap, searchablesByName } from './document';
import { dot } from './feature-layers';

/** Metres of camera height. */
const townsBelow = 1_000_000;

/**
 * A filter for one of the two values. A town whose attribute holds neither of them meets no rule
 * of townStyle.
 */
const isCapital = (value: 'yes' | 'no') => ({
  operator: 'propertyIsEqualTo' as const,
  operands: [
    { operator: 'valueReference' as const, value: 'capital' },
    { operator: 'literal' as const, value },
  ],
});

/**
 * Capitals are red and 2 larger: a radius of 6 for towns gives 8 for them. The two rules exclude
 * each other, so each holds a complete style and their order does not matter.
 */
const townStyle = (radius: number) => ({
  vector: {
    primary: {
      entries: [
        { filter: isCapital('no'), style: dot('#0b6e99', radius) },
        { filter: isCapital('yes'), style: dot('#b3261e', radius + 2) },
      ],
    },
  },
});

/** The first system of a table is the one that it is stored in. */
const storedIn = (code: string) => [...new Set([code, ...systems.keys()])];

/**
 * The ids chain as in the other documents: the entry 'cities' leads to the dataset and source
 * 'cities', then to the service 'storedPlaces' and its metadata. The four dataset ids are written
 * out, so each but 'base' needs a stored type of the same name. Cities and towns meet at a camera
 * height of 1,000,000: one is shown above it, the other below. storedIn puts a table's own system
 * first and uses a Set so that it does not appear again among the others.
 */
const storedLayers = (
  address: string,
): Pick<
  ConfigurationDocument,
  'legends' | 'searchables' | 'datasets' | 'featureSourceDescriptions' | 'services' | 'servicesMetadata'
> => ({
  legends: [
    {
      id: 'legend',
      name: 'Offline',
      entries: [
        // From nearer, one pixel of the deepest stored tile would fill the screen.
        { id: 'base', name: baseMap.title, dataset: 'base', heightBounds: { lowerBound: 200_000 } },
        {
          id: 'countries',
          name: 'Countries',
          dataset: 'countries',
          style: {
            vector: { fill: { color: '#f2c14e', opacity: 0.08 }, stroke: { color: '#7b4b94', width: 2 } },
          },
        },
        {
          id: 'cities',
          name: 'Cities',
          dataset: 'cities',
          heightBounds: { lowerBound: townsBelow, upperBound: 10_000_000 },
          style: townStyle(6),
        },
        {
          id: 'places',
          name: 'Towns',
          dataset: 'places',
          heightBounds: { upperBound: townsBelow },
          style: townStyle(7),
        },
      ],
    },
  ],
  searchables: searchablesByName(),
  datasets: ['base', 'countries', 'cities', 'places'].map((id) => ({ id, sources: [id] })),
  featureSourceDescriptions: [
    { id: 'base', type: 'dbTileLayer', service: 'storedMap', layerName: tileTable },
    ...storedTypes.map((type) => ({
      id: type.name,
      type: 'dbFeatureType' as const,
      service: 'storedPlaces',
      tableName: type.name,
      geometryColumnName,
      geometryType: type.geometryType,
      primaryKeyFieldName: 'id',
      featureTypeMetadata: { crudPermissions: {}, attributesMetadata: attributesAt(type, address) },
    })),
  ],
  services: [
    {
      id: 'storedMap',
      type: 'db',
      dbType: 'gpkg',
      connectionString: baseMapFile,
      serviceMetadata: 'storedMap',
    },
    {
      id: 'storedPlaces',
      type: 'db',
      dbType: 'gpkg',
      connectionString: placesFile,
      serviceMetadata: 'storedPlaces',
    },
  ],
  servicesMetadata: [
    {
      id: 'storedMap',
      type: 'gpkgServiceMetadata',
      contents: [
        {
          name: tileTable,
          dataType: 'tiles',
          format: 'image/png',
          tileMatrixSetId: 'grid',
          supportedCrses: storedIn('EPSG:3857'),
        },
      ],
      tileMatrixSets: [webMercatorGrid('grid', tileRegions.length)],
    },
    {
      id: 'storedPlaces',
      type: 'gpkgServiceMetadata',
      contents: storedTypes.map(({ name }) => ({
        name,
        dataType: 'features',
        supportedCrses: storedIn('EPSG:4326'),
      })),
    },
  ],
});

/**
 * Takes the function out, which leaves the id and the name to be copied. The gazetteer is not
 * among the stored searchables, so townSearch has to keep its default here.
 */
const { createDocument, ...names } = createMap({
  id: 'offline',
  name: 'Offline',
  displayCrs: 'EPSG:3857',
  centre: [19.2, 52],
  height: 4_000_000,
});

/** Shows nothing but what two packages on the device hold. */
export const offlineMap: Configuration = {
  ...names,
  // The later spread wins, and it replaces whole sections: no service, source or legend entry of
  // the ordinary document remains. Both parts get the same address, which the stored types still
  // need for their attributes.
  createDocument: (address) => ({ ...createDocument(address), ...storedLayers(address) }),
};
