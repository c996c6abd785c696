/*
 * Runs the filter search of the features API over three features held in memory. The provider
 * applies the predicate it is handed and the output answers bare ids, so the checks of the
 * configuration and the predicate are what is under test.
 */
import { expect, test } from 'vitest';
import { featureOf } from '../../data/data.fixture';
import { Lifetime } from '../../kernel/lifetime';
import type { FeaturePredicate } from '../../map';
import { answerOf } from '../refusals.fixture';
import { createFeaturesApi } from './features';

/**
 * 'shadowed' has both a key 'a.b' and a nested a.b. A filter for 'a.b' = 1 must miss it, because
 * its own key, with 2, goes first.
 */
const drawn = [
  featureOf('number', { floors: 5, owner: { phones: ['112'] }, 'a.b': 1 }),
  featureOf('text', { floors: '5', a: { b: 1 } }),
  featureOf('shadowed', { 'a.b': 2, a: { b: 1 } }),
];
const featuresProvider = {
  filterFeaturesByPredicate: async (_id: string, predicate: FeaturePredicate) => drawn.filter(predicate),
};
const { findByFilter } = createFeaturesApi(
  { map: { getContext: async () => ({ featuresProvider }) } as never, lifetime: new Lifetime() },
  async (features) => features.map((feature) => feature.getId() as never),
);

test.each([
  ['floors', 5, ['number']],
  ['floors', '5', ['text']],
  ['owner.phones[0]', '112', ['number']],
  ['["owner"].phones.0', '112', ['number']],
  ['a.b', 1, ['number', 'text']],
  ['constructor.name', 'Object', []],
])('a filter for %s = %j finds %j', async (name, value, features) => {
  // The second literal must have no effect: the first operand of a kind counts.
  const operands = [
    { operator: 'literal', value },
    { operator: 'valueReference', value: name },
    { operator: 'literal', value: 'ignored' },
  ];
  const config = { featureClassId: 'houses', filter: { operator: 'propertyIsEqualTo', operands } };
  expect(await answerOf(findByFilter, config)).toEqual({ features, success: true });
});
