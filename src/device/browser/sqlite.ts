import { errorText } from '../../kernel/errors';
import { keepPending, waitAtMost } from '../../kernel/promises';
import { KeyedQueue } from '../../kernel/queues';
import type { SqlitePlugin, SqlValue } from '../bridge';
import { answer, type PrivateFiles } from './file-system';

/** What the page asks of the worker that has one database. */
export interface SqliteRequest {
  readonly id: number;
  readonly action: 'open' | 'close' | 'run';
  /** From the root of the files. */
  readonly path: string;
  readonly statement?: string;
  readonly values?: readonly SqlValue[];
}

export interface SqliteAnswer {
  readonly id: number;
  readonly result?: unknown;
  readonly error?: string;
}

export interface SqliteResult {
  readonly rows: readonly Record<string, SqlValue>[];
  readonly insertId?: number;
  readonly rowsAffected: number;
}

/** In doubt, a statement counts as one that writes. */
const onlyReads = (statement: string): boolean =>
  /^\s*(select|explain|pragma table_info)\b[^;]*$/i.test(statement);

/** Milliseconds that a closing waits for statements that only read. */
const READ_GRACE = 2000;
/** Milliseconds for which a browser lets a busy worker run on after its end, with its files in hand. */
const LAST_BREATH = 2000;

/** One database in a worker of its own, so that a long query holds up no other file. */
class DatabaseWorker {
  private readonly waiting = new Map<
    number,
    { resolve(result: unknown): void; reject(error: Error): void }
  >();
  private readonly reads = new Set<Promise<unknown>>();
  private readonly writes = new Set<Promise<unknown>>();
  private worker: Worker | undefined;
  private lastId = 0;

  constructor(
    private readonly path: string,
    private readonly startWorker: () => Worker,
  ) {}

  /** After a worker has failed, the next request starts a new one. */
  ask<T = void>(request: Omit<SqliteRequest, 'id' | 'path'>): Promise<T> {
    this.worker ??= this.start();
    const id = ++this.lastId;
    const result = new Promise((resolve, reject) => this.waiting.set(id, { resolve, reject }));
    this.worker.postMessage({ id, path: this.path, ...request } satisfies SqliteRequest);
    return result as Promise<T>;
  }

  run(statement: string, values: readonly SqlValue[]): Promise<SqliteResult> {
    const underWay = onlyReads(statement) ? this.reads : this.writes;
    const result = this.ask<SqliteResult>({ action: 'run', statement, values }).finally(() =>
      underWay.delete(result),
    );
    underWay.add(result);
    return result;
  }

  /** Waits for writes, however long. Answers whether a read had to be broken off. */
  async close(): Promise<boolean> {
    const closing = keepPending(this.ask({ action: 'close' }));
    try {
      await Promise.allSettled(this.writes);
      await waitAtMost(READ_GRACE, closing);
      if (this.reads.size > 0) return true;
      await closing;
      return false;
    } finally {
      this.end();
    }
  }

  end(reason = 'The database is not open'): void {
    this.worker?.terminate();
    this.worker = undefined;
    for (const { reject } of this.waiting.values()) reject(new Error(reason));
    this.waiting.clear();
  }

  private start(): Worker {
    const worker = this.startWorker();
    worker.onmessage = ({ data: { id, result, error } }: MessageEvent<SqliteAnswer>) => {
      const request = this.waiting.get(id);
      this.waiting.delete(id);
      if (error === undefined) request?.resolve(result);
      else request?.reject(new Error(error));
    };
    worker.onerror = ({ message = 'its script did not load' }) =>
      this.end(`The database worker failed: ${message}`);
    return worker;
  }
}

export interface DatabaseSupply {
  /** Sees to it that the device has the file, if it can be had; the signal breaks that off. */
  provide(address: string, signal: AbortSignal): Promise<void>;
  /** The file is about to be written to, and must never be replaced. Its time and size may not show that. */
  keep(address: string): void;
  /** SQLite has found the file damaged. Never fails. */
  distrust(address: string): Promise<void>;
}

export function createSqlite(
  files: PrivateFiles,
  startWorker: () => Worker,
  supply?: DatabaseSupply,
): SqlitePlugin {
  const opened = new Map<string, DatabaseWorker>();
  const queue = new KeyedQueue();

  async function noteDamage(address: string, error: unknown): Promise<never> {
    if (/SQLITE_(CORRUPT|NOTADB)/.test(errorText(error))) await supply?.distrust(address);
    throw error;
  }

  async function open(address: string, signal: AbortSignal): Promise<void> {
    if (opened.has(address)) return;
    await supply?.provide(address, signal);
    // A missing file is told as such, and never made.
    await files.fileAt(address);
    const worker = new DatabaseWorker(files.pathOf(address).join('/'), startWorker);
    try {
      await worker.ask({ action: 'open' });
      opened.set(address, worker);
    } catch (error) {
      worker.end();
      await noteDamage(address, error);
    }
  }

  async function close(address: string): Promise<void> {
    const worker = opened.get(address);
    opened.delete(address);
    // The file's next opening waits until it is free; the user does not.
    if (await worker?.close())
      void queue.run(address, () => new Promise((resolve) => setTimeout(resolve, LAST_BREATH)));
  }

  async function run(address: string, statement: string, values: readonly SqlValue[]) {
    const worker = opened.get(address);
    if (worker === undefined) throw new Error('The database is not open');
    if (!onlyReads(statement)) supply?.keep(address);
    const { rows, ...result } = await worker
      .run(statement, values)
      .catch((error) => noteDamage(address, error));
    return { ...result, rows: { length: rows.length, item: (index: number) => rows[index]! } };
  }

  return {
    openDatabase: ({ path }) => {
      const opening = new AbortController();
      return {
        dbpath: path,
        open: (success, failure) =>
          answer(
            queue.run(path, () => open(path, opening.signal)),
            success,
            failure,
          ),
        cancelOpen: () => opening.abort(),
        executeSql: (statement, values, success, failure) =>
          answer(run(path, statement, values), success, failure),
      };
    },
    closeDatabase: (path, success, failure) =>
      answer(
        queue.run(path, () => close(path)),
        success,
        failure,
      ),
  };
}
