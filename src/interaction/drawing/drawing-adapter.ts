import type { Observable } from 'rxjs';
import type { Point } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { Factory } from '../../kernel/factories';
import { IdGen } from '../../kernel/ids';
import { getLogger, logFailure } from '../../kernel/logging';
import { SerialQueue } from '../../kernel/queues';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import { type DrawingMode, LineDrawingMode, PointDrawingMode, PolygonDrawingMode } from './drawing-modes';
import type { FeatureSetEditor } from './feature-set-editor';
import { FeatureSetEditorFactory, type TemporaryLayers } from './temporary-layers';

/** "open-point", "open-line" or "open-polygon" begins a shape, "put" adds a position, "close" ends it. */
export interface DrawingEvent {
  readonly type: string;
  readonly position?: Point;
}

const modes = { point: PointDrawingMode, line: LineDrawingMode, polygon: PolygonDrawingMode };

const drawingModeFactory = new Factory<DrawingMode>(
  Object.entries(modes).map(([mode, create]) => ({
    pattern: [{ mode }],
    creator: (_pattern: unknown, editor: FeatureSetEditor) => create(editor),
  })),
);

const logger = getLogger('FeatureSetDrawingAdapter');

/** Draws what a stream of steps and positions says into one editor. */
export class FeatureSetDrawingAdapter {
  private readonly id = IdGen();
  private readonly turns = new SerialQueue();
  private mode: DrawingMode | undefined;

  constructor(private readonly featureSetEditor: FeatureSetEditor) {}

  readonly getId = (): string => this.id;

  /** Done when the stream ends. A step that fails costs only itself. */
  readonly begin = (stream: Observable<DrawingEvent>): Promise<void> =>
    stream.forEach((event) => {
      this.turns.run(() => this.draw(event)).catch(logFailure(logger, `The drawing step "${event.type}"`));
    });

  /** Waits for the steps before it, which would else be drawn afterwards, and stay. */
  readonly clear = (): Promise<unknown> => this.turns.run(this.featureSetEditor.clear);

  private async draw({ type, position }: DrawingEvent): Promise<void> {
    if (type.startsWith('open-')) {
      this.mode = drawingModeFactory.create({ mode: type.split('-').at(-1) }, this.featureSetEditor);
      await this.mode.start();
    } else if (type === 'close') {
      await this.mode?.close();
    } else if (type === 'put' || type === 'move') {
      checkThat(position !== undefined, 'position must be provided');
      await this.mode?.[type]({ position });
    }
  }
}

/** Gives each adapter a layer of its own, above all others. */
export class FeatureSetDrawingAdapterFactory {
  private readonly layers = new Map<FeatureSetDrawingAdapter, FeatureSetEditorFactory>();

  constructor(
    private readonly drawingLegendEntryModelFactory: { create(): LegendEntryModelBase },
    private readonly temporaryLayers: TemporaryLayers,
  ) {}

  readonly create = async (): Promise<FeatureSetDrawingAdapter> => {
    const layer = new FeatureSetEditorFactory(
      this.drawingLegendEntryModelFactory.create(),
      this.temporaryLayers,
    );
    const adapter = new FeatureSetDrawingAdapter(await layer.create());
    this.layers.set(adapter, layer);
    return adapter;
  };

  readonly dispose = async (adapter: FeatureSetDrawingAdapter): Promise<void> => {
    await this.layers.get(adapter)?.dispose();
    this.layers.delete(adapter);
  };
}
