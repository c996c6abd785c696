/*
 * Builds the legend panel and its header bar and joins them through one stream of views. Events of
 * the panel, the bar, the back button and the Escape key go into an orchestrator, whose `views`
 * show or hide the panel and tell when the screen wants to close. The returned `show` and `hide`
 * feed the same orchestrator.
 */
import './style-editor';
import { filter, merge, Subject } from 'rxjs';
import type { ControlInputs } from '../../interaction/control';
import type { Screen } from '../../interaction/modes/screen-control';
import { eventStream } from '../../kernel/events';
import { escapeStream, pageElement } from '../../view/page-element';
import { Bar, BarItemRenderer, ClickHandler, Composite, StreamObserver } from '../bar';
import { LegendBarStreamOrchestrator } from './navigation';
import { LegendPanel } from './panel';
import { createLegendPictogramProvider } from './pictograms';
import { LegendStatusProvider } from './status-provider';

/** The legend over the map, with its header bar. */
export function createLegendScreen(inputs: ControlInputs): Screen {
  const { shell, services, workspace, map, backButtonEventStream, lifetime } = inputs;
  const i18n = shell.i18nControlsTranslator;
  const panelElement = pageElement('legendPanelView');
  const barElement = pageElement('titleBar');

  const panel = new LegendPanel({
    activeLegendHandle: workspace.activeLegendHandleMain,
    nameProvider: workspace.nameProvider,
    legendStatusProvider: new LegendStatusProvider([map], lifetime),
    legendPictogramProvider: createLegendPictogramProvider(services),
    i18n,
    lifetime,
  });
  panel.render(panelElement);

  const left = new ClickHandler(i18n.getTranslation('Bootstrap.Mobile.Common', 'Back'));
  const right = new ClickHandler(i18n.getTranslation('Bootstrap.Mobile.Common', 'Back to the map'));
  // With these two subjects `show` and `hide` enter the same streams as the user's own actions, so
  // the view has a single source.
  const entered = new Subject<void>();
  const ended = new Subject<void>();
  const { views, elementsOf } = LegendBarStreamOrchestrator({
    i18n,
    backStream: merge(
      eventStream(left, 'clicked'),
      backButtonEventStream,
      escapeStream(panelElement),
      escapeStream(barElement),
    ),
    streams: {
      legend: merge(entered, eventStream(panel, 'onLegendEntryGone')),
      legendEntry: eventStream(panel, 'onLegendEntryShow'),
      map: merge(ended, eventStream(right, 'clicked')),
    },
  });
  // 'legendEntry' leaves the panel as it is, since the panel itself shows an entry's options;
  // passing it on would hide them.
  lifetime.subscribe(views, (view) => {
    if (view !== 'legendEntry') panel.setVisibility(view === 'legend');
  });

  const renderer = new BarItemRenderer(lifetime);
  const slot = (name: Parameters<typeof elementsOf>[0]) =>
    StreamObserver(elementsOf(name), renderer, lifetime);
  // The widths 2, 8 and 2 add up to the 12 columns of one row.
  const headerBar = new Bar(
    [
      { plugin: Composite([slot('left'), left]), col: { xs: 2 }, custom: 'text-left element-left' },
      { plugin: slot('center'), col: { xs: 8 }, custom: 'text-center element-center' },
      { plugin: Composite([slot('right'), right]), col: { xs: 2 }, custom: 'text-right element-right' },
    ],
    false,
  );
  headerBar.render(barElement);

  let isOn = false;
  return {
    show() {
      headerBar.show();
      isOn = true;
      entered.next();
    },
    hide() {
      headerBar.hide();
      // Comes before `ended.next()`: a Subject calls its subscribers at once, and the filter of
      // `closeStream` would otherwise still find `isOn` true and let the 'map' view through.
      isOn = false;
      ended.next();
    },
    // A legend that closes because another mode begins must not ask for the map's.
    closeStream: views.pipe(filter((view) => view === 'map' && isOn)),
  };
}
