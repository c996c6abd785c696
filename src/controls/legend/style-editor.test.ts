/*
 * Drives the wfs-style component through the DOM, with real observables as its parameters. The
 * plain import registers it; edit binds it into a detached element and collects the panels
 * straight after, which works because the component is synchronous.
 */
import './style-editor';
import { expect, it } from 'vitest';
import { ko } from '../../view/kit';
import type { StyleEditorParams } from './style-editor';

function edit(params: StyleEditorParams) {
  const host = document.createElement('div');
  host.setAttribute('data-bind', "component: { name: 'wfs-style', params: $data }");
  ko.applyBindings(params, host);
  const panels = [...host.querySelectorAll('fieldset')];
  const type = (panel: number, text: string) => {
    const field = panels[panel]!.querySelector<HTMLInputElement>('[type="number"]')!;
    field.value = text;
    // Setting a value by script fires no event, and Knockout's value binding waits for this one.
    field.dispatchEvent(new Event('change'));
  };
  return { panels, type, headings: panels.map((panel) => panel.querySelector('legend')!.textContent) };
}

const color = ko.observable('#ff0000');

it('writes widths back as whole numbers and the size of a font as it was typed', () => {
  const stroke = { width: ko.observable(1), color, label: ko.observable('Line') };
  const font = { size: ko.observable<number | string>(9), color, type: ko.observable('Calibri') };
  const box = { borderWidth: ko.observable(2), color, borderColor: color };
  const { headings, type } = edit({ stroke, font, box });
  // A box makes two panels, so index 3 is the outline with its width.
  expect(headings).toEqual(['Line', 'Text style', 'Box', 'Outline']);
  type(0, '12.7');
  type(1, '12.7');
  // Emptied, so the width stays 2.
  type(3, '');
  expect([stroke.width(), font.size(), font.type(), box.borderWidth()]).toEqual([12, '12.7', 'Calibri', 2]);
});

it('shows only the parts that it is given, disabled as they were at first', () => {
  const disable = ko.observable(true);
  const { headings, panels } = edit({ fill: { color, disable } });
  // Comes too late to matter: the flag was read when the component was made.
  disable(false);
  expect(headings).toEqual(['Fill']);
  expect(panels[0]!.querySelector('input')!.matches(':disabled')).toBe(true);
});

// Guards against a select that falls back to its first option and writes that into the style.
it.for(['Georgia', '', undefined])('writes nothing by being shown, with the font %j', (given) => {
  const font = { size: ko.observable(9), color, type: ko.observable(given) };
  const { panels } = edit({ font } as StyleEditorParams);
  const shown = () => [font.type(), panels[0]!.querySelector('select')!.value];
  expect(shown()).toEqual([given, given ?? '']);
  font.type('Verdana');
  expect(shown()).toEqual(['Verdana', 'Verdana']);
});
