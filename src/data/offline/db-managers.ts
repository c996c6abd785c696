import { segmentsOf } from '../../device/paths';
import type { Platform } from '../../device/platform';
import { errorText } from '../../kernel/errors';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger } from '../../kernel/logging';
import { Database } from './database';

export type DatabaseDevice = Pick<Platform, 'sqlitePlugin' | 'platformPathProvider'> & {
  readonly file: Pick<Platform['file'], 'exists'>;
};

const logger = getLogger('DbManager');

/** Opens and closes the device's databases by their names, which are relative to the data directory. */
export class DbManager {
  constructor(private readonly device: DatabaseDevice) {}

  /** The signal breaks off an opening that still waits for its file. */
  async openDatabase(name: string, signal?: AbortSignal): Promise<Database> {
    const path = this.device.platformPathProvider.getDataPath(name);
    return this.report('Opening', path, async () => {
      const handle = this.device.sqlitePlugin.openDatabase({ path, bgType: 1 });
      signal?.addEventListener('abort', () => handle.cancelOpen?.());
      await new Promise<void>((resolve, reject) => handle.open(resolve, reject));
      return new Database(handle);
    });
  }

  async closeDatabase(name: string): Promise<true> {
    const path = this.device.platformPathProvider.getDataPath(name);
    const close = () =>
      new Promise<void>((resolve, reject) => this.device.sqlitePlugin.closeDatabase(path, resolve, reject));
    await this.report('Close', path, close);
    return true;
  }

  /** Whether the device has the file. */
  async canOpenDatabase(name: string): Promise<boolean> {
    return this.device.file.exists(this.device.platformPathProvider.getFilePath(name));
  }

  private async report<T>(action: string, path: string, work: () => Promise<T>): Promise<T> {
    try {
      const result = await work();
      logger.debug(`${action} database success: ${path}`);
      return result;
    } catch (reason) {
      const error = new Error(`${path}: ${errorText(reason)}`, { cause: reason });
      logger.warn(error.message);
      throw error;
    }
  }
}

interface Connection {
  readonly database: Promise<Database>;
  readonly opening: AbortController;
  isOpen: boolean;
  closing?: Promise<true> | undefined;
}

/** However a name is spelt, one file has one connection. */
const keyOf = (name: string): string => segmentsOf(name).join('/');
const ignore = (): void => {};

/** Shares one open database for each file among all users. It stays open until it is closed by name, or all are. */
export class CacheDbManager {
  private readonly connections = new Map<string, Connection>();

  constructor(
    private readonly dbManager: Pick<DbManager, 'openDatabase' | 'closeDatabase' | 'canOpenDatabase'>,
    private readonly lifetime: Lifetime,
  ) {}

  /** A failed opening is not remembered: the next call tries again. */
  readonly openDatabase = async (name: string): Promise<Database> => {
    const key = keyOf(name);
    // Nobody would close what a straggler of an ended map opened.
    if (this.lifetime.hasEnded) throw new Error(`InvalidState: ${key} belongs to a map that is closed`);
    const connection = this.connections.get(key) ?? this.connect(key);
    if (connection.closing === undefined) return connection.database;
    await connection.closing.catch(ignore);
    return this.openDatabase(key);
  };

  /** After a failure the database is still open. */
  readonly closeDatabase = async (name: string): Promise<true> => {
    const key = keyOf(name);
    const connection = this.connections.get(key);
    if (!connection?.isOpen) {
      const error = new Error("Can't close db, database is not opened");
      logger.error(error.message);
      throw error;
    }
    return this.close(key, connection);
  };

  readonly canOpenDatabase = (name: string): Promise<boolean> => this.dbManager.canOpenDatabase(name);

  readonly canCloseDatabase = async (name: string): Promise<boolean> =>
    this.connections.get(keyOf(name))?.isOpen === true && this.canOpenDatabase(name);

  readonly closeAllDatabases = async (): Promise<true> => {
    logger.debug('Closing all databases...');
    const closings = [...this.connections].map(([key, connection]) => {
      if (!connection.isOpen) connection.opening.abort();
      return this.close(key, connection);
    });
    try {
      await Promise.all(closings);
    } catch (error) {
      logger.error(`Can't close all databases: ${errorText(error)}`);
      throw error;
    }
    logger.debug('Closing all databases success');
    return true;
  };

  private connect(key: string): Connection {
    const opening = new AbortController();
    const database = this.dbManager.openDatabase(key, opening.signal);
    const connection: Connection = { database, opening, isOpen: false };
    this.connections.set(key, connection);
    database.then(
      () => {
        connection.isOpen = true;
      },
      () => this.connections.delete(key),
    );
    return connection;
  }

  /** Waits for an opening under way; one that fails leaves nothing to close. */
  private close(key: string, connection: Connection): Promise<true> {
    const close = async (): Promise<true> => {
      try {
        await connection.database.catch(ignore);
        if (!connection.isOpen) return true;
        await this.dbManager.closeDatabase(key);
        this.connections.delete(key);
        return true;
      } finally {
        connection.closing = undefined;
      }
    };
    connection.closing ??= close();
    return connection.closing;
  }
}

export type DatabaseOpener = Pick<CacheDbManager, 'openDatabase'>;
