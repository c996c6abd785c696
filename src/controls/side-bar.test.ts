/*
 * Tests the side bar, its panel and its buttons against a small page that is built anew for each
 * test. Most tests go through create, which wires a side bar with one button and subscribes onOpen
 * to its opening stream, while the panel is also tested by itself. Streams are subscribed through
 * the shared lifetime, so ending it, in a test or after it, cuts them off.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { Lifetime } from '../kernel/lifetime';
import { createSideBar } from './side-bar';
import { createSideBarButton } from './side-bar-button';
import { SideBarPanel } from './side-bar-panel';

let lifetime: Lifetime;
const onOpen = vi.fn();
const onTap = vi.fn();

beforeEach(() => {
  // The mocks live as long as the module, so without this the call counts of one test would run on
  // into the next.
  vi.clearAllMocks();
  lifetime = new Lifetime();
  document.body.innerHTML = `
    <div id="sideBarSwipeOverlay"></div>
    <section>
      <div id="map"></div>
      <div id="sideBarButton"><button></button></div>
      <div id="screen" class="skipReload" tabindex="-1"></div>
      <div id="sidebar"></div>
      <div id="sidebarMask"></div>
    </section>`;
});

afterEach(() => {
  lifetime.end();
  document.body.replaceChildren();
});

/**
 * The assertion hides a null from the compiler alone: a selector that matches nothing fails where
 * its result is used.
 */
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;
const glyph = { getType: () => 'glyph' as const, getUnicode: () => '\uE913' };
/**
 * Needs the page from beforeEach, because createSideBar looks its elements up there.
 */
const create = () => {
  const button = createSideBarButton('Configurations', 'Current', glyph, onTap);
  const { sideBarGroup, mapSubmodes, triggers } = createSideBar({ sideBarPlugins: [button] });
  lifetime.subscribe(triggers.mapSubmodes.sideBar[0], onOpen);
  const [sideBarCloseStream] = triggers.mapSubmodes.featureInfo;
  return { button, sideBarGroup, sideBarModeController: mapSubmodes.sideBar[0], sideBarCloseStream };
};
/**
 * A positive distance goes right: 60 presses at 200 and lets go at 260, and -60 lets go at 140.
 * The release is sent to the window, not to the element.
 */
const swipe = (element: Element, distance: number) => {
  for (const [target, type, clientX] of [
    [element, 'pointerdown', 200],
    [window, 'pointerup', 200 + distance],
  ] as const) {
    target.dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, clientX }));
  }
};

it('asks for its mode and for the end of it, until its map application ends', () => {
  const onClose = vi.fn();
  lifetime.subscribe(create().sideBarCloseStream, onClose);
  // The first two steps ask to open, by click and by swipe from the edge. The other five ask to
  // close: mask, close button, Escape, and a swipe to the left on the menu and on the mask.
  const useEverything = () => {
    find('#sideBarButton button').click();
    swipe(find('#sideBarSwipeOverlay'), 60);
    find('#sidebarMask > .mask').click();
    find('.hideSidebar').click();
    find('.sideBarButton').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    swipe(find('.sideBarButton'), -60);
    swipe(find('#sidebarMask > .mask'), -60);
  };
  useEverything();
  expect(onOpen).toHaveBeenCalledTimes(2);
  expect(onClose).toHaveBeenCalledTimes(5);
  lifetime.end();
  // The same steps once more must leave the counts at 2 and 5.
  useEverything();
  expect(onOpen).toHaveBeenCalledTimes(2);
  expect(onClose).toHaveBeenCalledTimes(5);
});

it('takes the focus, keeps it from what it covers, and gives it back to the menu button', () => {
  const { sideBarModeController, sideBarCloseStream } = create();
  const onClose = vi.fn();
  lifetime.subscribe(sideBarCloseStream, onClose);
  // The ids come in document order. The screen and the mask are expected to stay usable while the
  // menu is open.
  const covered = () => [...document.querySelectorAll('[inert]')].map(({ id }) => id);
  sideBarModeController.activate();
  expect(find('#sidebar').contains(document.activeElement)).toBe(true);
  expect(covered()).toEqual(['map', 'sideBarButton']);
  sideBarModeController.deactivate();
  expect(document.activeElement).toBe(find('#sideBarButton button'));
  expect(covered()).toEqual([]);
  // Giving the focus back also fires focusout in the side bar, but the panel is hidden by then, so
  // this does not count as a request to close.
  expect(onClose).not.toHaveBeenCalled();

  sideBarModeController.activate();
  // Here the focus leaves while the menu is still shown, which does ask for the close. The menu no
  // longer holds the focus when it is hidden, so the screen keeps it.
  find('#screen').focus();
  expect(onClose).toHaveBeenCalledOnce();
  sideBarModeController.deactivate();
  expect(document.activeElement).toBe(find('#screen'));
});

it('the panel shows one item at a time, by its pointer or its config, until its title row hides it', () => {
  const weather = { plugin: createSideBarButton('Rain'), icon: ['icon-map', 'large'], title: 'Weather' };
  const plain = { plugin: createSideBarButton('Plain') };
  const panel = new SideBarPanel([weather, plain]);
  panel.render(find('#sidebar'));
  // Matches only if the panel is active and the item is shown, so an empty list means that nothing
  // is open.
  const shown = () =>
    [...document.querySelectorAll('.sidebar.active .shown .sideBarButtonTitle')].map(
      ({ textContent }) => textContent,
    );
  // One icon that carries both classes and one title row: the plain item gets neither.
  expect(document.querySelectorAll('.sidebar_pointer > .icon-map.large, .sidebar_title')).toHaveLength(2);
  // The steps build on each other. The pointer belongs to the weather item: its first click
  // replaces 'Plain', its second finds that item active and closes the panel.
  const steps: [() => void, string[]][] = [
    [() => panel.showPlugin(plain), ['Plain']],
    [() => find('.sidebar_pointer').click(), ['Rain']],
    [() => find('.sidebar_pointer').click(), []],
    [() => panel.showPlugin(weather), ['Rain']],
    [() => find('.sidebar_title .hideSidebar').click(), []],
  ];
  for (const [step, titles] of steps) {
    step();
    expect(shown()).toEqual(titles);
  }
});

describe('a button', () => {
  it('hands its view model to its handler and hides and shows at once', () => {
    const { button, sideBarGroup } = create();
    // Added after the side bar was rendered, to show that the list on the page follows.
    sideBarGroup.add(createSideBarButton('Weather'));
    const titles = [...document.querySelectorAll('.sideBarButtonTitle')].map(
      ({ textContent }) => textContent,
    );
    expect(titles).toEqual(['Configurations', 'Weather']);
    find('.sideBarButton').click();
    expect(onTap.mock.calls[0]?.[0]).toBe(button.viewModel);
    button.viewModel.hide();
    expect(find('.sideBarButton').style.display).toBe('none');
    button.viewModel.show();
    expect(find('.sideBarButton').style.display).toBe('');
  });

  it('keeps its headline when the new one is no text, and shows a new one in the next side bar', () => {
    const { button } = create();
    // Renders into a fresh element each time, as the next side bar would, since a rendered button
    // does not follow setHeadline.
    const headline = () => {
      const element = document.createElement('div');
      button.render(element);
      return element.querySelector('.sideBarButtonHeadline')?.textContent;
    };
    button.viewModel.setHeadline('Current: Trees');
    // The cast gets a number past the compiler, so that the check at run time is what refuses it.
    expect(() => button.viewModel.setHeadline(5 as never)).toThrow(
      'InvalidArgument: headline must be a string',
    );
    expect(headline()).toBe('Current: Trees');
  });
});
