/*
 * Tests the layout of a bar's cells, its answers to scripts and the markup and clicks of its
 * items. The width test measures rendered boxes, so it needs an environment that does layout and
 * applies the stylesheet.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Lifetime } from '../kernel/lifetime';
import { Bar, BarItemRenderer } from './bar';

let lifetime: Lifetime;
beforeEach(() => {
  lifetime = new Lifetime();
});
// Ending the lifetime takes the renderer's click listener off the document, which outlives each
// test.
afterEach(() => {
  lifetime.end();
  document.body.replaceChildren();
});

it('lays its cells out on the grid and answers a script that adds one', () => {
  const element = document.createElement('nav');
  const plugin = { render: vi.fn() };
  const reporter = { success: vi.fn(), fail: vi.fn() };
  const bar = new Bar([]);
  bar.render(element);
  bar.__initialize(reporter);
  bar.add({ plugin, col: { xs: 2, sm: 4 }, offset: { sm: 1 } }, 'callback');
  // Without `col` the bar calls `fail` and adds no cell, which is why only one is found below.
  bar.add({ plugin } as never, 'callback', 'errback');
  const cells = [...element.querySelectorAll('.bar > *')];
  expect(cells.map(({ className }) => className)).toEqual(['col-xs-2 col-sm-4 offset-sm-1']);
  expect(reporter.success.mock.calls).toEqual([['callback', { pluginDiv: cells[0] }]]);
  expect(reporter.fail.mock.calls).toEqual([['errback', 'config.col required']]);
});

// A twelfth of 360 pixels is 30. The first cell takes three, from 0 to 90; the second skips one
// and takes five, from 120 to 270.
it('gives each cell its twelfths of the width', () => {
  const element = document.body.appendChild(document.createElement('nav'));
  element.style.width = '360px';
  const plugin = { render: () => {} };
  new Bar([
    { plugin, col: { xs: 3 } },
    { plugin, col: { xs: 5 }, offset: { xs: 1 } },
  ]).render(element);
  const { x } = element.getBoundingClientRect();
  const cells = [...element.querySelectorAll('.bar > *')].map((cell) => cell.getBoundingClientRect());
  expect(cells.flatMap(({ left, right }) => [left - x, right - x])).toEqual([0, 90, 120, 270]);
});

// Covers the order of choice: no description or only a title gives nothing, an error wins over an
// icon, text is escaped, and an icon without a handler gets no `href`.
it.each([
  [undefined, ''],
  [{ title: 'Nothing to show' }, ''],
  [{ error: 'Failed', icon: ['icon-map'] }, 'Failed'],
  [{ text: '<b>' }, '&lt;b&gt;'],
  [{ icon: ['a', 'b'] }, '<a class="smart-bar-menu-address"><i class="a b"></i></a>'],
])('renders %j', (description, markup) => {
  expect(new BarItemRenderer(lifetime).render(description)).toBe(markup);
});

it('calls only the latest handler of an icon', () => {
  const { render } = new BarItemRenderer(lifetime);
  // Both handlers are stored under the id "go", so the second replaces the first.
  const handlers = [vi.fn(), vi.fn()];
  for (const clickHandler of handlers)
    document.body.innerHTML = render({ icon: ['a'], id: 'go', clickHandler });
  // The click starts at the inner icon and bubbles to the document, where the listener finds the
  // anchor around it.
  document.querySelector('i')!.click();
  expect(handlers.map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
});
