import type { Point } from '../../geo';
import type { DrawingEvent } from './drawing-adapter';
import type { DrawingInput } from './inputs';
import type { AcquireStep, Step } from './operations';

/** A point as its step has completed it. */
export interface Put extends DrawingEvent {
  readonly type: 'put';
  readonly position: Point;
  readonly id: string | undefined;
  readonly style: object;
  /** With this point the drawing has all that it needs. */
  readonly isFinal: boolean;
}

const isAcquireStep = (step: Step): step is AcquireStep => step.type.startsWith('acquire-');

/** How far a list of inputs leads through the steps of a scenario. It knows nothing of the map or of time. */
export class Progress {
  readonly points: Point[] = [];
  /** All that there is to draw so far. */
  readonly events: DrawingEvent[] = [];
  /** Those that had an effect. */
  private readonly inputs: DrawingInput[] = [];
  private readonly stepsLeft: Step[];
  /** The points that the last run still lacks; -1 while nothing is counted. */
  private countdown = -1;

  constructor(steps: readonly Step[]) {
    this.stepsLeft = [...steps];
    this.passToNextQuestion();
  }

  /** The step that waits for input; nothing once the drawing is complete. */
  get waitingStep(): AcquireStep | undefined {
    return this.stepsLeft.find(isAcquireStep);
  }

  /** The inputs that lead to the state before the last point. */
  get inputsBeforeLastPoint(): DrawingInput[] {
    const lastPoint = this.inputs.map(({ type }) => type).lastIndexOf('put');
    return this.inputs.slice(0, Math.max(lastPoint, 0));
  }

  take(input: DrawingInput): Put | undefined {
    const [step, ...later] = this.stepsLeft.filter(isAcquireStep);
    if (step === undefined || (input.type === 'close' && step.type === 'acquire-point')) return undefined;
    this.inputs.push(input);
    const put = input.type === 'put' ? this.complete(input.position, step, later) : undefined;
    if (put !== undefined) {
      this.points.push(put.position);
      this.events.push(put);
    }
    if (input.type === 'close' || step.type === 'acquire-point') {
      this.stepsLeft.shift();
      this.passToNextQuestion();
    }
    return put;
  }

  private complete(position: Point, step: AcquireStep, [next, ...further]: readonly AcquireStep[]): Put {
    const put = { type: 'put', position, style: step.styleGenerator() } as const;
    if (step.type === 'acquire-point') {
      const isRestOptional =
        next?.type === 'acquire-multipoint' && next.minimumPointsNumber === 0 && further.length === 0;
      return { ...put, id: step.id, isFinal: next === undefined || isRestOptional };
    }
    if (next === undefined)
      this.countdown = (this.countdown < 0 ? step.minimumPointsNumber : this.countdown) - 1;
    return { ...put, id: step.idGenerator(), isFinal: this.countdown === 0 };
  }

  private passToNextQuestion(): void {
    const next = this.stepsLeft.findIndex(isAcquireStep);
    this.events.push(...this.stepsLeft.splice(0, next < 0 ? this.stepsLeft.length : next));
  }
}
