import { isAbsent, isFunction } from './checks';
import { getLogger, type Logger } from './logging';
import { createDeferred, type Deferred, keepPending } from './promises';

export interface LockOptions {
  /** What the log calls the holder when another has to wait for it too long. */
  readonly holder?: string | undefined;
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

/** Milliseconds of waiting after which something is likely stuck. */
const patience = 10_000;

let nextLockNumber = 0;

/** A lock over asynchronous work, granted strictly in the order asked for. A holder must not ask again. */
export class PromiseLocker {
  private readonly logger: Logger;
  private lastNumber: number | 'none' = 'none';
  /** Settles when the last lock ends; fails with "timeouted" for the waiter directly behind it. */
  private lastEnd: Promise<void> = Promise.resolve();
  private holding: { readonly name: string; isReported: boolean } | undefined;
  private waiters = 0;

  constructor(
    name = '',
    private readonly defaultTimeout?: number,
  ) {
    if (!isAbsent(defaultTimeout) && typeof defaultTimeout !== 'number') {
      throw new Error(`Provided timeout is not a number: ${defaultTimeout}`);
    }
    this.logger = getLogger(`PromiseLocker: ${name}`);
  }

  readonly acquireLock = async (options: LockOptions = {}): Promise<Lock> => {
    const delay = options.timeout ?? this.defaultTimeout ?? 0;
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

    const name = options.holder ?? `lock [${lockId}]`;
    const isFree = this.holding === undefined && this.waiters === 0;
    const watch = isFree ? undefined : setTimeout(() => this.reportWait(name), patience);
    this.waiters++;
    try {
      await previousEnd;
    } catch (reason) {
      // This waiter fails in place of holding the lock; those behind it go on.
      slot.resolve();
      throw reason;
    } finally {
      this.waiters--;
      clearTimeout(watch);
    }
    this.logger.debug(`lock [${lockId}] - execute`);
    this.holding = { name, isReported: false };
    return this.grant(lockId, slot, delay, options);
  };

  /**
   * The function under a lock of this locker; the lock ends with its result, successful or not. `nameHolder` tells a
   * call from the others in the log.
   */
  readonly liftToLocked =
    <A extends unknown[], R>(
      action: (...args: A) => R | Promise<R>,
      nameHolder?: (...args: NoInfer<A>) => string,
    ) =>
    async (...args: A): Promise<R> => {
      const lock = await this.acquireLock({ holder: nameHolder?.(...args) });
      try {
        return await action(...args);
      } finally {
        lock.release();
      }
    };

  /** Once for each holder, however many wait behind it. */
  private reportWait(waiter: string): void {
    if (this.holding === undefined || this.holding.isReported) return;
    this.holding.isReported = true;
    this.logger.warn(
      `${waiter} has waited ${patience / 1000} seconds. The lock is held by ${this.holding.name}`,
    );
  }

  private grant(
    lockId: string,
    slot: Deferred<void>,
    delay: number,
    { onRelease, onTimeout }: LockOptions,
  ): Lock {
    const { holding } = this;
    const leave = (): void => {
      if (this.holding === holding) this.holding = undefined;
    };
    let isReleased = false;
    const onDelay = () => {
      this.logger.debug(`lock [${lockId}] - timeout`);
      try {
        onTimeout?.();
      } finally {
        leave();
        // Who asks only from now on has not waited for this lock.
        if (this.waiters > 0) slot.reject('timeouted');
        else slot.resolve();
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
        leave();
        slot.resolve();
      }
    };
    return { lockId, release };
  }
}
