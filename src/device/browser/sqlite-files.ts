import type { Sqlite3Result, Sqlite3Static, sqlite3_vfs, WasmPointer } from '@sqlite.org/sqlite-wasm';

/** A file that a worker has to itself and uses without waiting. */
export interface SyncFile {
  read(buffer: Uint8Array, options: { at: number }): number;
  write(buffer: Uint8Array, options: { at: number }): number;
  getSize(): number;
  truncate(size: number): void;
  flush(): void;
  close(): void;
}

/** The library's types leave out the members that hold pointers. */
type StructMembers = sqlite3_vfs &
  Record<'$xRandomness' | '$xSleep' | '$xCurrentTime' | '$xCurrentTimeInt64', WasmPointer>;

const SECTOR_SIZE = 4096;
const LONGEST_NAME = 512;

/**
 * Lets SQLite work on ordinary files. It opens them without waiting, which a browser can't, so whoever opens a
 * database opens it and its journals ahead and lists them here by their names. An empty journal counts as none.
 */
export function installFiles(
  { capi, wasm, vfs: registry }: Sqlite3Static,
  name: string,
  files: ReadonlyMap<string, SyncFile>,
): void {
  const opened = new Map<WasmPointer, SyncFile>();
  const named = (zName: WasmPointer) => files.get(wasm.cstrToJs(zName) ?? '');
  const memory = (pointer: WasmPointer, size: number) =>
    wasm.heap8u().subarray(Number(pointer), Number(pointer) + size);

  /** Errors must not pass through SQLite's own code; it gets a result code instead. */
  const guarded =
    <A extends unknown[]>(failure: Sqlite3Result, action: (...args: A) => Sqlite3Result | undefined) =>
    (...args: A): Sqlite3Result => {
      try {
        return action(...args) ?? capi.SQLITE_OK;
      } catch (error) {
        console.error('A database file failed', error);
        return failure;
      }
    };

  const io = Object.assign(new capi.sqlite3_io_methods(), { $iVersion: 1 });
  const standard = new capi.sqlite3_vfs(capi.sqlite3_vfs_find(null)) as StructMembers;
  const vfs = Object.assign(new capi.sqlite3_vfs(), {
    // SQLite asks for the time through a member of the second version.
    $iVersion: 2,
    $szOsFile: (capi.sqlite3_file as unknown as { structInfo: { sizeof: number } }).structInfo.sizeof,
    $mxPathname: LONGEST_NAME,
    $xRandomness: standard.$xRandomness,
    $xSleep: standard.$xSleep,
    $xCurrentTime: standard.$xCurrentTime,
    $xCurrentTimeInt64: standard.$xCurrentTimeInt64,
  });
  standard.dispose();

  registry.installVfs({
    io: {
      struct: io,
      methods: {
        xClose: (file) => {
          opened.delete(file);
          return capi.SQLITE_OK;
        },
        xRead: guarded(capi.SQLITE_IOERR_READ, (file, buffer, size, offset) => {
          const target = memory(buffer, size);
          const read = opened.get(file)!.read(target, { at: Number(offset) });
          if (read === size) return undefined;
          target.fill(0, read);
          return capi.SQLITE_IOERR_SHORT_READ;
        }),
        xWrite: guarded(capi.SQLITE_IOERR_WRITE, (file, buffer, size, offset) => {
          const written = opened.get(file)!.write(memory(buffer, size), { at: Number(offset) });
          return written === size ? undefined : capi.SQLITE_FULL;
        }),
        xTruncate: guarded(capi.SQLITE_IOERR_TRUNCATE, (file, size) => {
          opened.get(file)!.truncate(Number(size));
          return undefined;
        }),
        xSync: guarded(capi.SQLITE_IOERR_FSYNC, (file) => {
          opened.get(file)!.flush();
          return undefined;
        }),
        xFileSize: guarded(capi.SQLITE_IOERR_FSTAT, (file, pSize) => {
          wasm.poke64(pSize, BigInt(opened.get(file)!.getSize()));
          return undefined;
        }),
        // The worker has the files to itself: there is nobody to lock out.
        xLock: () => capi.SQLITE_OK,
        xUnlock: () => capi.SQLITE_OK,
        xCheckReservedLock: (_file, pResult) => {
          wasm.poke32(pResult, 0);
          return capi.SQLITE_OK;
        },
        xFileControl: () => capi.SQLITE_NOTFOUND,
        xSectorSize: () => SECTOR_SIZE as Sqlite3Result,
        xDeviceCharacteristics: () => capi.SQLITE_IOCAP_UNDELETABLE_WHEN_OPEN as number as Sqlite3Result,
      },
    },
    vfs: {
      struct: vfs,
      name,
      methods: {
        xOpen: (_vfs, zName, pFile, flags, pFlags) => {
          const file = named(zName);
          if (file === undefined) return capi.SQLITE_CANTOPEN;
          opened.set(pFile, file);
          const struct = new capi.sqlite3_file(pFile);
          struct.$pMethods = io.pointer;
          struct.dispose();
          wasm.poke32(pFlags, flags);
          return capi.SQLITE_OK;
        },
        xDelete: guarded(capi.SQLITE_IOERR_DELETE, (_vfs, zName) => {
          named(zName)?.truncate(0);
          return undefined;
        }),
        xAccess: guarded(capi.SQLITE_IOERR_ACCESS, (_vfs, zName, _flags, pResult) => {
          wasm.poke32(pResult, (named(zName)?.getSize() ?? 0) > 0 ? 1 : 0);
          return undefined;
        }),
        xFullPathname: (_vfs, zName, size, pResult) =>
          wasm.cstrncpy(pResult, zName, size) < size ? capi.SQLITE_OK : capi.SQLITE_CANTOPEN,
        xGetLastError: () => {},
      },
    },
  });
}
