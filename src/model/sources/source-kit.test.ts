import { expect, it } from 'vitest';
import { monikerForLog } from './source-kit';

it.each([
  ['{urn:test}towns', '{urn:test}towns'],
  ['https://me:secret@maps.example/towns.json?key=secret', 'https://maps.example/towns.json'],
  [
    '{https://a.example?key=secret}{https://b.example?key=secret}roads',
    '{https://a.example}{https://b.example}roads',
  ],
])('the log knows the source %s as %s', (moniker, logged) => {
  expect(monikerForLog(moniker)).toBe(logged);
});
