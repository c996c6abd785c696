/*
 * Registers the Knockout component wfs-style, a form with a panel for each part of a style that
 * the host passes in. Fields write into the host's observables as soon as they change; there is no
 * step to apply or cancel. The view model copies each part and replaces or adds only what the
 * fields need, such as widths that accept whole numbers.
 */
import './style-editor.css';
import { ko } from '../../view/kit';

type Flag = ko.Observable<boolean> | boolean;
type Color = ko.Observable<string>;
type Width = ko.Observable<number>;

/** The parts of a style that the host wants edited; every edit is written into its observables. */
export interface StyleEditorParams {
  readonly stroke?: { width: Width; color: Color; label: ko.Observable<string>; disable?: Flag };
  readonly fill?: { color: Color; disable?: Flag };
  readonly font?: {
    color: Color;
    size: ko.Observable<number | string>;
    type: ko.Observable<string>;
    disable?: Flag;
  };
  readonly box?: { color: Color; borderWidth: Width; borderColor: Color; boxColorPickerOptions?: object };
}

const line = (label: string, field: string) => `<label><span>${label}</span>${field}</label>`;
const number = (name: string) => `<input type="number" min="0" data-bind="value: ${name}">`;
const color = (name: string, options = '{}') =>
  `<input type="text" data-bind="value: ${name}, colorPicker: { color: ${name}, options: ${options} }">`;
/**
 * Knockout's `with` leaves out the panel when the part is undefined, and otherwise lets names such
 * as width resolve inside the part. Disabling the fieldset disables every field in it.
 */
const panel = (part: string, heading: string, ...lines: string[]) => `
<!-- ko with: ${part} -->
<fieldset class="panel-wfs-style" data-bind="disable: isDisabled">${heading}${lines.join('')}</fieldset>
<!-- /ko -->`;

const template = [
  panel(
    'stroke',
    '<legend data-bind="text: label"></legend>',
    line('Width', number('width')),
    line('Color', color('color')),
  ),
  panel('fill', '<legend>Fill</legend>', line('Color', color('color'))),
  panel(
    'font',
    '<legend>Text style</legend>',
    line('Color', color('color')),
    line('Size', `${number('size')}px`),
    line('Font', '<select data-bind="options: types, value: type, valueAllowUnset: true"></select>'),
  ),
  panel('box', '<legend>Box</legend>', line('Fill', color('color', 'pickerOptions'))),
  panel(
    'box',
    '<legend>Outline</legend>',
    line('Width', `${number('borderWidth')}px`),
    line('Color', color('borderColor')),
  ),
].join('');

/** A field that is emptied leaves the width as it was. */
const wholeNumber = (target: Width) =>
  ko.pureComputed<number | string>({
    read: target,
    write: (text) => {
      // '12.7' gives 12; an empty text gives NaN and is dropped.
      const value = Number.parseInt(String(text), 10);
      if (!Number.isNaN(value)) target(value);
    },
  });

const fontTypes = ['Arial', 'Calibri', 'Comic Sans MS'];

/** A font of the style's own is offered too, also when the user has tried another. */
function fontTypesWith(type: ko.Observable<string>) {
  // Read once, before any edit, so the original font stays on offer. With Georgia at first and
  // Verdana set later, the list is the three fixed fonts, Georgia and Verdana; duplicates and
  // empty names drop out.
  const first = type.peek();
  return ko.pureComputed(() => [...new Set([...fontTypes, first, type()])].filter(Boolean));
}

/**
 * Takes a plain flag or an observable, and a missing one counts as false. The result is a plain
 * boolean, so later changes of the flag have no effect.
 */
const isDisabled = ({ disable }: { disable?: Flag }): boolean => Boolean(ko.unwrap(disable));

/**
 * The wrapped members come after the spread, or the host's own would replace them.
 */
const createViewModel = ({ stroke, fill, font, box }: StyleEditorParams) => ({
  stroke: stroke && { ...stroke, width: wholeNumber(stroke.width), isDisabled: isDisabled(stroke) },
  fill: fill && { ...fill, isDisabled: isDisabled(fill) },
  font: font && { ...font, types: fontTypesWith(font.type), isDisabled: isDisabled(font) },
  box: box && {
    ...box,
    borderWidth: wholeNumber(box.borderWidth),
    pickerOptions: box.boxColorPickerOptions ?? {},
    isDisabled: false,
  },
});

// Synchronous, so that the fields can be there as soon as the bindings are applied.
ko.components.register('wfs-style', { template, viewModel: { createViewModel }, synchronous: true });
