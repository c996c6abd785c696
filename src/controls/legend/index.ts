import './style-editor';
import { filter, fromEvent, merge, Subject } from 'rxjs';
import type { Control, ControlInputs } from '../../interaction/control';
import { DomElementsModeController, ModeController } from '../../interaction/modes/mode-controllers';
import type { Activatable } from '../../interaction/modes/modes';
import { eventStream } from '../../kernel/events';
import { escapeStream, pageElement } from '../../view/page-element';
import { Bar, BarItemRenderer, ClickHandler, Composite, StreamObserver } from '../bar';
import { LegendBarStreamOrchestrator } from './navigation';
import { LegendPanel } from './panel';
import { createLegendPictogramProvider } from './pictograms';
import { LegendStatusProvider } from './status-provider';

/** The legend over the map, with its button, its header bar and the application's mode "legend". */
export function createLegend(inputs: ControlInputs): Control {
  const { shell, services, workspace, map, backButtonEventStream, lifetime } = inputs;
  const i18n = shell.i18nControlsTranslator;
  const legendButton = pageElement('legendButton');
  const panelElement = pageElement('legendPanelView');
  const barElement = pageElement('titleBar');
  legendButton.hidden = false;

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
  lifetime.subscribe(views, (view) => {
    if (view !== 'legendEntry') panel.setVisibility(view === 'legend');
  });

  const renderer = new BarItemRenderer(lifetime);
  const slot = (name: Parameters<typeof elementsOf>[0]) =>
    StreamObserver(elementsOf(name), renderer, lifetime);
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
  const navigation: Activatable = {
    activate() {
      isOn = true;
      entered.next();
    },
    deactivate() {
      isOn = false;
      ended.next();
    },
  };
  // A legend that closes because another mode begins must not ask for the map's.
  const closedByUser = views.pipe(filter((view) => view === 'map' && isOn));
  return {
    application: {
      map: [new DomElementsModeController([legendButton])],
      legend: [new ModeController([headerBar]), navigation],
    },
    triggers: { application: { legend: [fromEvent(legendButton, 'click')], map: [closedByUser] } },
  };
}
