/*
 * Adds a button after a text field and, on a click, opens a modal dialog for choosing a colour.
 * Inside the dialog the input's text and the opacity are the two editable states; the resulting
 * colour is computed from both and is undefined while the text cannot be read. Closing the dialog,
 * or each change when there are no buttons, passes the result to a callback that writes it to the
 * binding. The chosen colour then joins the recent ones in local storage.
 */
import * as ko from 'knockout';
import { lifetimeOfBindings } from './binding-lifetime';
import { parseTemplate } from './markup';

export interface ColorPickerOptions {
  /**
   * An observable is written through; a plain text is replaced on the options object itself.
   */
  color: ko.Observable<string> | string;
  readonly options?: Partial<PickerSettings>;
}

interface PickerSettings {
  readonly showInput: boolean;
  /** An emptied input chooses no colour, which is written as the empty text. */
  readonly allowEmpty: boolean;
  readonly showAlpha: boolean;
  readonly showPalette: boolean;
  readonly palette: readonly (readonly string[])[];
  readonly showInitial: boolean;
  /** Without "Choose" and "Cancel", each change counts at once, and a tap beside the picker closes it. */
  readonly showButtons: boolean;
  /** Where the recent colours are kept; without one, they are not. */
  readonly localStorageKey: string | false;
  /** Of the input's text. What is written is always rgb text. */
  readonly preferredFormat: keyof typeof formats;
}

/**
 * Each text becomes one row of swatches in the dialog, split at its spaces.
 */
const paletteRows = [
  '#000000 #434343 #666666 #cccccc #d9d9d9 #ffffff',
  '#980000 #ff0000 #ff9900 #ffff00 #00ff00 #00ffff #4a86e8 #0000ff #9900ff #ff00ff',
  '#e6b8af #f4cccc #fce5cd #fff2cc #d9ead3 #d0e0e3 #c9daf8 #cfe2f3 #d9d2e9 #ead1dc #dd7e6b #ea9999 #f9cb9c #ffe599 #b6d7a8 #a2c4c9 #a4c2f4 #9fc5e8 #b4a7d6 #d5a6bd #cc4125 #e06666 #f6b26b #ffd966 #93c47d #76a5af #6d9eeb #6fa8dc #8e7cc3 #c27ba0 #a61c00 #cc0000 #e69138 #f1c232 #6aa84f #45818e #3c78d8 #3d85c6 #674ea7 #a64d79 #5b0f00 #660000 #783f04 #7f6000 #274e13 #0c343d #1c4587 #073763 #20124d #4c1130',
].map((row) => row.split(' '));

/**
 * Spread beneath the binding's own options at every opening, so a binding names only what differs.
 */
const defaults: PickerSettings = {
  showInput: true,
  allowEmpty: false,
  showAlpha: true,
  showPalette: true,
  palette: paletteRows,
  showInitial: true,
  showButtons: true,
  localStorageKey: 'vorlit.colorpicker.recently_used_list',
  preferredFormat: 'hex',
};

/**
 * The rgb form passes full opacity because the slider holds the opacity apart from the text.
 */
const formats = { hex: (hex: string) => hex, rgb: (hex: string) => toRgbText(hex, 100) };

const recentColorsCount = 6;

const buttonTemplate =
  '<button type="button" class="icon-button color-button" aria-label="Choose colour"></button>';

/**
 * The "Choose" button has no type and thus submits the form, which closes the dialog with the
 * return value 'accept'. The other buttons are of type "button" so that they don't submit it.
 */
const dialogTemplate = `
<dialog class="modal color-picker" aria-label="Choose colour">
  <form method="dialog">
    <div class="color-now">
      <button type="button" class="color-swatch" aria-label="Initial colour" data-bind="visible: showInitial, style: { color: initial }, click: restore"></button>
      <span class="color-swatch" data-bind="style: { color: color() || 'transparent' }"></span>
      <input type="text" aria-label="Colour" autocapitalize="none" autocomplete="off" spellcheck="false" data-bind="visible: showInput, textInput: text, css: { 'has-error': color() === undefined }">
    </div>
    <label data-bind="visible: showAlpha">Opacity <input type="range" min="0" max="100" data-bind="textInput: opacity"></label>
    <div class="color-rows" data-bind="visible: showPalette, foreach: rows">
      <div class="color-row" data-bind="foreach: $data">
        <button type="button" class="color-swatch" data-bind="style: { color: $data }, attr: { 'aria-label': $data }, click: $root.pick"></button>
      </div>
    </div>
    <div class="modal-footer" data-bind="visible: showButtons">
      <button type="button" class="modal-footer-button cancel left" aria-label="Cancel" data-bind="click: cancel"><span class="icon-reject"></span></button>
      <button class="modal-footer-button accept right" value="accept" aria-label="Choose" data-bind="enable: color() !== undefined"><span class="icon-accept"></span></button>
    </div>
  </form>
</dialog>`;

/** Puts a button behind a colour's text field that opens a picker; what is chosen is written as rgb text. */
export const colorPickerBinding: ko.BindingHandler<ColorPickerOptions> = {
  init(element: HTMLInputElement, valueAccessor) {
    const binding = valueAccessor();
    const button = parseTemplate(buttonTemplate).firstElementChild as HTMLElement;
    const lifetime = lifetimeOfBindings(element);
    const show = () => {
      button.style.color = ko.unwrap(binding.color);
    };
    // Repaints the button whenever an observable colour changes, and stops when the field is
    // removed.
    ko.computed(show, undefined, { disposeWhenNodeIsRemoved: element });
    element.after(button);
    lifetime.add(() => button.remove());
    const write = (color: string) => {
      // An open picker can outlast the field; what it chooses then is dropped.
      if (lifetime.hasEnded) return;
      if (ko.isObservable(binding.color)) binding.color(color);
      else binding.color = color;
    };
    lifetime.listen(button, 'click', () => {
      if (!element.disabled) openPicker(ko.unwrap(binding.color), { ...defaults, ...binding.options }, write);
    });
  },
};

function openPicker(initial: string, settings: PickerSettings, write: (color: string) => void): void {
  const { allowEmpty, showAlpha, showButtons, palette, localStorageKey, preferredFormat } = settings;
  const format = formats[preferredFormat];
  const recentColors = localStorageKey ? readRecentColors(localStorageKey) : [];
  // A text that is no colour starts the picker at opaque black.
  const start = readColor(initial) ?? { hex: '#000000', opacity: 100 };
  const text = ko.observable(allowEmpty && !initial ? '' : format(start.hex));
  const opacity = ko.observable<number | string>(start.opacity);
  // Three outcomes: the empty text for "no colour" where that is allowed, undefined for unreadable
  // text, otherwise rgb text.
  const color = ko.pureComputed(() => {
    if (allowEmpty && text().trim() === '') return '';
    const typed = readColor(text());
    // Opacity in the typed text and on the slider multiply: 'rgba(255, 0, 0, 0.5)' with the slider
    // at 50 gives 50 * 50 / 100 = 25, written as 'rgba(255, 0, 0, 0.25)'. The slider delivers
    // text, hence the conversion.
    return typed && toRgbText(typed.hex, showAlpha ? (typed.opacity * Number(opacity())) / 100 : 100);
  });
  // Splits a colour over the two states: 'rgba(255, 0, 0, 0.5)' puts '#ff0000' in the input, under
  // the hex format, and 50 on the slider.
  const pick = (picked: string) => {
    const next = readColor(picked) ?? start;
    text(format(next.hex));
    opacity(next.opacity);
  };

  const dialog = parseTemplate(dialogTemplate).firstElementChild as HTMLDialogElement;
  // A dialog must be in the document before it can be shown as modal.
  document.body.append(dialog);
  const rows = [recentColors, ...palette];
  const viewModel = {
    ...settings,
    initial,
    text,
    opacity,
    color,
    rows,
    pick,
    restore: () => pick(initial),
    cancel: () => dialog.close(),
  };
  ko.applyBindings(viewModel, dialog);
  dialog.showModal();
  let chosen: string | undefined;
  const choose = () => {
    // Unreadable text keeps the last choice, while the empty text passes, since it is neither null
    // nor undefined.
    chosen = color() ?? chosen;
    if (chosen !== undefined) write(chosen);
  };
  if (!showButtons) {
    color.subscribe(choose);
    // The backdrop counts as the dialog itself, whose own box the form fills.
    dialog.addEventListener('click', ({ target }) => target === dialog && dialog.close());
  }
  // Runs however the dialog closes. "Cancel" closes it without a return value, so nothing is
  // written then.
  dialog.addEventListener('close', () => {
    if (dialog.returnValue === 'accept') choose();
    ko.removeNode(dialog);
    // Neither a cancelled picker nor the choice of no colour changes the recent list.
    if (!chosen || !localStorageKey) return;
    // A repeated colour moves to the front: choosing c with a, b, c stored gives c, a, b.
    const colors = [chosen, ...recentColors.filter((recent) => recent !== chosen)];
    localStorage.setItem(localStorageKey, colors.slice(0, recentColorsCount).join(';'));
  });
}

/**
 * The hex text has the form '#rrggbb', without opacity.
 */
interface Color {
  readonly hex: string;
  /** In percent. */
  readonly opacity: number;
}

/** Understands every colour that a style sheet may hold. */
function readColor(text: string): Color | undefined {
  const context = document.createElement('canvas').getContext('2d');
  // A canvas ignores a fill style it cannot read and keeps its former one, so without this check
  // bad text would pass as black.
  if (context === null || !CSS.supports('color', text)) return undefined;
  context.fillStyle = text;
  // Reading the style back normalises it: opaque colours come as '#rrggbb', translucent ones as
  // rgba text.
  const normal = context.fillStyle;
  if (normal.startsWith('#')) return { hex: normal, opacity: 100 };
  // 'transparent' comes back as 'rgba(0, 0, 0, 0)' and so gives '#000000' with opacity 0.
  const [red = 0, green = 0, blue = 0, alpha = 1] = (normal.match(/[\d.]+/g) ?? []).map(Number);
  const hex = `#${[red, green, blue].map((part) => part.toString(16).padStart(2, '0')).join('')}`;
  return { hex, opacity: Math.round(alpha * 100) };
}

/**
 * The offsets skip the '#': '#ff9900' with opacity 50 gives 'rgba(255, 153, 0, 0.5)'.
 */
function toRgbText(hex: string, opacity: number): string {
  const parts = [1, 3, 5].map((start) => Number.parseInt(hex.slice(start, start + 2), 16)).join(', ');
  return opacity === 100 ? `rgb(${parts})` : `rgba(${parts}, ${opacity / 100})`;
}

function readRecentColors(key: string): string[] {
  // With nothing stored, the split yields one empty text, which the filter below removes as it is
  // no colour.
  const colors = (localStorage.getItem(key) ?? '').split(';');
  return colors.filter((color) => readColor(color) !== undefined);
}
