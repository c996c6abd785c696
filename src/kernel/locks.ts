import { isAbsent, isFunction } from './checks';
import { getLogger, type Logger } from './logging';
import { createDeferred, type Deferred, keepPending } from './promises';

export interface LockOptions {
  /** Milliseconds from the grant; 0 switches the locker's own time-out off. */
  readonly timeout?: number | undefined;
  readonly onRelease?: (() => unknown) | undefined;
  readonly onTimeout?: (() => void) | undefined;
}

export interface Lock {
  readonly lockId: string;
  /** Lets the next waiter in, in a later turn; answers what `onRelease` answered. */
  release(): unknown;
}

let nextLockNumber = 0;

/** A lock over asynchronous work, granted strictly in the order asked for. A holder must not ask again. */
export class PromiseLocker {
  private readonly logger: Logger;
  private lastNumber: number | 'none' = 'none';
  /** Settles when the last lock ends; fails with "timeouted" for the waiter directly behind it. */
  private lastEnd: Promise<void> = Promise.resolve();

  constructor(
    name = '',
    private readonly defaultTimeout?: number,
  ) {
    if (!isAbsent(defaultTimeout) && typeof defaultTimeout !== 'number') {
      throw new Error(`Provided timeout is not a number: ${defaultTimeout}`);
    }
    this.logger = getLogger(`PromiseLocker: ${name}`);
  }

  readonly acquireLock = async ({ timeout, onRelease, onTimeout }: LockOptions = {}): Promise<Lock> => {
    const delay = timeout ?? this.defaultTimeout ?? 0;
    const previousEnd = this.lastEnd;
    const lockId = `${nextLockNumber} -> ${this.lastNumber}`;
    this.logger.debug(
      `create lock [${lockId}] - begin. Will execute after lock: ${this.lastNumber}. Timeout: ${delay > 0 ? `${delay}ms` : 'disabled'}`,
    );
    const slot = createDeferred();
    keepPending(slot.promise);
    this.lastNumber = nextLockNumber++;
    this.lastEnd = slot.promise;
    this.logger.debug(`create lock [${lockId}] - end`);

    try {
      await previousEnd;
    } catch (reason) {
      // This waiter fails in place of holding the lock; those behind it go on.
      slot.resolve();
      throw reason;
    }
    this.logger.debug(`lock [${lockId}] - execute`);
    return this.grant(lockId, slot, delay, onRelease, onTimeout);
  };

  /** The function under a lock of this locker; the lock ends with its result, successful or not. */
  readonly liftToLocked =
    <A extends unknown[], R>(action: (...args: A) => R | Promise<R>) =>
    async (...args: A): Promise<R> => {
      const lock = await this.acquireLock();
      try {
        return await action(...args);
      } finally {
        lock.release();
      }
    };

  private grant(
    lockId: string,
    slot: Deferred<void>,
    delay: number,
    onRelease: LockOptions['onRelease'],
    onTimeout: LockOptions['onTimeout'],
  ): Lock {
    let isReleased = false;
    const onDelay = () => {
      this.logger.debug(`lock [${lockId}] - timeout`);
      try {
        onTimeout?.();
      } finally {
        slot.reject('timeouted');
      }
    };
    const timer = delay > 0 ? setTimeout(onDelay, delay) : undefined;
    const release = (): unknown => {
      this.logger.debug(`lock [${lockId}] - release`);
      if (isReleased) {
        throw new Error(`lock [${lockId}] had already been released. This would open a wormhole.`);
      }
      isReleased = true;
      clearTimeout(timer);
      try {
        return isFunction(onRelease) ? onRelease() : undefined;
      } finally {
        slot.resolve();
      }
    };
    return { lockId, release };
  }
}
