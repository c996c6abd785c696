/*
 * Binds real markup to small view models and then works on either side: it writes an observable
 * and reads the page, or sends a DOM event and reads the observable or callback. This covers
 * sliders, a sortable list, the `featureSetIn` rule with its message, and the colour picker. The
 * body is emptied after each test, but `localStorage` is not, which matters to the picker because
 * it remembers colours there.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { ko } from './kit';
import { isValidated } from './validation';

function render(markup: string, viewModel: object): HTMLElement {
  const element = document.createElement('div');
  element.innerHTML = markup;
  document.body.append(element);
  ko.applyBindings(viewModel, element);
  return element;
}

afterEach(() => document.body.replaceChildren());

it('keeps a slider in step with its observables and reports the end of a slide', () => {
  // The observable may hold a number or a text, as the percentage below shows.
  const viewModel = {
    opacity: ko.observable<number | string>(35),
    isEnabled: ko.observable(false),
    setOpacity: vi.fn(),
  };
  const element = render(
    `<input data-slider-min="0" data-slider-max="100"
       data-bind="slider: { value: opacity, isEnabled: isEnabled, slideStop: setOpacity }, attr: { 'data-slider-value': opacity }">`,
    viewModel,
  );
  const slider = element.querySelector('input')!;
  expect([slider.type, slider.value, slider.disabled]).toEqual(['range', '35', true]);

  // The text arrives as 60: neither the percent sign nor the fraction reaches the slider.
  viewModel.opacity('60.4%');
  viewModel.isEnabled(true);
  expect([slider.value, slider.disabled]).toEqual(['60', false]);

  // Setting `value` from a script fires no event, so the end of the slide is sent by hand. The
  // callback gets the number 80, not the field's text.
  slider.value = '80';
  slider.dispatchEvent(new Event('change'));
  expect(viewModel.setOpacity).toHaveBeenCalledWith({ value: 80 });
});

it('gives a slider a knob for each number of a list', () => {
  const viewModel = { range: ko.observable<unknown>([2, '7.2']), max: ko.observable(10), onStop: vi.fn() };
  const element = render(
    '<input data-bind="slider: { value: range, maxValue: max, slideStop: onStop }">',
    viewModel,
  );
  const knobs = () => [...element.querySelectorAll('input')];
  expect(knobs().map(({ value }) => value)).toEqual(['2', '7']);
  // The limit has to rise first: a range input clamps its value, so 40 would become 10 under the
  // old maximum.
  viewModel.max(50);
  knobs()[1]!.value = '40';
  knobs()[1]!.dispatchEvent(new Event('change'));
  // Only the second knob moved, yet the callback gets the whole list, with the untouched 2 in its
  // place.
  expect(viewModel.onStop).toHaveBeenCalledExactlyOnceWith({ value: [2, 40] });
  // A single number in place of the list leaves one knob.
  viewModel.range(5);
  expect(knobs().map(({ value }) => value)).toEqual(['5']);
});

describe('webgis-sortable', () => {
  // The first of five items is dropped at the end, index 4. Without `reversed` the position counts
  // from the bottom, 4 - 4 = 0; with `reversed: false` it counts from the top and is 4.
  it.each([
    { config: {}, position: 0 },
    { config: { reversed: false }, position: 4 },
  ])('tells the dragged item its position with $config', ({ config, position }) => {
    // Items and configuration write to one list, so that the order of their calls can be checked
    // too.
    const calls: unknown[] = [];
    const items = [0, 1, 2, 3, 4].map((id) => ({
      id,
      setPosition: (to: number) => calls.push([id, to]),
    }));
    const element = render(
      `<ul data-bind="webgis-sortable: { collection: items, config: config }">
         <li style="height: 20px" data-bind="text: id"></li>
       </ul>`,
      { items: ko.observableArray(items), config: { ...config, onUpdateEnd: () => calls.push('end') } },
    );
    const [first] = element.querySelectorAll('li');
    const point = (type: string, clientY: number) =>
      first?.dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, clientY }));
    point('pointerdown', 0);
    // Five rows of 20 pixels end well above 200, so the pointer is below the last row.
    point('pointermove', 200);
    point('pointerup', 200);
    expect(calls).toEqual([[0, position], 'end']);
    // `setPosition` only records here and the collection is unchanged, so the rows must stand in
    // its order again after the drag.
    expect(element.querySelector('ul')?.textContent?.replace(/\s/g, '')).toBe('01234');
  });
});

describe('featureSetIn', () => {
  // Values that are not texts pass, as does the empty text. Digits are optional, so `[,]` counts
  // as a pair, and so is the semicolon between pairs. At most one space may follow a comma, and a
  // number has at most one point, which rules out `1.2.3`. The last row repeats a good pair twenty
  // times before a wrong end, which must be refused without a long search.
  it.each([
    [undefined, true],
    ['', true],
    [7, true],
    ['[1.5,2]; [-3, 4]', true],
    ['[,]', true],
    ['[1 2]', false],
    ['[1,  2]', false],
    ['[1,2] x', false],
    ['[1.,.2][-,3]', true],
    ['[1.2.3,4]', false],
    [`${'[123,456];'.repeat(20)}x`, false],
  ])('judges %j', (value, isValid) => {
    // `error` is computed from the value at once; whether it is shown plays no part here.
    const observable = ko.observable<unknown>(value).extend({ featureSetIn: true });
    expect(isValidated(observable) && observable.error() === undefined).toBe(isValid);
  });

  it('marks the field and shows its message once the value has changed', () => {
    const text = ko.observable('[1 2]').extend({ featureSetIn: true });
    const element = render('<input data-bind="textInput: text">', { text });
    const state = () => [
      element.querySelector('input')?.className,
      element.querySelector('.help-block')?.textContent,
    ];
    // The text breaks the rule from the start, but an error shows only after a change.
    expect(state()).toEqual(['', '']);
    text('[1 3]');
    expect(state()).toEqual(['has-error has-feedback', "It's not a valid feature set"]);
    // The message element stays behind the field and is merely emptied.
    text('[1,3]');
    expect(state()).toEqual(['', '']);
  });
});

describe('colorPicker', () => {
  // Binds a field, presses the button that the binding adds and returns the first dialog of the
  // document.
  const open = (color: ko.Observable<string>, options = {}) => {
    const binding = 'value: color, colorPicker: { color: color, options: options }';
    const element = render(`<input data-bind="${binding}">`, { color, options });
    element.querySelector<HTMLElement>('.color-button')?.click();
    return document.querySelector('dialog')!;
  };
  // The event does not bubble, so it reaches only listeners on the field itself or capturing ones
  // above it.
  const fill = (field: HTMLInputElement, value: string) => {
    field.value = value;
    field.dispatchEvent(new Event('input'));
  };

  it('writes what is chosen as rgb text and offers it again', async () => {
    // Colours remembered by earlier tests would otherwise stand in the first row.
    localStorage.clear();
    const color = ko.observable('#ff0000');
    const picker = open(color);
    const [text, opacity] = picker.querySelectorAll('input');
    expect(text?.value).toBe('#ff0000');
    fill(text!, 'teal');
    // Opacity is entered in percent: 50 becomes the 0.5 in the text expected below.
    fill(opacity!, '50');
    picker.querySelector<HTMLElement>('[value="accept"]')?.click();
    await vi.waitFor(() => expect(color()).toBe('rgba(0, 128, 128, 0.5)'));
    expect(open(color).querySelector('.color-row button')?.ariaLabel).toBe('rgba(0, 128, 128, 0.5)');
  });

  it.each([
    ['showInput', '[type="text"]'],
    ['showAlpha', 'label'],
    ['showPalette', '.color-rows'],
    ['showInitial', '.color-now > button'],
    ['showButtons', '.modal-footer'],
  ])('leaves out one part without %s', (option, part) => {
    const picker = open(ko.observable('red'), { [option]: false });
    // The list must hold exactly the one part, so hiding another along with it would fail as well.
    expect([...picker.querySelectorAll('[style*="display: none"]')]).toEqual([picker.querySelector(part)]);
  });

  it('without buttons writes each change at once, also no colour, and keeps the last under its own key', async () => {
    const color = ko.observable('#ff0000');
    const options = { showButtons: false, allowEmpty: true, preferredFormat: 'rgb', localStorageKey: 'own' };
    const picker = open(color, options);
    const text = picker.querySelector('input')!;
    expect(text.value).toBe('rgb(255, 0, 0)');
    fill(text, '');
    // Read straight after the input, without waiting, since there is no button to confirm the
    // change.
    expect(color()).toBe('');
    fill(text, 'blue');
    expect(color()).toBe('rgb(0, 0, 255)');
    picker.click();
    // The key holds the last colour, blue, and not the empty one chosen before it.
    await vi.waitFor(() => expect(localStorage.getItem('own')).toBe('rgb(0, 0, 255)'));
  });

  it('refuses what is no colour and keeps the old one when cancelled', async () => {
    const color = ko.observable('#ff0000');
    const picker = open(color);
    fill(picker.querySelector('input')!, 'no colour');
    expect(picker.querySelector<HTMLButtonElement>('[value="accept"]')?.disabled).toBe(true);
    picker.querySelector<HTMLElement>('.cancel')?.click();
    // The colour is compared only once the dialog is gone, so that a write made while closing
    // would be noticed.
    await vi.waitFor(() => expect(picker.isConnected).toBe(false));
    expect(color()).toBe('#ff0000');
  });
});
