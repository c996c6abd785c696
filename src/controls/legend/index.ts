/*
 * Hands a screen control the legend's button, its clicks as a stream, and the two steps that load
 * and build the screen.
 */
import { fromEvent } from 'rxjs';
import type { Control, ControlInputs } from '../../interaction/control';
import { createScreenControl } from '../../interaction/modes/screen-control';
import { pageElement } from '../../view/page-element';

/** The legend's button, and the application's mode "legend". */
export function createLegend(inputs: ControlInputs): Control {
  const button = pageElement('legendButton');
  return createScreenControl({
    modeName: 'legend',
    button,
    presses: fromEvent(button, 'click'),
    // The dynamic import keeps the screen out of this module's static imports.
    load: () => import('./legend-screen'),
    build: ({ createLegendScreen }) => createLegendScreen(inputs),
    lifetime: inputs.lifetime,
  });
}
