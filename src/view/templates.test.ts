/*
 * Builds small pieces of markup in the live document, lets the template code render into them and
 * reads back what the page then holds. The elements hang on the body because parts with
 * `data-add-to` are searched for in the whole document and because visibility is partly measured
 * by layout. The first groups follow a template from its text to its place and through the
 * `webgisPlugin` binding; the rest switch view models and a mask on and off.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { ko } from './kit';
import { createMask } from './mask';
import { SimpleButtonViewModel, SimpleView, SimpleViewModel, WebgisBindingPlugin } from './templates';

/**
 * Opens the protected lookup of moved parts to the tests; `text` is what the bound template shows.
 */
class Screen extends WebgisBindingPlugin {
  readonly text = 'bound';
  part(name: string) {
    return this._getElementByTemplateName(name);
  }
}

function newElement(markup = ''): HTMLElement {
  const element = document.createElement('div');
  element.innerHTML = markup;
  document.body.append(element);
  return element;
}

// A leftover `section` or `script` would be found by the selectors of the next test.
afterEach(() => document.body.replaceChildren());

describe('template insertion', () => {
  it('appends the template and moves marked parts, also into the template itself', () => {
    const element = newElement('<i></i>');
    const screen = new Screen();
    // The selector can find the section of the same template because the content is appended
    // before its parts are placed.
    screen.addTemplateToElement(
      '<section></section><script type="text/html" data-add-to="section" name="row"><b>1</b><b>2</b></script>',
      element,
    );
    // The script stays where it was inserted; what moves is the first element parsed from its
    // text, so the second `<b>` goes nowhere.
    expect([...element.children].map(({ localName }) => localName)).toEqual(['i', 'section', 'script']);
    expect(element.querySelector('section')?.innerHTML).toBe('<b>1</b>');
    expect(screen.part('row')).toBe(element.querySelector('b'));

    // Each insertion replaces the map of names, so `row` is forgotten although its element still
    // stands in the section.
    screen.addTemplateToElement('<p></p>', element);
    expect(screen.part('row')).toBeUndefined();
  });

  // The first row has a selector that would match, so it is the missing name alone that is
  // refused.
  it.each([
    [
      '<script data-add-to="body"><b></b></script>',
      "ArgumentError: add-to script must have the attribute 'name'",
    ],
    [
      '<script data-add-to=".nowhere" name="row"><b></b></script>',
      "StateError: Cannot find element specified by the selector '.nowhere'",
    ],
  ])('refuses %s after the insertion', (template, message) => {
    const element = newElement();
    expect(() => new Screen().addTemplateToElement(`<p></p>${template}`, element)).toThrow(message);
    // Parts are placed after the append, so an error there leaves the rest of the template in the
    // page.
    expect(element.querySelector('p')).not.toBeNull();
  });

  it('checks the element first, then the template', () => {
    const insert = (template?: string, element?: Element) => () =>
      new Screen().addTemplateToElement(template as string, element as Element);
    // With both arguments absent, the message about the element wins.
    expect(insert()).toThrow('InvalidArgument: handler is required');
    expect(insert(undefined, newElement())).toThrow('InvalidArgument: template is required');
  });
});

describe('webgisPlugin', () => {
  it('renders views into plain copies that keep their classes, also those added later', () => {
    const element = newElement(
      '<div data-bind="foreach: views"><p data-bind="attr: { class: \'cell\' }, webgisPlugin: $data"></p></div>',
    );
    const view = () => new SimpleView(new Screen(), '<b data-bind="text: text"></b>');
    const views = ko.observableArray([view()]);
    ko.applyBindings({ views }, element);
    // Pushed after the binding, so this view is rendered by the update of `foreach`.
    views.push(view());
    // The expected paragraphs have the class that `attr` set but no `data-bind` of their own,
    // while the markup inside keeps its attribute.
    expect(element.firstElementChild?.innerHTML).toBe(
      '<p class="cell"><b data-bind="text: text">bound</b></p>'.repeat(2),
    );
  });

  it('hands the element of a container item to its callback and refuses an item without a plug-in', () => {
    const callback = vi.fn();
    const plugin = { render: vi.fn() };
    const element = newElement('<p data-bind="webgisPlugin: item"></p>');
    ko.applyBindings({ item: { config: { plugin }, callback } }, element);
    expect(plugin.render).toHaveBeenCalledWith(element.querySelector('p'));
    expect(callback).toHaveBeenCalledWith(element.querySelector('p'));
    // Knockout wraps errors thrown by a binding in a longer message; a string given to `toThrow`
    // needs only to be part of it.
    expect(() =>
      ko.applyBindings({ item: { config: {} } }, newElement('<p data-bind="webgisPlugin: item"></p>')),
    ).toThrow('InvalidArgument: plugin is not defined');
  });
});

it('shows and hides a simple screen', () => {
  const element = newElement();
  const screen = new SimpleViewModel('<p data-bind="visible: isVisible"></p>');
  screen.render(element);
  const display = () => element.querySelector('p')?.style.display;
  expect(display()).toBe('none');
  screen.show();
  // Knockout shows an element by clearing its inline `display`, hence the empty text and not
  // `block`.
  expect(display()).toBe('');
  screen.hide();
  expect(display()).toBe('none');
});

it('announces the taps on a button of the page', async () => {
  const element = newElement('<button data-bind="click: onClick, visible: isVisible"></button>');
  const button = new SimpleButtonViewModel();
  const onClicked = vi.fn();
  button.on('clicked', onClicked);
  button.render(element);
  element.querySelector('button')?.click();
  // The listener gets the event's name and then its payload, which is undefined for a tap.
  await vi.waitFor(() => expect(onClicked).toHaveBeenCalledWith('clicked', undefined));
});

it('shows and hides a button that the page had hidden', () => {
  // The button itself is rendered, not its wrapper, since `render` takes `hidden` off the very
  // element it is given.
  const element = newElement('<button hidden data-bind="visible: isVisible"></button>').firstElementChild!;
  const button = new SimpleButtonViewModel();
  button.render(element);
  button.hide();
  // Counts layout boxes, which sees both the inline style and the attribute: had `hidden` stayed,
  // `show` would clear the style and still leave no box.
  expect(element.getClientRects()).toHaveLength(0);
  button.show();
  expect(element.getClientRects()).toHaveLength(1);
});

it('shows a mask together with those of its plug-ins that can be shown', () => {
  const loader = { render: vi.fn(), show: vi.fn(), hide: vi.fn() };
  // The second plug-in has no `show` or `hide`, so calling them on it unchecked would throw.
  const mask = createMask([{ plugin: loader }, { plugin: { render: vi.fn() } }]);
  const element = newElement();
  mask.render(element);
  const layer = element.querySelector<HTMLElement>('.mask')!;
  expect(layer.style.display).toBe('none');
  // A plug-in is rendered into a child of the layer, not into the layer itself.
  expect(loader.render).toHaveBeenCalledWith(layer.firstElementChild);
  mask.show();
  expect(layer.style.display).toBe('');
  expect(loader.show).toHaveBeenCalledOnce();
  mask.hide();
  expect(layer.style.display).toBe('none');
  expect(loader.hide).toHaveBeenCalledOnce();
});
