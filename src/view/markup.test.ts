import { expect, it } from 'vitest';
import { cleanMarkup, escapeMarkup } from './markup';

it.each([
  ['<b class="x">kept</b>', '<b class="x">kept</b>'],
  ['<a href="javascript:alert(1)">link</a>', '<a>link</a>'],
  [
    '<a href="https://example.com/">out</a>',
    '<a href="https://example.com/" target="_blank" rel="noopener">out</a>',
  ],
  ['<a href="#moreInfo">in</a>', '<a href="#moreInfo">in</a>'],
  ['<style>body { display: none }</style><svg><script>alert(1)</script></svg>', '<svg></svg>'],
])('cleans %s', (markup, clean) => {
  expect(cleanMarkup(markup)).toBe(clean);
});

it('escapes a text for content and attributes', () => {
  const element = document.createElement('div');
  const text = `<i>"Tom" & 'Jerry'</i>`;
  element.innerHTML = `<b title="${escapeMarkup(text)}">${escapeMarkup(text)}</b>`;
  expect(element.textContent).toBe(text);
  expect(element.querySelector('b')?.title).toBe(text);
});
