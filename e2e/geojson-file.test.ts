/*
 * Changes a feature of a GeoJSON file through the client's repository and checks what the file
 * holds afterwards. renameFirst works inside the page, while readFile fetches the file straight
 * from the demo server, so the checks do not rely on the client. The tests share one file and see
 * each other's changes.
 */
import { expect, test } from 'vitest';
import { configurations } from '../demo/configurations';
import type { Fault } from '../demo/controls';
import { geoJsonFilePath } from '../demo/geojson-file';
import type { WholeFeatures } from '../src/data/stores/store';
import { serveBareMap } from './bare-map';

const { demo, browser } = await serveBareMap();
const page = await browser.newPage();
await page.goto(demo.address);

/** Of another origin than the page. */
const url = demo.address.replace('127.0.0.1', 'localhost') + geoJsonFilePath;
const service = { id: 'file', type: 'geoJsonFileService', url };
await page.evaluate((document) => showMap(document as never), {
  ...configurations[0]!.createDocument(demo.address),
  legends: [{ id: 'legend', name: 'Empty', entries: [] }],
  featureSourceDescriptions: [{ id: 'file', type: 'geoJsonFile', featureClassId: 'lighthouses', service }],
});

const readFile = async () => (await fetch(demo.address + geoJsonFilePath)).json();

/** Reads the lighthouses in Mercator, and writes the first back under a new name. */
const renameFirst = (name: string) =>
  page.evaluate(async (name) => {
    const repository =
      await shownMap.data.featureRepositoryProvider.getByMoniker<WholeFeatures>('lighthouses');
    const crs = await shownMap.crsManager.getCRS('EPSG:3857');
    const features: WholeFeatures['written'][] = [];
    await repository.getFeatures(undefined, { crs }).forEach((feature) => void features.push(feature));
    const first = features[0]!;
    // The old id makes this an update of the same feature, and the new properties replace the old
    // ones as a whole.
    await repository.updateFeature(first.copyWith(first.getGeometry(), { name }, first.getId()));
  }, name);

test('a change is in the file, and all else is as it was', async () => {
  const {
    features: [first, ...others],
    ...members
  } = await readFile();
  // Quotes, angle brackets and a letter outside ASCII must all survive the way into the file.
  await renameFirst('Hel "nowy" <ł>');
  // The written feature moves to the end: from A, B, C the file becomes B, C, A.
  expect(await readFile()).toEqual({
    ...members,
    features: [...others, { ...first, properties: { name: 'Hel "nowy" <ł>' } }],
  });
});

test.each<Fault>([{ status: 403 }, { isOffline: true }, { isNonsense: true }])(
  'a write to a service with %j fails, and the next one works',
  async (fault) => {
    // The fault is set before renameFirst starts, so it meets the reading that comes before the
    // write as well.
    demo.controls.spoil(geoJsonFilePath, fault);
    await expect(renameFirst('lost')).rejects.toThrow('InvalidResponse: Error while retreive the features');
    demo.controls.reset();
    await renameFirst('found');
    expect((await readFile()).features.at(-1).properties.name).toBe('found');
  },
);
