/*
 * Checks the stepwise parser against JSON.parse: it must give the same value, or the same kind of
 * error, for every text here. Long lists must also really be cut, which a spy on JSON.parse shows
 * by the length of the pieces it receives.
 */
import { expect, test, vi } from 'vitest';
import { parseJsonInSteps } from './json';
import { atOnce } from './turns';

const parse = (text: string): unknown => atOnce(parseJsonInSteps(text, 'items'));

/** Their texts look like the places where a list may be cut. */
const items = Array.from({ length: 4000 }, (_, n) => ({ n, note: '"},{"\\', items: [{ inner: '}]' }, {}] }));
const whole = JSON.stringify({
  before: [{ a: 1 }, { items: [{}] }],
  items,
  after: { a: [{}, {}] },
  last: {},
});

test.each([
  ['among other members', whole],
  ['with blanks', JSON.stringify({ items, count: 1 }, null, '\t')],
  ['before an item that is no record', JSON.stringify({ items: [...items, null, 'x', {}] })],
])('a long list %s is parsed in pieces, to the same value', (_what, text) => {
  // Computed before the spy is set, or this parse of the whole text would count as the longest
  // piece.
  const expected = JSON.stringify(JSON.parse(text));
  const parser = vi.spyOn(JSON, 'parse');
  const value = parse(text);
  const longest = Math.max(...parser.mock.calls.map(([piece]) => piece.length));
  parser.mockRestore();
  expect(JSON.stringify(value)).toBe(expected);
  // The 4000 items make about 231,000 characters, so the bound is about 46,000: room for a step of
  // 32,768 and the rest of one item, but not for an uncut list.
  expect(longest).toBeLessThan(text.length / 5);
});

test.each([
  ['a list', items],
  ['a list that begins with no record', { items: [null, ...items] }],
  ['a list of a like name', { 'no "items': items, items: [{}] }],
  ['a list further inside', { inner: { items } }],
])('%s is parsed all the same', (_what, value) => {
  expect(JSON.stringify(parse(JSON.stringify(value)))).toBe(JSON.stringify(value));
});

test.each([
  ['is cut off behind an item', whole.slice(0, whole.indexOf(',{"n":3000'))],
  ['is cut off at its end', whole.slice(0, -1)],
  ['lacks a comma', whole.replace(',{"n":3000', '{"n":3000')],
  ['has a fault in an item', whole.replace('"n":3000', '"n":NaN')],
  ['goes on behind its end', `${whole},{}`],
])('a text that %s fails whole', (_what, text) => {
  // Item 3000 begins some 173,000 characters into the list, so five pieces have parsed well before
  // its fault is met; their results must not escape.
  expect(() => parse(text)).toThrow(SyntaxError);
});

// The last case needs a pattern whose dot also matches a line break, as the backslash is paired
// with whatever follows it.
test.each([
  ['inside a text', ''],
  ['behind a backslash', '\\'],
  ['behind a broken line', '\\\n'],
])('an answer that ends %s after many escaped quotes fails without a long search', (_what, end) => {
  const start = performance.now();
  expect(() => parse(`{"items":[{"note":"${'\\"'.repeat(100_000)}${end}`)).toThrow(SyntaxError);
  // Some milliseconds; a search from each quote to the end takes half a minute.
  expect(performance.now() - start).toBeLessThan(3000);
});
