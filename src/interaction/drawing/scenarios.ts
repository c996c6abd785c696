/*
 * Wires the drawing to the rest of the program and hands out a function that makes scenario
 * builders. Taps, holds and location-based input are merged into one stream, which a builder
 * subscribes to only while it executes. The coordinate system is awaited once, before any builder
 * exists, so making a builder is synchronous.
 */
import { merge, type Observable } from 'rxjs';
import { checkIfIsString, checkThat } from '../../kernel/checks';
import type { ActiveModelHandleLike, Claimable } from '../../kernel/contracts';
import { getLogger, logFailure } from '../../kernel/logging';
import type { ControlInputs } from '../control';
import { createPositionAlerts } from '../position/position-alerts';
import { FeatureSetDrawingAdapterFactory } from './drawing-adapter';
import {
  type DrawingGestures,
  DrawingInputProvider,
  LocationBasedDrawingInputProvider,
  RecenteringDrawingInputProcessorDecorator,
  SimpleCloseDrawingInputProcessor,
  SimpleDrawingInputProcessor,
} from './inputs';
import { DrawingScenarioBuilder } from './scenario-builder';
import { DrawingLegendEntryModelFactory } from './temporary-layers';

/** What the drawing asks of the user next. */
export class DrawingInteractionMessage {
  constructor(private readonly message: string) {
    checkIfIsString('message', message);
    // An empty message from an operation is refused here, while the step that carries it begins to
    // wait.
    checkThat(message !== '', 'message must not be empty');
  }

  getMessage(): string {
    return this.message;
  }
}

export interface DrawingSources {
  readonly drawingMapEventDispatcher: Claimable<DrawingGestures>;
  readonly locationBasedDrawingInputStream: Observable<unknown>;
  readonly createGeometryMessageHandle: Pick<ActiveModelHandleLike<DrawingInteractionMessage>, 'loadModel'>;
}

const logger = getLogger('Drawing');

/** Answers what makes builders. Each draws into a layer of its own; all hear the same input, in EPSG:4326. */
export async function createScenarios(inputs: ControlInputs, sources: DrawingSources) {
  const { models, workspace, map, positionProvider, temporaryLayers, lifetime } = inputs;
  const crs = await models.crsManager.getCRS({ base: 'EPSG:4326' });
  const put = SimpleDrawingInputProcessor(models.coordinatesTransformer, crs);
  // Either source can put a point, and an error in either ends the merged stream, which fails the
  // execution that listens. The location-based branch wraps the same `put`, so both give points in
  // the same coordinate system.
  const inputStream = merge(
    DrawingInputProvider(sources.drawingMapEventDispatcher, {
      tap: put,
      hold: SimpleCloseDrawingInputProcessor,
    }),
    LocationBasedDrawingInputProvider(
      positionProvider,
      sources.locationBasedDrawingInputStream,
      RecenteringDrawingInputProcessorDecorator(put, workspace.activeCameraPositionHandleMain, map),
      createPositionAlerts(inputs),
    ),
  );
  const drawingAdapterFactory = new FeatureSetDrawingAdapterFactory(
    DrawingLegendEntryModelFactory(models.modelManager, 'defaultStyle'),
    temporaryLayers,
  );
  const drawingInteractionMessagesOrchestrator = {
    setMessage(text: string): void {
      // The message is constructed before `loadModel` is called, so a refused text is thrown to
      // the builder and fails the execution. A rejected load goes only to the log handler, and the
      // drawing continues.
      sources.createGeometryMessageHandle
        .loadModel(new DrawingInteractionMessage(text))
        .catch(logFailure(logger, 'Showing the message of the drawing'));
    },
  };
  return () =>
    new DrawingScenarioBuilder({
      inputStream,
      drawingAdapterFactory,
      drawingInteractionMessagesOrchestrator,
      lifetime,
    });
}
