/*
 * Makes two GeoPackages and answers requests for them. The places are written once without media
 * references; each address then gets a copy with its own references added, matched to the rows by
 * id. The base map is drawn tile by tile from the regions below and does not depend on the
 * address. Answers carry a hash of the bytes as their ETag.
 */
import { createHash } from 'node:crypto';
import { mediaKeys, referencesOf } from '../blobs/towns';
import { once } from '../map/once';
import { mercator } from '../map/planes';
import type { Shape } from '../map/shapes';
import { type Answer, plainText, type Service } from '../service';
import { drawTile } from '../tiles';
import { type Feature, type FeatureType, featureTypes } from '../wfs/feature-types';
import { addFeatures, addTiles, changePackage, type StoredTile, writePackage } from './geopackage';

/** The databases that the demo's deployment puts beside its page. */

export const placesFile = 'places.gpkg';
export const baseMapFile = 'base-map.gpkg';
export const tileTable = 'base';

const typeNamed = (wanted: string): FeatureType => featureTypes.find(({ name }) => name === wanted)!;

function townsFrom(name: string, inhabitants: number): FeatureType {
  const places = typeNamed('places');
  return {
    ...places,
    name,
    // Both the rows and the later media updates call this, so it must give the same towns in the
    // same order each time.
    read: () => places.read().filter(({ properties }) => Number(properties.population) >= inhabitants),
  };
}

/** Villages would make the file four times as large. */
export const storedTypes = [
  typeNamed('countries'),
  townsFrom('cities', 300_000),
  townsFrom('places', 10_000),
];

/**
 * East stops at 179 because 180 would fall into a column beyond the last: at level 3, 180 gives 8
 * where the columns run from 0 to 7.
 */
const world = [-180, -85, 179, 85] as const;
const europe = [-11, 35, 40, 62] as const;
const poland = [13, 48, 25, 56] as const;
/** For each level, where it has tiles: the nearer the view, the smaller the region. */
export const tileRegions = [world, world, world, world, europe, europe, poland, poland];

const ringText = ({ points }: Shape): string =>
  `(${Array.from({ length: points.length / 2 }, (_, at) => `${points[2 * at]} ${points[2 * at + 1]}`)})`;

/**
 * A point's coordinates sit in the first ring of its first part. Other types get a bracket for
 * each part and one for each ring, the nesting of a MultiPolygon.
 */
const geometryText = (type: string, { parts }: Feature): string =>
  type === 'Point'
    ? `POINT ${ringText(parts[0]![0]!)}`
    : `${type} (${parts.map((part) => `(${part.map(ringText)})`)})`;

const writePlaces = once(() =>
  writePackage((database) => {
    for (const { name, geometryType, attributes, read } of storedTypes) {
      addFeatures(database, {
        name,
        geometryType,
        columns: Object.entries(attributes).map(
          ([key, { type }]) => `${key} ${type === 'number' ? 'INTEGER' : 'TEXT'}`,
        ),
        rows: read().map((feature) => [
          geometryText(geometryType, feature),
          ...Object.keys(attributes).map((key) => feature.properties[key] ?? null),
        ]),
      });
    }
  }),
);

/** References name the demo's address, so each address gets a copy of its own. */
const writePlacesWithMedia = async (address: string) =>
  changePackage(await writePlaces(), (database) => {
    // addFeatures numbered the rows from 1 in the order of read(), so the feature at position 0 is
    // updated as id 1.
    for (const { name, read } of storedTypes.filter(({ hasMedia }) => hasMedia)) {
      for (const key of mediaKeys) database.exec(`ALTER TABLE ${name} ADD ${key} TEXT`);
      for (const [at, { properties }] of read().entries()) {
        for (const [key, reference] of Object.entries(referencesOf(properties, address))) {
          database.exec({ sql: `UPDATE ${name} SET ${key} = ? WHERE id = ?`, bind: [reference, at + 1] });
        }
      }
    }
  });

async function writeBaseMap(): Promise<Uint8Array> {
  const tiles: StoredTile[] = [];
  for (const [level, [west, south, east, north]] of tileRegions.entries()) {
    // Turns metres into a fraction of the world from its left edge and scales it to tiles. At
    // level 4, Europe's west edge of -11 degrees gives 0.469 * 16 = 7.5, so column 7; its east
    // edge of 40 gives column 9.
    const indexOf = (metres: number) => Math.floor((metres / mercator.period + 0.5) * 2 ** level);
    const [[left, top], [right, bottom]] = [mercator.project(west, north), mercator.project(east, south)];
    // Rounding could put the world's west edge just below 0 and so in column -1.
    for (let column = Math.max(0, indexOf(left)); column <= indexOf(right); column++) {
      // Rows count from the north down while metres grow northward, hence the minus signs.
      for (let row = indexOf(-top); row <= indexOf(-bottom); row++) {
        tiles.push([level, column, row, await drawTile(level, column, row)]);
      }
    }
  }
  return writePackage((database) => addTiles(database, tileTable, tiles));
}

function answerWith(body: Uint8Array): Answer {
  const headers = { ETag: `"${createHash('sha256').update(body).digest('hex')}"` };
  return { type: 'application/geopackage+sqlite3', body, headers };
}

const answerPlaces = once((address: string) => writePlacesWithMedia(address).then(answerWith));
const answerBaseMap = once(() => writeBaseMap().then(answerWith));

/** What takes long is made once: by this, or when it is first asked for. */
export const makePackages = (): Promise<unknown> => Promise.all([writePlaces(), answerBaseMap()]);

export const answerPackage: Service = ({ path, address }) => {
  if (path === `/${placesFile}`) return answerPlaces(address);
  return path === `/${baseMapFile}` ? answerBaseMap() : plainText('Not found', 404);
};
