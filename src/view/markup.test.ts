/*
 * Runs markup through the cleaner and compares what is left, as text or in the live page. The
 * tables tell apart what is taken out, what stays, and which links get a window of their own. The
 * last tests check by hit testing that a holder contains its content, and that an escaped text
 * survives a round trip through the parser.
 */
import { expect, it } from 'vitest';
import { cleanMarkup, escapeMarkup, showMarkup } from './markup';

it.each([
  ['<b class="x">kept</b>', '<b class="x">kept</b>'],
  ['<a href="javascript:alert(1)">link</a>', '<a>link</a>'],
  [
    '<a href="https://example.com/">out</a>',
    '<a href="https://example.com/" target="_blank" rel="noopener">out</a>',
  ],
  ['<a href="#moreInfo">in</a>', '<a href="#moreInfo">in</a>'],
  ['<a href="mailto:a@example.com">in</a>', '<a href="mailto:a@example.com">in</a>'],
  ['<a href="tel:112">in</a>', '<a href="tel:112">in</a>'],
  ['<form action="https://example.com/"><input name="secret"></form>', '<input name="secret">'],
  ['<button popovertarget="a"></button><p id="a" popover></p>', '<button></button><p id="a"></p>'],
  ['<math href="/away"></math>', '<math></math>'],
  ['<svg><image href="a.png"></image></svg>', '<svg><image href="a.png"></image></svg>'],
  ['<style>body { display: none }</style><svg><script>alert(1)</script></svg>', '<svg></svg>'],
])('cleans %s', (markup, clean) => {
  // A forbidden form goes but its content stays, while a style goes with its text. The script
  // address is removed before the link hook looks, so that link gets no target.
  expect(cleanMarkup(markup)).toBe(clean);
});

it.each([
  '<a href="terms.html" target="_top">a</a>',
  '<a href="">a</a>',
  '<a href="//example.com/">a</a>',
  '<map name="m"><area href="https://example.com/"></map>',
  '<svg><a href="https://example.com/"></a></svg>',
  '<svg><a xlink:href="/away"></a></svg>',
])('opens %s in a window of its own', (markup) => {
  // Any address but "#", "mailto:" and "tel:" counts as leaving, even an empty one, and a target
  // that the markup brings is overwritten.
  const link = showMarkup(document.createElement('div'), markup).querySelector('a, area')!;
  expect([link.getAttribute('target'), link.getAttribute('rel')]).toEqual(['_blank', 'noopener']);
});

it('keeps styles, but lets nothing cover the page', () => {
  const markup = '<p style="position: fixed; inset: 0; width: 100vw; height: 100vh"></p>';
  const holder = showMarkup(document.body.appendChild(document.createElement('div')), markup);
  // The fixed paragraph takes no room in the flow, so without this the holder would be 0 pixels
  // high.
  holder.style.height = '20px';
  const isCovered = (y: number) => document.elementFromPoint(50, y) === holder.firstChild;
  // Containment makes the holder the frame of fixed content and clips it there: 18 pixels down is
  // inside its 20, 200 is outside. The first result also proves that the style was kept.
  expect([isCovered(holder.offsetTop + 18), isCovered(200)]).toEqual([true, false]);
  holder.remove();
});

it('escapes a text for content and attributes', () => {
  const element = document.createElement('div');
  const text = `<i>"Tom" & 'Jerry'</i>`;
  element.innerHTML = `<b title="${escapeMarkup(text)}">${escapeMarkup(text)}</b>`;
  expect(element.textContent).toBe(text);
  expect(element.querySelector('b')?.title).toBe(text);
});
