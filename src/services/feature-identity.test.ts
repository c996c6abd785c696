/*
 * Checks how features get their ids: by the named key property, or by a SHA-256 digest when no key
 * name is given, and what becomes of those without a usable key. The identify helper wraps plain
 * records as features and runs the stepwise identifyFeatures to its end through atOnce. The last
 * test covers the builder that binds a feature to its layer and service.
 */
import { expect, test, vi } from 'vitest';
import { EmptyGeometry, Feature, MetadataDecoratedFeatureModelBuilder, Point, type Properties } from '../geo';
import { atOnce } from '../kernel/turns';
import { defaultIdProvider, identifyFeatures } from './feature-identity';

const origin = { layerId: 'Roads', serviceType: 'WFS' };
const identify = (...records: Properties[]) =>
  atOnce(
    identifyFeatures(
      records.map((properties) => new Feature(EmptyGeometry, properties, 'of the service')),
      origin,
      'gid',
    ),
  );

test('a feature without a key is known by the digest of its GeoJSON text', () => {
  const feature = new Feature(new Point(EmptyGeometry.getCRS(), [51, 19]), { name: 'Łódź', n: 1 });
  // The digest covers the UTF-8 bytes of the JSON text, so another member order or text encoding
  // would change the id.
  expect(defaultIdProvider.acquireId(feature)).toBe(
    '318ee81273a8ae9c475c2e3cd2cefc28f61c52ebe87063205dd7737e56a9fc35',
  );
});

test('features are known by their key as a text, and one without it costs only itself', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A key of 0 is kept, as only absent, null and empty ones are refused. The record {} makes
  // acquireId throw and is skipped: 4 - 3 = 1 in the warning.
  const features = identify({ gid: 0 }, {}, { gid: 'A-1' }, { gid: true });
  expect(features.map((feature) => [feature.getId(), feature.getLayerId()])).toEqual([
    ['0', 'Roads'],
    ['A-1', 'Roads'],
    ['true', 'Roads'],
  ]);
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    expect.anything(),
    expect.stringContaining('1 of the features'),
  );
  expect(identify()).toEqual([]);
  warn.mockRestore();
});

test.each([
  [{}, 'internalFeature must have property described by primaryKeyFieldName'],
  [{ gid: null }, 'internalFeature: primary key must not be null or empty'],
  [{ gid: '' }, 'internalFeature: primary key must not be null or empty'],
  [{ gid: [1] }, 'internalFeature: primary key must not be an object'],
])('an answer whose features are all like %j fails', (properties, reason) => {
  expect(() => identify(properties, properties)).toThrow(`InvalidArgument: ${reason}`);
});

test('a builder makes a feature of a layer only when it knows both the layer and the service', () => {
  const builder = new MetadataDecoratedFeatureModelBuilder(new Feature(EmptyGeometry, {}, '7'));
  builder.setLayerId('Roads');
  expect(() => builder.getModel()).toThrow('metadata must be provided and must be valid');
  builder.setServiceType('WFS');
  const feature = builder.getModel();
  // A model made earlier must not follow later changes of its builder.
  builder.setLayerId('Rivers');
  expect([feature.getId(), feature.getMetadata()]).toEqual(['7', origin]);
});
