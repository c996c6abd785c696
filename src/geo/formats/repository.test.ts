/*
 * Checks how the repository looks translators up: by the exact pair of names, with the source
 * handed back when both names are equal, and with the later of two entries in force.
 */
import { expect, test } from 'vitest';
import { createFormatTranslators, FormatTranslatorRepository } from './repository';

test('translators are found by both names, and equal names change nothing', () => {
  const { getTranslator, hasTranslator } = createFormatTranslators();
  const source: unknown[] = [];
  expect(getTranslator('anything', 'anything')(source)).toBe(source);
  // Both names lead to the same function, not just to equal results.
  expect(getTranslator('gml3', 'geojson')).toBe(getTranslator('text/xml; subtype=gml/3.1.1', 'geojson'));
  expect(hasTranslator('gml3', 'map2d')).toBe(false);
  expect(() => getTranslator('GML3', 'geojson')).toThrow('Translator does not exist');
  expect(() => hasTranslator(null as never, 'internal')).toThrow('Invalid input provided');
  // With both names wrong, the output is the one reported, because it is checked first.
  expect(() => hasTranslator(null as never, null as never)).toThrow('Invalid output provided');
});

test('the later of two entries counts, and one without a translator none', () => {
  const entry = (translator?: () => unknown[]) => ({
    input: 'a',
    output: 'b',
    translator: translator as never,
  });
  const { getTranslator } = new FormatTranslatorRepository([entry(() => [1]), entry(() => [2])]);
  expect(getTranslator('a', 'b')(null)).toEqual([2]);
  // The entry is stored, but its missing translator counts as not found.
  expect(new FormatTranslatorRepository([entry()]).hasTranslator('a', 'b')).toBe(false);
});
