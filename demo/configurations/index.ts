/*
 * Lists the configurations that the demo offers: three maps that differ in reference system, start
 * position and search, and one that reads stored packages.
 */
import { type Configuration, createMap } from './document';
import { offlineMap } from './offline';

export type { Configuration } from './document';

/**
 * The order matters: an account that is offered only the first one gets 'world'.
 */
export const configurations: readonly Configuration[] = [
  createMap({
    id: 'world',
    name: 'World map',
    displayCrs: 'EPSG:3857',
    centre: [15, 50],
    height: 6_000_000,
  }),
  createMap({
    id: 'coordinates',
    name: 'World in latitude and longitude',
    displayCrs: 'EPSG:4326',
    centre: [15, 30],
    height: 40_000_000,
    townSearch: 'gazetteer',
  }),
  createMap({
    id: 'grid',
    name: 'Poland, national grid',
    displayCrs: 'EPSG:2180',
    centre: [19.2, 52],
    height: 1_500_000,
  }),
  offlineMap,
];
