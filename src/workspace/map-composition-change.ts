import { InvalidArgument } from '../kernel/checks';
import { EventSourceMixin } from '../kernel/events';
import { getLogger, logFailure } from '../kernel/logging';
import { isPromise, keepPending } from '../kernel/promises';

/** Both are given the context that the caller of the change gave. */
export interface MapCompositionEvents {
  mapCompositionChangeBegin: unknown;
  mapCompositionChangeEnd: unknown;
}

const logger = getLogger('MapCompositionChangeController');

/** Brackets changes that belong together, so that the map is drawn once after them and not after each. */
export class MapCompositionChangeController extends EventSourceMixin<MapCompositionEvents> {
  private openChanges = 0;

  constructor() {
    super('MapCompositionChangeController');
  }

  readonly isChanging = (): boolean => this.openChanges > 0;

  /** Waits for the listeners of both events. A batch that fails is closed like any other. */
  readonly wrap = (changesBatch: (() => unknown) | Promise<unknown>, context?: unknown): Promise<unknown> => {
    if (typeof changesBatch === 'function') return this.run(changesBatch, context);
    if (!isPromise(changesBatch)) throw new InvalidArgument('Invalid changesBatch provided');
    keepPending(changesBatch);
    return this.run(() => changesBatch, context);
  };

  private async run(changesBatch: () => unknown, context: unknown): Promise<unknown> {
    await this._emit('mapCompositionChangeBegin', context);
    this.openChanges++;
    try {
      const result = await changesBatch();
      if (Array.isArray(result)) await Promise.all(result);
    } catch (error) {
      await this.close(context).catch(logFailure(logger, 'Closing a failed change'));
      throw error;
    }
    return this.close(context);
  }

  private close(context: unknown): Promise<unknown> {
    this.openChanges--;
    return this._emit('mapCompositionChangeEnd', context);
  }
}
