import { merge } from 'rxjs';
import { EventDispatcher, eventStream } from '../../kernel/events';
import { onFirstUse } from '../../kernel/first-use';
import { ActiveModelHandle } from '../../kernel/handles';
import { pageElement } from '../../view/page-element';
import { SimpleButtonViewModel } from '../../view/templates';
import type { Control, ControlInputs } from '../control';
import { ModeController } from '../modes/mode-controllers';
import { filterStreamByMode } from '../modes/mode-streams';
import type { DrawingGestures } from './inputs';
import type { DrawingScenarioBuilder } from './scenario-builder';
import type { DrawingInteractionMessage } from './scenarios';

export type { DrawingScenarioBuilder };

export interface Drawing extends Control {
  /** A "tap" fired here puts a point, and a "hold" closes a run of points. */
  readonly drawingMapEventDispatcher: EventDispatcher<DrawingGestures>;
  readonly drawingScenarioBuilderFactory: { create(): Promise<DrawingScenarioBuilder> };
  /** What the drawing asks of the user next. */
  readonly createGeometryMessageHandle: ActiveModelHandle<DrawingInteractionMessage>;
  /** Shows the button that puts a point where the device is. */
  readonly locateMeDrawingDomElementsModeController: ModeController;
}

/** Drawing has no mode of its own: whoever executes a scenario forwards the gestures, and shows what it wants shown. */
export function createDrawing(inputs: ControlInputs): Drawing {
  const { modes, lifetime } = inputs;
  const locateButton = new SimpleButtonViewModel();
  locateButton.hide();
  locateButton.render(pageElement('drawing-locateme-button'));
  const presses = eventStream(locateButton, 'clicked');

  const drawingMapEventDispatcher = new EventDispatcher<DrawingGestures>();
  const createGeometryMessageHandle = new ActiveModelHandle<DrawingInteractionMessage>();
  const getCreator = onFirstUse(lifetime, async () =>
    (await import('./scenarios')).createScenarios(inputs, {
      drawingMapEventDispatcher,
      createGeometryMessageHandle,
      locationBasedDrawingInputStream: merge(
        filterStreamByMode(
          modes.activeApplicationModeHandle,
          'createFeature',
          'editFeatureGeometry',
        )(presses),
        filterStreamByMode(modes.activeMapSubmodeHandle, 'measure')(presses),
      ),
    }),
  );
  return {
    drawingMapEventDispatcher,
    drawingScenarioBuilderFactory: { create: async () => (await getCreator())() },
    createGeometryMessageHandle,
    locateMeDrawingDomElementsModeController: new ModeController([locateButton]),
  };
}
