/*
 * Taps a map at latitude 55, longitude 10 and compares the helper data that its layers answer.
 * Each test opens its own map, whose layers are wrapped by answeringTaps; the kind of question
 * comes from the service id, and a mocked detector supplies the layer tree for map services.
 * Answers keep the order of the legend, and entries with nothing to say are left out.
 */
import { expect, it, vi } from 'vitest';
import { type CrsRequest, Feature, Point } from '../geo';
import type { LayerCreator } from './display/legend-display';
import { answeringTaps, type PreparatorKind } from './feature-info-preparators';
import { FeatureMetadata } from './gestures';
import { createMap, createTextLayer, type LayerSketch } from './map.fixture';

/**
 * The deeper "twice" cannot be queried, the one nearer the root can: a search that went depth
 * first would find the wrong one and drop the entry.
 */
const rootLayer = {
  name: 'all',
  layers: [
    { layers: [{ name: 'deep', isQueryable: true }, { name: 'twice' }] },
    { name: 'twice', isQueryable: true },
    { name: 'mute', isQueryable: false },
    { name: 'private', isQueryable: true },
  ],
};

/** A map whose layers answer in the kind that ends their service's id, and a tap at the pixel 100, 50. */
async function openMap(entries: LayerSketch[], displayCRS: CrsRequest = 'EPSG:4326') {
  // Reads the map constant declared below, so a layer created before createMap is done would
  // throw.
  const createLayer: LayerCreator<string> = (cluster, ...more) => {
    // The part after the last hyphen counts: "wms-db" gives "db", and "wfs" without a hyphen gives
    // itself.
    const kind = cluster.service!.id!.split('-').at(-1) as PreparatorKind;
    const services = { capabilitiesDetectorFactory: { create: () => map.detector } };
    return answeringTaps(kind, createTextLayer, { models: map, services })(cluster, ...more);
  };
  const map = await createMap({ entries, displayCRS, layerCreators: [[{}, createLayer]] });
  map.detector.getServiceMetadata.mockResolvedValue({ rootLayer });
  await map.open();
  const position = new Point(await map.crsManager.getCRS('EPSG:4326'), [55, 10]);
  const tap = (metadata?: FeatureMetadata) =>
    map.adapter.getFeatureInfoHelperDataAtPoint(position, new Feature(position, {}, 'f1'), metadata);
  return { ...map, tap };
}

it('asks a map service about those of its layers that can answer, in legend order', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Of these, "mute" is not queryable, "unknown" is not in the tree, and "private" could be
  // queried but its entry is not locatable.
  const { tap } = await openMap([
    { id: 'deep' },
    { id: 'mute' },
    { id: 'unknown' },
    { id: 'private', locatable: false },
    { id: 'twice' },
  ]);
  const view = { boundingBox: [45, 0, 60, 90], mapSize: { x: 200, y: 100 }, maxFeatures: 25 };
  expect(await tap()).toMatchObject([
    { kind: 'wms', layerNames: ['deep'], screenCoordinates: { x: 100, y: 50 }, ...view },
    { kind: 'wms', layerNames: ['twice'], style: { image: { format: 'image/png' } } },
  ]);
  expect(warn.mock.calls.flat()).toContain("Couldn't find layer named unknown in serviceMetadata");
  warn.mockRestore();
});

it.each<CrsRequest>(['EPSG:4326', { base: 'EPSG:4326', fixedAxes: 'enu' }])(
  'gives a square around the tap in the own axis order of the code, on a map in %j',
  async (displayCRS) => {
    const { tap, widget } = await openMap([{ id: 'roads', service: 'wfs' }, { id: 'deep' }], displayCRS);
    Object.assign(widget, { getPlaneBounds: () => [0, 50, 20, 60] });
    // Five pixels are half a degree both ways, 5 * 20 / 200 and 5 * 10 / 100, around 55, 10.
    // Latitude comes first even on the map with east first.
    const ring = [
      [54.5, 9.5],
      [54.5, 10.5],
      [55.5, 10.5],
      [55.5, 9.5],
      [54.5, 9.5],
    ];
    expect(await tap()).toMatchObject([
      { polygonGeometryAroundPoint: { type: 'Polygon', coordinates: [ring], crsCode: 'EPSG:4326' } },
      { boundingBox: [50, 0, 60, 20] },
    ]);
  },
);

it('asks a database only about a tapped feature', async () => {
  const { tap } = await openMap([{ id: 'trees', service: 'wms-db' }]);
  expect(await tap()).toEqual([]);
  // The moniker is that of the tapped feature, not of the layer "trees" that is asked.
  expect(await tap(new FeatureMetadata('other'))).toMatchObject([{ kind: 'db', featureMoniker: 'other' }]);
});

it('answers a layer whose question cannot be prepared with its error, beside the others', async () => {
  const { tap, detector } = await openMap([{ id: 'deep' }, { id: 'roads', service: 'wfs' }]);
  const error = new Error('No metadata');
  // Replaces the answer set in openMap. Questions of kind wfs don't need this metadata, so "roads"
  // still answers.
  detector.getServiceMetadata.mockRejectedValue(error);
  const [failed, roads] = await tap();
  expect(failed).toMatchObject({ kind: 'failed', error });
  expect(failed!.source.getId()).toBe('deep');
  expect(roads!.kind).toBe('wfs');
});
