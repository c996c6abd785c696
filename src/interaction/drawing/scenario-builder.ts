import { from, type Observable } from 'rxjs';
import type { Point } from '../../geo';
import { EventSourceMixin, eventStream } from '../../kernel/events';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';
import { createDeferred, keepPending } from '../../kernel/promises';
import { SerialQueue } from '../../kernel/queues';
import type { DrawingEvent, FeatureSetDrawingAdapter } from './drawing-adapter';
import type { DrawingInput } from './inputs';
import {
  type DrawingOperation,
  drawingOperationFactory,
  type OperationOptions,
  type OperationType,
  type Step,
  type StepsCallback,
} from './operations';
import { Progress, type Put } from './progress';

/** An execution begins with the three states false, and so does an undo, which then tells the points that remain. */
export interface ScenarioEvents {
  'drawing-event': { readonly type: 'point'; readonly id: string | undefined; readonly point: Point };
  'is-closable': boolean;
  'is-clearable': boolean;
  'is-undoable': boolean;
}

type Adapter = Pick<FeatureSetDrawingAdapter, 'begin' | 'clear'>;

export interface ScenarioInputs {
  /** Listened to only while an execution runs. */
  readonly inputStream: Observable<DrawingInput>;
  readonly drawingAdapterFactory: { create(): Promise<Adapter>; dispose(adapter: Adapter): Promise<void> };
  readonly drawingInteractionMessagesOrchestrator: { setMessage(message: string): void };
  readonly lifetime: Lifetime;
}

interface Execution {
  /** Holds the listening to the input. Ended from outside, it cancels the execution. */
  readonly lifetime: Lifetime;
  readonly adapter: Promise<Adapter>;
  readonly steps: readonly Step[];
  progress: Progress;
  readonly complete: () => void;
  readonly fail: (error: unknown) => void;
}

const logger = getLogger('DrawingScenarioBuilder');

/** Lets the user draw the shapes of a list of operations, point by point, into a layer of its own. */
export class DrawingScenarioBuilder extends EventSourceMixin<ScenarioEvents> {
  private readonly operations: DrawingOperation[] = [];
  private steps: readonly Step[] | undefined;
  private adapter: Promise<Adapter> | undefined;
  private execution: Execution | undefined;
  /** What earlier executions left in the layer. */
  private finishedDrawings: readonly DrawingEvent[] = [];
  /** Apart from the drawing itself, so that a handler may wait for `undo` or `clear`. */
  private readonly announcements = new SerialQueue();

  constructor(private readonly inputs: ScenarioInputs) {
    super('DrawingScenarioBuilder');
  }

  /** The callback runs on the first execution; operations that are added after it never run. */
  readonly addOperation = (type: OperationType, options: OperationOptions, steps: StepsCallback): this => {
    this.operations.push(drawingOperationFactory.create({ type }, options, steps));
    return this;
  };

  /** Answers the points that were put, or nothing when the drawing is cleared before it is complete. */
  readonly execute = async (): Promise<Point[] | undefined> => {
    if (this.execution !== undefined) throw new Error('InvalidState: The drawing is being executed already');
    if (this.inputs.lifetime.hasEnded) return undefined;
    this.steps ??= this.operations.flatMap((operation) => operation.initialize());
    const answer = createDeferred<Point[] | undefined>();
    const execution = this.begin(this.steps, answer.resolve);
    const { lifetime, adapter, fail } = execution;
    adapter.catch(fail);
    const listening = this.inputs.inputStream.subscribe({
      next: (input) => this.take(execution, [input]),
      error: fail,
    });
    lifetime.add(() => listening.unsubscribe());
    this.replay(execution, []);
    return answer.promise;
  };

  /** From the first point of an execution until its end. */
  readonly isActive = (): boolean => (this.execution?.progress.points.length ?? 0) > 0;

  readonly getStream = (): Observable<ScenarioEvents['drawing-event']> => eventStream(this, 'drawing-event');

  /** Draws the running execution anew without its last point. */
  readonly undo = async (): Promise<void> => {
    const { execution } = this;
    if (execution === undefined) return;
    const cleared = execution.adapter.then((adapter) => adapter.clear());
    this.draw(execution, this.finishedDrawings);
    this.replay(execution, execution.progress.inputsBeforeLastPoint);
    await cleared;
  };

  /** Cancels a running execution, and deletes all that is drawn. */
  readonly clear = async (): Promise<void> => {
    this.execution?.lifetime.end();
    this.finishedDrawings = [];
    await this.adapter?.then((adapter) => adapter.clear(), toldByExecution);
  };

  /** Takes the layer off the map. It stops no execution: `clear` does. */
  readonly dispose = async (): Promise<void> => {
    const { adapter } = this;
    this.adapter = undefined;
    this.finishedDrawings = [];
    await adapter?.then((made) => this.inputs.drawingAdapterFactory.dispose(made), toldByExecution);
  };

  /** The first answer counts. */
  private begin(steps: readonly Step[], answer: (points: Promise<Point[]> | undefined) => void): Execution {
    const lifetime = this.inputs.lifetime.child();
    const end = (outcome: Promise<Point[]>): void => {
      answer(keepPending(outcome));
      lifetime.end();
    };
    const execution: Execution = {
      lifetime,
      adapter: this.getAdapter(),
      steps,
      progress: new Progress(steps),
      complete: () => {
        const { events, points } = execution.progress;
        this.finishedDrawings = [...this.finishedDrawings, ...events];
        // Handlers hear the last point before the caller has the answer.
        end(execution.adapter.then(() => this.announcements.run(() => points)));
      },
      fail: (error) => end(Promise.reject(error)),
    };
    this.execution = execution;
    lifetime.add(() => {
      this.execution = undefined;
      answer(undefined);
    });
    return execution;
  }

  /** One that could not be made is tried again by the next execution. */
  private getAdapter(): Promise<Adapter> {
    this.adapter ??= this.inputs.drawingAdapterFactory.create().catch((error) => {
      this.adapter = undefined;
      throw error;
    });
    return this.adapter;
  }

  private replay(execution: Execution, inputs: readonly DrawingInput[]): void {
    execution.progress = new Progress(execution.steps);
    this.announce(() => states.map((state) => this._emit(state, false)));
    this.draw(execution, [...execution.progress.events]);
    this.take(execution, inputs);
  }

  private take(execution: Execution, inputs: readonly DrawingInput[]): void {
    const { progress } = execution;
    try {
      const drawnAlready = progress.events.length;
      for (const input of inputs) {
        const put = progress.take(input);
        if (put !== undefined) this.announcePut(put, progress.points.length);
      }
      this.draw(execution, progress.events.slice(drawnAlready));
      const { waitingStep } = progress;
      if (waitingStep === undefined) execution.complete();
      else this.inputs.drawingInteractionMessagesOrchestrator.setMessage(waitingStep.messageGenerator());
    } catch (error) {
      execution.fail(error);
    }
  }

  /** What waits for the same adapter reaches it in the order of the calls. */
  private draw({ adapter, fail }: Execution, events: readonly DrawingEvent[]): void {
    adapter.then((made) => made.begin(from(events))).catch(fail);
  }

  private announcePut({ id, position, isFinal }: Put, pointCount: number): void {
    this.announce(() => [this._emit('drawing-event', { type: 'point', id, point: position })]);
    this.announce(() => [
      isFinal && this._emit('is-closable', true),
      this._emit('is-clearable', true),
      this._emit('is-undoable', !(isFinal && pointCount === 1)),
    ]);
  }

  private announce(emit: () => readonly unknown[]): void {
    this.announcements.run(() => Promise.all(emit())).catch(logFailure(logger, 'A handler of the drawing'));
  }
}

const states = ['is-closable', 'is-clearable', 'is-undoable'] as const;

/** An adapter that could not be made has nothing to remove, and `execute` has answered the failure. */
const toldByExecution = (): void => {};
