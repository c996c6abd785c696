/*
 * Connects the search to the page: results go to the legend, and the button opens the search mode.
 * The screen behind the button is loaded separately, when the control asks for it.
 */
import { filter, fromEvent } from 'rxjs';
import type { Control } from '../../interaction/control';
import { createScreenControl } from '../../interaction/modes/screen-control';
import { isFirstTap, pageElement } from '../../view/page-element';
import { SimpleSearchController } from '../result-entry';
import type { FeatureInfo, Panel, SearchBarInputs } from './search-screen';

/** The search's button, the application's mode "search", and the pins of the hits. */
export function createSearchBar(inputs: SearchBarInputs, panel: Panel, featureInfo: FeatureInfo): Control {
  const { search, workspace, lifetime } = inputs;
  // Connected here and not in the screen, so a text set on the handle reaches the legend even if
  // the bar was never opened.
  SimpleSearchController(search.activeSearchHandleMain, workspace.activeLegendHandleMain, lifetime);
  const button = pageElement('searchButton');
  return createScreenControl({
    modeName: 'search',
    button,
    presses: fromEvent<MouseEvent>(button, 'click').pipe(filter(isFirstTap)),
    load: () => import('./search-screen'),
    build: ({ createSearchScreen }) => createSearchScreen(inputs, panel, featureInfo),
    lifetime,
  });
}
