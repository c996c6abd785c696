/*
 * Times the same box query on a million points in a local database in three ways: a select written
 * by hand, a statement that the query provider writes, and the full path from description to
 * features. `measure` fills the table and its index once, then moves the box along in each round
 * and runs all three ways on it. The row counts go into one shared set, and medians are returned
 * only if that set holds a single number.
 */
import { count, lastValueFrom } from 'rxjs';
import { createOffline } from '../src/data/offline/compose';
import { createPlatform } from '../src/device/platform';
import { crsAssets } from '../src/geo/crs.fixture';
import { Lifetime } from '../src/kernel/lifetime';
import { SCHEMA_V10 } from '../src/model/document/schema-versions';
import { modelsOf } from '../src/model/models.fixture';
import { createServices } from '../src/services';
import { median } from './median';

/** Median milliseconds. */
export interface Measurement {
  /**
   * Running the fixed select with the box as parameters; no statement is written.
   */
  readonly byHand: number;
  /** Writing the statement and running it. */
  readonly built: number;
  /**
   * From the query description through a recordset until its last feature has been counted.
   */
  readonly features: number;
  readonly hits: number;
}

const service = {
  id: 'db',
  type: 'db',
  dbType: 'gpkg',
  connectionString: 'bench.gpkg',
  serviceMetadata: {
    id: 'contents',
    type: 'gpkgServiceMetadata',
    contents: [{ name: 'poles', supportedCrses: ['EPSG:3857'] }],
  },
};
const source = {
  type: 'dbFeatureType',
  service,
  tableName: 'poles',
  geometryColumnName: 'geom',
  primaryKeyFieldName: 'fid',
};

/** A thousand by a thousand points, a metre apart. */
const filling = `
  PRAGMA cache_size = -200000;
  CREATE TABLE poles (fid INTEGER PRIMARY KEY, geom POINT, name TEXT, height REAL);
  CREATE VIRTUAL TABLE rtree_poles_geom USING rtree(id, minx, maxx, miny, maxy);
  WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 999999)
    INSERT INTO poles SELECT i, ST_GeomFromText('POINT (' || (i % 1000) || ' ' || (i / 1000) || ')'), 'Pole ' || i, i % 17 FROM n;
  INSERT INTO rtree_poles_geom SELECT fid, fid % 1000, fid % 1000, fid / 1000, fid / 1000 FROM poles;
  PRAGMA cache_size = -2000`;

/**
 * The placeholders take the box in its own order: lower x, lower y, upper x, upper y. Columns and
 * parameters therefore cross over, with `maxx` compared to the lower x.
 */
const handWritten = `SELECT fid, ST_AsText(geom) AS geom, name, height FROM poles JOIN rtree_poles_geom ON fid = id
  WHERE maxx > ? AND maxy > ? AND minx < ? AND miny < ?`;

async function measure(): Promise<Measurement> {
  const lifetime = new Lifetime();
  const platform = await createPlatform({ lifetime }).ready;
  const models = modelsOf({ schema: SCHEMA_V10, crses: crsAssets });
  const services = createServices({
    models,
    backendRestClient: () => Promise.reject(new Error('no backend')),
  });
  const { dbManager, queryProvider, recordsetFactoryPatterns } = createOffline({
    models,
    services,
    platform,
    lifetime,
  });
  await platform.file.save(platform.platformPathProvider.getFilePath(service.connectionString), '');
  const database = await dbManager.openDatabase(service.connectionString);
  // Row 2003 lies at x = 2003 % 1000 = 3 and y = 2003 / 1000 = 2, by whole-number division. The
  // large cache serves the filling only; the last statement makes it small again before anything
  // is timed.
  await database.executeSql(filling);
  const crs = await models.crsManager.getCRS('EPSG:3857');

  const times = { byHand: [] as number[], built: [] as number[], features: [] as number[] };
  const hits = new Set<number>();
  for (let round = 0; round < 150; round++) {
    // The half keeps the edges between points, so it doesn't matter whether a way counts points on
    // the edge. The first box, from 100.5 to 140.5 by 100.5 to 125.5, holds 40 × 25 = 1,000
    // points. The last starts at 845.5 and still ends within the grid, so each box holds as many.
    const corner = 100.5 + round * 5;
    const box = [corner, corner, corner + 40, corner + 25] as const;
    const query = {
      type: 'query',
      source,
      filter: services.filterConverter.createBBOXFilter(box, 'EPSG:3857'),
    };
    const ways = {
      byHand: async () => (await database.select(handWritten, box)).length,
      built: async () => {
        const { sql, params } = await queryProvider.getQuery(query, 'select');
        return (await database.select(sql, params)).length;
      },
      // Takes the first factory pattern without matching it to the source, so the order of the
      // patterns matters here.
      features: async () => {
        const recordset = await recordsetFactoryPatterns[0]!.creator(query, undefined, {
          format: 'internal',
          crs,
        });
        return lastValueFrom(recordset.getRecords().pipe(count()));
      },
    };
    // Who goes first reads the pages for the others, so they take turns.
    const names = Object.keys(ways) as (keyof typeof ways)[];
    // Round 1 runs `built`, `features`, `byHand`; over 150 rounds each way goes first 50 times.
    for (const name of [...names.slice(round % 3), ...names.slice(0, round % 3)]) {
      const start = performance.now();
      hits.add(await ways[name]());
      times[name].push(performance.now() - start);
    }
  }
  // A way that returned too few rows would look fast, so differing counts void the whole
  // measurement.
  if (hits.size !== 1) throw new Error(`The ways disagree: ${[...hits]} rows`);
  return {
    byHand: median(times.byHand),
    built: median(times.built),
    features: median(times.features),
    hits: [...hits][0]!,
  };
}

(globalThis as { measureOffline?: typeof measure }).measureOffline = measure;
