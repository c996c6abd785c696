/*
 * Renders the agreement screen into a real page with stubbed translations, text and platform, then
 * works it as a user would. The tests cover the events of the two buttons, the platforms that
 * offer a rejection, and what a click on a web link does.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { SimpleView } from '../../view/templates';
import { EulaViewModel, eulaTemplate } from './eula-screen';

const text =
  '<p>Read <a href="https://example.com/terms">the terms</a> or <a href="mailto:a@example.com">write</a></p>';

/**
 * The element must hang in the document, because checkVisibility answers false for a detached one.
 * The translation stub returns the key itself, so buttons are found by labels such as 'Accept'.
 */
function render(platform: string) {
  const element = document.createElement('div');
  document.body.append(element);
  const viewModel = new EulaViewModel(
    { getTranslation: (_group, key) => key },
    { getEula: () => ({ version: 1, text }) },
    { getPlatform: () => platform },
  );
  new SimpleView(viewModel, eulaTemplate).render(element);
  const button = (name: string) => element.querySelector<HTMLElement>(`button[aria-label="${name}"]`)!;
  return { element, viewModel, button };
}

afterEach(() => document.body.replaceChildren());

test('the buttons tell what the user decides', async () => {
  const { viewModel, button } = render('android');
  const decided: string[] = [];
  viewModel.on('on-eula-accepted', (event) => decided.push(event));
  viewModel.on('on-eula-rejected', (event) => decided.push(event));
  button('Accept').click();
  button('Reject').click();
  await vi.waitFor(() => expect(decided).toEqual(['on-eula-accepted', 'on-eula-rejected']));
});

test.each([
  ['android', true],
  ['ios', false],
  ['windows', false],
  ['browser', false],
])('on %s the agreement can be rejected: %s', (platform, isRejectable) => {
  expect(render(platform).button('Reject').checkVisibility()).toBe(isRejectable);
});

test("the agreement's web pages open in a window of their own", () => {
  // The stub keeps a real window from opening and records the arguments.
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  const { element } = render('android');
  const link = element.querySelector<HTMLElement>('a[href^="https"]')!;
  // The event must be cancelable, or defaultPrevented would stay false whatever the screen does;
  // bubbling lets a listener on a surrounding element handle it.
  const click = new MouseEvent('click', { bubbles: true, cancelable: true });
  link.dispatchEvent(click);
  expect(click.defaultPrevented).toBe(true);
  expect(open.mock.calls).toEqual([['https://example.com/terms', '_blank', 'noopener']]);
  open.mockRestore();
});
