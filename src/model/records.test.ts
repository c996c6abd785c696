/*
 * Guards the types worked out from the rows of the kinds, and the test by which a kind recognises
 * its models. The type expectations do nothing at run time, so only a type check can make them
 * fail; the second test runs as usual.
 */
import { expect, expectTypeOf, it } from 'vitest';
import type { AttributeRecord } from './attributes/attributes';
import type { ModelOf } from './document/model-manager';
import type { KindRecord } from './kit';
import type { Legend, LegendEntry } from './legends/legends';
import type { RecordOf } from './records';
import type { SourceRecord } from './sources/feature-sources';
import { WmsLayerFsd, type WmtsLayerFsd } from './sources/raster-sources';
import { WfsFeatureTypeFsd, WfsFeatureTypeFsdModel } from './sources/vector-sources';

// The compiler checks these: a type that runs in a circle turns into `any` without a word.
it('records are typed by their rows, through references and kinds that hold themselves', () => {
  // The two forms differ here: a shared form leaves a missing member out, a fixed form writes
  // null.
  expectTypeOf<KindRecord<typeof WmsLayerFsd>['layerName']>().toEqualTypeOf<string | undefined>();
  expectTypeOf<KindRecord<typeof WmtsLayerFsd>['layerName']>().toEqualTypeOf<string | null>();
  expectTypeOf<KindRecord<typeof WmtsLayerFsd>['type']>().toEqualTypeOf<'wmtsLayer'>();
  expectTypeOf<Extract<AttributeRecord, { type: 'boolean' }>>().not.toHaveProperty('constraints');

  type Inner = NonNullable<NonNullable<SourceRecord['source']>['service']>;
  expectTypeOf<Inner['dbType']>().toEqualTypeOf<string | undefined>();
  // Two levels down, because a type that holds itself would show a loss to `any` there.
  type Child = RecordOf<ModelOf<'layerMetadata'>>['layers'][number]['layers'][number];
  expectTypeOf<Child['crs']>().toEqualTypeOf<string[] | undefined>();
  expectTypeOf<KindRecord<typeof Legend>['entries'][number]['type']>().toEqualTypeOf<
    'legendEntry' | 'legendEntryGroup'
  >();
  expectTypeOf<KindRecord<typeof LegendEntry>['style']['image']['format']>().toEqualTypeOf<string>();
});

it('a kind knows its models, however they were made', () => {
  const stored = WfsFeatureTypeFsd.create({}, {});
  const built = new WfsFeatureTypeFsdModel({} as never, {} as never);
  // `is` is passed on without its object, so it must work without `this`. A model from `create`
  // and one from the constructor both count; one of another kind doesn't.
  expect([stored, built, WmsLayerFsd.create({}, {})].map(WfsFeatureTypeFsd.is)).toEqual([true, true, false]);
  expect(() => WmsLayerFsd.expect(stored)).toThrow('Expected a model of the kind WmsLayerFsd');
});
