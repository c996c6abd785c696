import { isFunction } from './checks';
import type { ActiveModelHandleLike } from './contracts';
import { type LockOptions, PromiseLocker } from './locks';
import { getLogger, type Logger } from './logging';
import { keepPending } from './promises';
import { SerialQueue } from './queues';

// biome-ignore lint/suspicious/noExplicitAny: stands for any operation; the mapped types below keep the real one.
type AnyOperation = (...args: any[]) => unknown;

/** All operations of a builder, each answering a promise. */
export type Operations<B> = {
  [K in keyof B as B[K] extends AnyOperation ? K : never]: B[K] extends (...args: infer A) => infer R
    ? (...args: A) => Promise<Awaited<R>>
    : never;
};

export interface JournalRecord {
  readonly method: string;
  readonly args: readonly unknown[];
  readonly result: unknown;
}
export type Journal = readonly JournalRecord[];
export type CommitHandler = (journal: Journal) => unknown;

export type Modifier<B> = Operations<B> & {
  getJournal(): Journal;
  /** A call enters the journal only when it has ended; this waits for all that were made so far. */
  whenJournalled(): Promise<void>;
};

export interface Transaction {
  readonly transactionId: string;
  /** Lets the next transaction in; answers what the commit handler answered. */
  commit(): Promise<unknown>;
}

export type TransactionalBuilder<B> = Operations<B> & {
  openTransaction(options?: LockOptions): Promise<{ modifier: Modifier<B>; transaction: Transaction }>;
  setOnTransactionCommitHandler(handler: CommitHandler | null | undefined): void;
  getOnTransactionCommitHandler(): CommitHandler | null | undefined;
};

export interface OperationFlags<B> {
  /** Called on the builder itself, each of these is a transaction of its own. */
  readonly transacted: readonly (keyof Operations<B> & string)[];
  /** Called inside a transaction, each of these is recorded in its journal. */
  readonly mutating: readonly (keyof Operations<B> & string)[];
}

/**
 * Makes a builder class transactional: one transaction at a time, whose journal goes to the commit handler.
 * Inside a transaction only its modifier may be called: the builder itself would wait for the transaction's end.
 */
export function TransactionDecorator<B extends object, A extends unknown[]>(
  Builder: new (...args: A) => B,
  name: string,
  { transacted, mutating }: OperationFlags<B>,
): new (
  ...args: A
) => TransactionalBuilder<B> {
  class Decorated {
    private readonly locker = new PromiseLocker(`${name} transactions`);
    private readonly logger: Logger = getLogger(`${name} [TransactionDecorator]`);
    private readonly builder: B;
    private commitHandler: CommitHandler | null | undefined;

    constructor(...args: A) {
      this.builder = new Builder(...args);
      for (const method of operationNames(this.builder)) {
        const operation = (transacted as readonly string[]).includes(method)
          ? (...args: unknown[]) => this.runTransacted(method, args)
          : async (...args: unknown[]) => call(this.builder, method, args);
        Object.defineProperty(this, method, { value: operation, configurable: true, writable: true });
      }
    }

    readonly openTransaction = async (options: LockOptions = {}) => {
      const modifier = createModifier(this.builder, mutating);
      const onRelease = () => {
        options.onRelease?.();
        const journal = modifier.getJournal();
        this.logger.trace(
          'commit',
          journal.map(({ method }) => method),
        );
        return this.commitHandler?.(journal);
      };
      const lock = await this.locker.acquireLock({ holder: 'an open transaction', ...options, onRelease });
      const commit = (): Promise<unknown> => Promise.resolve(lock.release());
      return { modifier, transaction: { transactionId: `transaction_${lock.lockId}`, commit } };
    };

    readonly setOnTransactionCommitHandler = (handler: CommitHandler | null | undefined): void => {
      this.commitHandler = handler;
    };

    readonly getOnTransactionCommitHandler = () => this.commitHandler;

    private async runTransacted(method: string, args: unknown[]): Promise<unknown> {
      const { modifier, transaction } = await this.openTransaction({ holder: method });
      this.logger.trace(
        `transaction [${transaction.transactionId}]: Invoking '${method}' as atomic operation`,
      );
      try {
        return await call(modifier, method, args);
      } finally {
        await transaction.commit();
      }
    }
  }
  return Decorated as unknown as new (
    ...args: A
  ) => TransactionalBuilder<B>;
}

const call = (target: object, method: string, args: unknown[]): unknown =>
  (target as Record<string, AnyOperation>)[method]!(...args);

function operationNames(target: object): string[] {
  const names = new Set<string>();
  for (let level = target; level !== Object.prototype; level = Object.getPrototypeOf(level)) {
    for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(level))) {
      if (name !== 'constructor' && isFunction(value)) names.add(name);
    }
  }
  return [...names];
}

/**
 * Calls wait for arguments that are promises. Mutating calls that are started together run one after another, so
 * that none works on a stale state.
 */
function createModifier<B extends object>(builder: B, mutating: readonly string[]): Modifier<B> {
  const journal: JournalRecord[] = [];
  const mutations = new SerialQueue();
  const modifier: Record<string, unknown> = {
    getJournal: () => [...journal],
    whenJournalled: () => mutations.run(() => {}),
  };
  for (const method of operationNames(builder)) {
    modifier[method] = (...args: unknown[]) => {
      const values = keepPending(Promise.all(args));
      const run = async () => call(builder, method, await values);
      if (!mutating.includes(method)) return run();
      return mutations.run(async () => {
        const result = await run();
        journal.push({ method, args, result });
        return result;
      });
    };
  }
  return modifier as unknown as Modifier<B>;
}

/**
 * Turns operations that compute a new model from the current one into operations on the handle: one at a time,
 * the current model passed in ahead of the caller's arguments, the result loaded back.
 */
export function StateControllerDecorator<T extends object>(
  target: T,
  activeModelHandle: ActiveModelHandleLike<unknown>,
): void {
  const logger = getLogger('StateControllerDecorator');
  const { liftToLocked } = new PromiseLocker();
  for (const name of operationNames(target).filter((method) => /^[a-z]/.test(method))) {
    const operation = (target as Record<string, AnyOperation>)[name]!;
    const locked = liftToLocked(
      async (...args: unknown[]) => {
        const model = await activeModelHandle.getModel();
        return activeModelHandle.loadModel(await operation.call(target, model, ...args));
      },
      () => name,
    );
    Object.defineProperty(target, name, {
      configurable: true,
      writable: true,
      value: (...args: unknown[]) => {
        logger.debug(name);
        return locked(...args);
      },
    });
  }
}
