/*
 * Checks on a small page that elements come back by id from the copies taken at construction, lose
 * their bindings, and that a later addition is kept with a warning.
 */
import { expect, test, vi } from 'vitest';
import { ko } from '../view/kit';
import { DomElementsRestorer } from './dom-elements-restorer';

test('elements return to their first state, unbound, and what a script added stays', () => {
  document.body.innerHTML =
    '<main><p id="a" data-bind="text: name">first</p><p id="kept" class="keep"></p></main>';
  const restorer = new DomElementsRestorer('main > *:not(.keep)');
  const name = ko.observable('bound');
  ko.applyBindings({ name }, document.getElementById('a')!);
  document.querySelector('main')!.insertAdjacentHTML('beforeend', '<p id="added">added</p>');
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});

  restorer.restore();
  // The second call replaces what the first put in, so the stored copies must not have gone into
  // the page themselves.
  restorer.restore();
  expect([...document.querySelectorAll('main > *')].map(({ textContent }) => textContent)).toEqual([
    'first',
    '',
    'added',
  ]);
  expect(name.getSubscriptionsCount()).toBe(0);
  expect(warn).toHaveBeenCalledWith(expect.anything(), expect.stringContaining('"added"'));
  warn.mockRestore();
  // The main element has no id under which a copy could be kept.
  expect(() => new DomElementsRestorer('main')).toThrow(
    'InvalidArgument: DOM element id must be non-empty string',
  );
});
