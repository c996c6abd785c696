/*
 * Checks how CacheDbManager shares, reopens and closes connections when the device is slow or
 * fails. A fake plugin records its calls and keeps their callbacks, and each test settles them by
 * hand with answer, which fixes the order of events. The real DbManager sits between the two, so
 * its error texts are checked as well.
 */
import { expect, test } from 'vitest';
import type { Failure, SqlitePlugin, Success } from '../../device/bridge';
import { PlatformPathProvider } from '../../device/paths';
import { Lifetime } from '../../kernel/lifetime';
import { nextTask } from '../../kernel/promises';
import { CacheDbManager, DbManager } from './db-managers';

/** A device whose openings and closings wait until the test answers them. */
function setUp() {
  const calls: string[] = [];
  // Keyed by the call's text: a second "open a" replaces the callbacks of the first, so a test has
  // to answer the first one before the second is made.
  const waiting = new Map<string, [Success, Failure]>();
  const wait = (call: string, success: Success, failure: Failure) => {
    calls.push(call);
    waiting.set(call, [success, failure]);
  };
  const answer = async (call: string, reason?: unknown) => {
    // The manager reaches the device only after some awaits. This task lets the call arrive, and
    // the one at the end lets the reactions to the answer run before the test goes on.
    await nextTask();
    const [success, failure] = waiting.get(call)!;
    if (reason === undefined) success();
    else failure(reason);
    await nextTask();
  };
  const sqlitePlugin: SqlitePlugin = {
    openDatabase: ({ path }) => ({
      dbpath: path,
      open: (success, failure) => wait(`open ${path}`, success, failure),
      // Only the file named download reacts to being cancelled, by failing its opening. The others
      // stay pending until the test answers them, as an opening that can't be broken off would.
      cancelOpen: () => path === 'download' && answer(`open ${path}`, 'broken off'),
      executeSql: () => {},
    }),
    closeDatabase: (path, success, failure) => wait(`close ${path}`, success, failure),
  };
  const platformPathProvider = new PlatformPathProvider({ platform: 'windows' }, { dataDirectory: 'data/' });
  const lifetime = new Lifetime();
  const device = { sqlitePlugin, platformPathProvider, file: { exists: async () => true } };
  return { manager: new CacheDbManager(new DbManager(device), lifetime), calls, answer, lifetime };
}

test('all users of a file share one opening, and a failed one is tried again', async () => {
  const { manager, calls, answer } = setUp();
  const failed = Promise.allSettled([manager.openDatabase('a'), manager.openDatabase('./a')]);
  await answer('open a', { message: 'locked', code: 5 });
  // Both spellings lead to the key a, so one device failure rejects both callers.
  expect(await failed).toMatchObject([{ reason: { message: 'a: locked' } }, { status: 'rejected' }]);
  await expect(manager.closeDatabase('a')).rejects.toThrow("Can't close db, database is not opened");

  const opened = manager.openDatabase('a');
  await answer('open a');
  expect(await manager.openDatabase('/a')).toBe(await opened);
  expect(calls).toEqual(['open a', 'open a']);
});

test('a file that is asked for during its close is opened anew after it', async () => {
  const { manager, calls, answer } = setUp();
  const first = manager.openDatabase('a');
  await answer('open a');
  // The second closing joins the first, hence a single "close a" in the calls, while the opening
  // waits for it and then gets a new Database.
  const closed = Promise.all([manager.closeDatabase('a'), manager.closeDatabase('a')]);
  const second = manager.openDatabase('a');
  await answer('close a');
  await answer('open a');
  expect(await closed).toEqual([true, true]);
  expect(await second).not.toBe(await first);
  expect(calls).toEqual(['open a', 'close a', 'open a']);
});

test('closing all breaks downloads off, waits for other openings and passes over failed ones', async () => {
  const { manager, calls, answer, lifetime } = setUp();
  // These are the first four calls, which slice(4) skips below. allSettled takes up the rejections
  // of bad and download, which would otherwise go unhandled.
  void Promise.allSettled(['open', 'slow', 'bad', 'download'].map(manager.openDatabase));
  await answer('open open');
  // The lifetime has to end first: an opening that came after closeAllDatabases had listed its
  // connections would not be closed by it.
  lifetime.end();
  const closed = manager.closeAllDatabases();
  await expect(manager.openDatabase('late')).rejects.toThrow('belongs to a map that is closed');
  await answer('open slow');
  await answer('open bad', 'no database');
  await answer('close open');
  await answer('close slow');
  expect(await closed).toBe(true);
  expect(calls.slice(4)).toEqual(['close open', 'close slow']);
  expect(await manager.canCloseDatabase('open')).toBe(false);
});

test('a database that would not close stays open', async () => {
  const { manager, answer } = setUp();
  const opened = manager.openDatabase('a');
  await answer('open a');
  // The expectation must be listening before the answer makes the closing fail, so the two run
  // side by side.
  await Promise.all([
    expect(manager.closeAllDatabases()).rejects.toThrow('a: busy'),
    answer('close a', 'busy'),
  ]);
  expect(await manager.openDatabase('a')).toBe(await opened);
  expect(await manager.canCloseDatabase('a')).toBe(true);
});
