import { EventSourceMixin } from '../kernel/events';
import { getLogger, type Logger, logFailure } from '../kernel/logging';

/** What a change answers at once: it is done, whatever its listeners still do. */
export interface ChangeAnswer {
  readonly finished: Promise<void>;
}

/** An event source whose changes wait for no listener and fail with none. */
export class AnnouncingSource<Events extends object> extends EventSourceMixin<Events> {
  protected readonly logger: Logger;

  constructor(name: string) {
    super(name);
    this.logger = getLogger(name);
  }

  protected announce<E extends keyof Events & string>(event: E, payload: Events[E]): ChangeAnswer {
    this._emit(event, payload).catch(logFailure(this.logger, `A handler of "${event}"`));
    return { finished: Promise.resolve() };
  }
}
