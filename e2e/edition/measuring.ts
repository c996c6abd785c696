/*
 * Measures a place, a length or an area while the map is in the sub-mode "measure". Taps and holds
 * go to a shared dispatcher, the drawing tells the points it gets, and the result is written into
 * the tool bar. One lifetime spans the time the mode is active, and a child of it spans each
 * measurement. activate has to run before measure, since it sets both the outer lifetime and the
 * writer.
 */
import type { Rooms, SharedParts } from '../../src/app/parts';
import { createSideBarButton } from '../../src/controls/side-bar-button';
import type { Point } from '../../src/geo';
import type { DrawingScenarioBuilder } from '../../src/interaction/drawing';
import { ModeFilter } from '../../src/interaction/modes/mode-streams';
import type { Activatable } from '../../src/interaction/modes/modes';
import type { Lifetime } from '../../src/kernel/lifetime';
import { getLogger, logFailure } from '../../src/kernel/logging';
import type { FeatureEvent } from '../../src/map';
import { escapeMarkup } from '../../src/view/markup';
import { showToolBar } from './tool-bar';

/**
 * No result is written below fewestPoints: an area with two corners still shows the earlier text,
 * and the third corner brings the first figure. The const assertion keeps each step a literal
 * type, so that it can name a method of the operation.
 */
const tools = {
  point: { shape: 'point', step: 'acquirePoint', fewestPoints: 1, message: 'Tap a place' },
  length: { shape: 'line', step: 'acquireMultiPoint', fewestPoints: 2, message: 'Tap along the line' },
  area: { shape: 'polygon', step: 'acquireMultiPoint', fewestPoints: 3, message: 'Tap the corners' },
} as const;

const logger = getLogger('Measuring');

/** The map's sub-mode "measure": taps and the locate button put points, and a hold ends the shape. */
export function createMeasuring({ shell, modes, lifetime }: Rooms, shared: SharedParts) {
  const { drawingMapEventDispatcher, drawingScenarioBuilderFactory, createGeometryMessageHandle } = shared;
  let shown: Lifetime | undefined;
  let measurement: Lifetime | undefined;
  let builder: DrawingScenarioBuilder | undefined;
  let write: (markup: string) => void;

  /** Begins a measurement in place of the one before. */
  async function measure(type: keyof typeof tools): Promise<void> {
    measurement?.end();
    const own = shown!.child();
    measurement = own;
    const [drawing, core] = await Promise.all([
      drawingScenarioBuilderFactory.create(),
      shared.measurementCore(),
    ]);
    // Another tool may have been chosen, or the mode left, during the wait. Going on would put
    // this drawing in place of the newer builder, and Undo would then act on the wrong one.
    if (own.hasEnded) return;
    builder = drawing;
    // Disposal waits for the clearing and follows even if that fails.
    own.add(() => drawing.clear().finally(drawing.dispose).catch(logFailure(logger, 'Removing the drawing')));

    const { shape, step, fewestPoints, message } = tools[type];
    const results = core.measurementResultProviderFactory.create({ type });
    const unitSystemType = shell.platform.localStorage.getItem('measurementSystemUnit') ?? 'metric';
    let points: Point[] = [];
    // The drawing begins like this, also after an undo, and then tells each point that it has.
    own.on(drawing, 'is-clearable', async (_event, hasPoints) => {
      if (hasPoints) return;
      points = [];
      write(escapeMarkup((await createGeometryMessageHandle.getModel())?.getMessage() ?? ''));
    });
    own.on(drawing, 'drawing-event', async (_event, { point }) => {
      points.push(point);
      if (points.length >= fewestPoints) write(await results.getResult(points, { unitSystemType }));
    });
    // The listeners above are attached before execute, so they are there for the first event of
    // the drawing.
    drawing.addOperation(shape, {}, (operation) => operation[step]({ message }));
    drawing.execute().catch(logFailure(logger, 'Drawing'));
  }

  const mode: Activatable = {
    activate() {
      shown = lifetime.child();
      write = showToolBar(
        {
          Point: () => measure('point'),
          Length: () => measure('length'),
          Area: () => measure('area'),
          // Until the first drawing has loaded there is no builder, and Undo does nothing.
          Undo: async () => builder?.undo(),
          Done: modes.mapModeController.resetToInitialState,
        },
        shown,
      );
      // Length is the tool to begin with. The bar comes first, because measure writes its hints
      // there.
      return measure('length');
    },
    deactivate: () => shown?.end(),
  };

  const toDrawing = (gesture: 'tap' | 'hold') =>
    ModeFilter(
      modes.activeMapSubmodeHandle,
      'measure',
      lifetime,
    )((event: FeatureEvent) => drawingMapEventDispatcher.fireEvent(gesture, event));
  return {
    row: createSideBarButton('Measure', 'Measure a place, a length or an area', undefined, () =>
      modes.mapModeController.setMode('measure'),
    ),
    controllers: [mode, shared.locateMeDrawingDomElementsModeController],
    onTap: toDrawing('tap'),
    onHold: toDrawing('hold'),
  };
}
