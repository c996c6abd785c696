import type { SqlitePlugin, SqlValue } from '../bridge';
import { answer, type PrivateFiles } from './file-system';

/** What the page asks of the worker that has the databases. */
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

/** The worker starts with the first database. */
export function createSqlite(files: PrivateFiles, startWorker: () => Worker): SqlitePlugin {
  const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  let worker: Worker | undefined;
  let lastId = 0;

  const start = () => {
    const started = startWorker();
    started.onmessage = ({ data: { id, result, error } }: MessageEvent<SqliteAnswer>) => {
      const { resolve, reject } = waiting.get(id)!;
      waiting.delete(id);
      if (error === undefined) resolve(result);
      else reject(new Error(error));
    };
    started.onerror = ({ message = 'its script did not load' }) => {
      // The next request starts a new one.
      started.terminate();
      worker = undefined;
      for (const { reject } of waiting.values()) reject(new Error(`The database worker failed: ${message}`));
      waiting.clear();
    };
    return started;
  };

  const ask = async <T = void>(address: string, request: Omit<SqliteRequest, 'id' | 'path'>): Promise<T> => {
    const path = files.pathOf(address).join('/');
    worker ??= start();
    const id = ++lastId;
    const result = new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
    worker.postMessage({ id, path, ...request } satisfies SqliteRequest);
    return result as Promise<T>;
  };

  return {
    openDatabase: ({ path }) => ({
      dbpath: path,
      open: (success, failure) => {
        // A missing file is told as such, and never made.
        const opened = files.fileAt(path).then(() => ask(path, { action: 'open' }));
        answer(opened, success, failure);
      },
      executeSql: (statement, values, success, failure) => {
        const run = async () => {
          const { rows, ...result } = await ask<SqliteResult>(path, { action: 'run', statement, values });
          return { ...result, rows: { length: rows.length, item: (index: number) => rows[index]! } };
        };
        answer(run(), success, failure);
      },
    }),
    closeDatabase: (path, success, failure) => answer(ask(path, { action: 'close' }), success, failure),
  };
}
