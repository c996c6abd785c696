/*
 * Feeds hand-made legend entries to the factory and compares the source and service records it
 * finds, or the message it fails with. The entries answer only the getters that `create` calls, so
 * nothing here depends on real models. The last test puts a row of its own ahead of the built-in
 * ones.
 */
import { expect, it } from 'vitest';
import type { PlainObject } from '../../kernel/checks';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import { ClusterPropertiesFactory } from './cluster-properties';

const modelOf = (asset: PlainObject) => async () => ({ toAsset: async () => asset });

/**
 * `opacity` is of unknown type so that a case can pass one that the factory must refuse.
 */
const entryOf = (sources: readonly PlainObject[], opacity: unknown = 1) =>
  ({
    getDataset: modelOf({ sources }),
    isVisible: async () => true,
    getOpacity: async () => opacity,
    getStyle: async () => ({ getDisplay: async () => '', getImageStyle: modelOf({}) }),
    getHeightBounds: modelOf({}),
    getScaleBoundsEntries: modelOf({}),
  }) as unknown as LegendEntryModelBase;
const { create } = new ClusterPropertiesFactory();

const wfs = { type: 'wfsService' };
const gpkg = { type: 'db', dbType: 'gpkg' };
const roads = { type: 'wfsFeatureType', service: wfs };
const tiles = { type: 'dbTileLayer', service: gpkg };
const table = { type: 'dbFeatureType', service: gpkg };

// For a join the left side decides: a service on the right does not stand in for a missing one.
// The source is expected whole, as the entry has it, even where the service lies deeper inside.
it.each<[what: string, source: PlainObject, fsdAsset: PlainObject, serviceAsset: PlainObject | null]>([
  ['a layer', roads, roads, wfs],
  ['a query over a layer', { source: roads }, { source: roads }, wfs],
  ['a join', { leftSource: roads, rightSource: table }, { leftSource: roads, rightSource: table }, wfs],
  [
    'a join without a service on its left side',
    { leftSource: {}, rightSource: roads },
    { leftSource: {}, rightSource: roads },
    null,
  ],
  ['stored tiles', tiles, tiles, { ...gpkg, dataType: 'tiles' }],
  ['a stored table', table, table, { ...gpkg, dataType: 'features' }],
])('finds source and service of %s', async (_what, source, fsdAsset, serviceAsset) => {
  expect(await create(entryOf([source]))).toMatchObject({ fsdAsset, serviceAsset });
  // `tiles` and `table` share this record. The data type must go into a copy, or one case would
  // leave its mark on the next.
  expect(gpkg).not.toHaveProperty('dataType');
});

// In the first case the stored table gets the entry to the GeoPackage row, which then searches the
// first source alone and finds only the WFS service. A wrong opacity is refused before any source
// is looked for.
it.each<[message: string, entry: LegendEntryModelBase]>([
  ['InvalidArgument: FSD must contains service with gpkg dbType', entryOf([roads, table])],
  [
    'InvalidArgument: Only dbFeatureType and dbTileLayer fsd are supported',
    entryOf([{ type: 'blob', service: gpkg }]),
  ],
  ['InvalidArgument: fsd must be an object', entryOf([])],
  ['InvalidArgument: asset.opacity must be a finite number', entryOf([roads], 'half')],
])('refuses an entry: %s', async (message, entry) => {
  await expect(create(entry)).rejects.toThrow(message);
});

it('asks the rows of others first', async () => {
  const found = { fsdAsset: { type: 'own' }, serviceAsset: null };
  const pattern = [{ legendEntryAsset: { dataset: { sources: [{ type: 'wfsFeatureType' }] } } }];
  const factory = new ClusterPropertiesFactory([{ pattern, creator: () => found }]);
  expect(await factory.create(entryOf([roads]))).toMatchObject(found);
});
