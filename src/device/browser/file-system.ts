import { IdGen } from '../../kernel/ids';
import {
  type DirectoryEntry,
  type Failure,
  type FileEntry,
  type FileSystemPlugin,
  type FileWriter,
  NOT_FOUND,
  nameOfSegment,
  type Success,
} from '../bridge';

const DAY = 24 * 60 * 60 * 1000;

/** What SQLite adds to a database's name for the files that belong to it. */
export const JOURNALS = ['-journal', '-wal'];

/** The origin's private file system as the device's files. Their addresses begin with the base address. */
export class PrivateFiles {
  private readonly temporaryDirectory: string;

  /** @param baseAddress ends with "/" */
  constructor(private readonly baseAddress: string) {
    this.temporaryDirectory = `${baseAddress}temporary/`;
  }

  readonly plugin: FileSystemPlugin = {
    createFileReader: () => new FileReader(),
    requestFileSystem: (_type, _size, success) => success({ root: this.directoryEntry(this.baseAddress) }),
    resolveLocalFileSystemURL: (address, success, failure) => answer(this.entryAt(address), success, failure),
    LocalFileSystem: { PERSISTENT: 1 },
  };

  /** The names on the way from the root to an address. */
  pathOf(address: string): string[] {
    if (!address.startsWith(this.baseAddress)) throw new NotFoundReason();
    return address
      .slice(this.baseAddress.length)
      .split('/')
      .filter((name) => name !== '')
      .map(nameOfSegment);
  }

  async fileAt(address: string): Promise<File> {
    return (await fileHandle(this.pathOf(address))).getFile();
  }

  /** Nothing only when it isn't there: other failures say nothing about that. */
  findFile(address: string): Promise<File | undefined> {
    return this.fileAt(address).catch((error) =>
      isNamed(error, 'NotFoundError') ? undefined : Promise.reject(error),
    );
  }

  /** The whole file appears at the address, with the directories that it needs, or nothing does. */
  async save(address: string, data: ReadableStream<Uint8Array<ArrayBuffer>>): Promise<void> {
    const part = await this.createTemporaryFile('.part');
    await data.pipeTo(await writableOf(part));
    await this.move(this.temporaryDirectory + part.name, address);
  }

  /** Takes the place of a file that is there, and makes the directories that it needs. */
  async move(address: string, target: string): Promise<void> {
    const path = this.pathOf(target);
    const file = (await fileHandle(this.pathOf(address))) as MovableFile;
    await file.move(await directoryHandle(path.slice(0, -1), { create: true }), path.at(-1)!);
  }

  async remove(address: string): Promise<void> {
    const path = this.pathOf(address);
    await (await directoryHandle(path.slice(0, -1))).removeEntry(path.at(-1)!);
  }

  /** Gives what was picked or recorded an address, from which the app copies what it wants to keep. */
  async saveTemporary(data: Blob, extension: string): Promise<string> {
    const file = await this.createTemporaryFile(extension);
    await data.stream().pipeTo(await writableOf(file));
    return this.temporaryDirectory + encodePath(file.name);
  }

  /** Younger ones may belong to another tab. */
  async removeOldTemporaryFiles(): Promise<void> {
    const directory = await directoryHandle(this.pathOf(this.temporaryDirectory), { create: true });
    for await (const handle of directory.values()) {
      if (handle.kind === 'file' && (await handle.getFile()).lastModified < Date.now() - DAY) {
        await directory.removeEntry(handle.name);
      }
    }
  }

  private async createTemporaryFile(extension: string): Promise<FileSystemFileHandle> {
    const directory = await directoryHandle(this.pathOf(this.temporaryDirectory), { create: true });
    return directory.getFileHandle(IdGen() + extension, { create: true });
  }

  private async entryAt(address: string): Promise<FileEntry | DirectoryEntry> {
    const path = this.pathOf(address);
    try {
      await directoryHandle(path);
      return this.directoryEntry(address.replace(/\/*$/, '/'));
    } catch (error) {
      if (!isNamed(error, 'TypeMismatchError')) throw error;
      await fileHandle(path);
      return this.fileEntry(address);
    }
  }

  private directoryEntry(address: string): DirectoryEntry {
    const path = this.pathOf(address);
    const addressOf = (path: string) =>
      (path.startsWith('/') ? this.baseAddress : address) + encodePath(path.replace(/^\//, ''));
    return {
      isFile: false,
      name: path.at(-1) ?? '',
      nativeURL: path.reduce((parent, name) => `${parent}${encodePath(name)}/`, this.baseAddress),
      getDirectory: (path, options, success, failure) => {
        const target = addressOf(path).replace(/\/*$/, '/');
        const opened = directoryHandle(this.pathOf(target), options).then(() => this.directoryEntry(target));
        answer(opened, success, failure);
      },
      getFile: (path, options, success, failure) => {
        const target = addressOf(path);
        const opened = fileHandle(this.pathOf(target), options).then(() => this.fileEntry(target));
        answer(opened, success, failure);
      },
    };
  }

  private fileEntry(address: string): FileEntry {
    const path = this.pathOf(address);
    const copy = async (target: string) => {
      await this.save(target, (await this.fileAt(address)).stream());
      return this.fileEntry(target);
    };
    const move = async (target: string) => {
      await this.move(address, target);
      return this.fileEntry(target);
    };
    return {
      isFile: true,
      name: path.at(-1)!,
      nativeURL: this.baseAddress + encodePath(path.join('/')),
      file: (success, failure) => answer(this.fileAt(address), success, failure),
      createWriter: (success, failure) => answer(fileHandle(path).then(createWriter), success, failure),
      copyTo: (directory, name, success, failure) =>
        answer(copy(directory.nativeURL + encodePath(name)), success, failure),
      moveTo: (directory, name, success, failure) =>
        answer(move(directory.nativeURL + encodePath(name)), success, failure),
      remove: (success, failure) => answer(this.remove(address), success, failure),
    };
  }
}

const encodePath = (path: string): string => path.split('/').map(encodeURIComponent).join('/');

/** The page's own types don't know the operation yet. */
interface MovableFile extends FileSystemFileHandle {
  move(directory: FileSystemDirectoryHandle, name: string): Promise<void>;
}

async function directoryHandle(
  path: readonly string[],
  options: FileSystemGetDirectoryOptions = {},
): Promise<FileSystemDirectoryHandle> {
  let directory = await navigator.storage.getDirectory();
  for (const name of path) directory = await directory.getDirectoryHandle(name, options);
  return directory;
}

export const fileHandle = async (
  path: readonly string[],
  options: FileSystemGetFileOptions = {},
): Promise<FileSystemFileHandle> =>
  (await directoryHandle(path.slice(0, -1))).getFileHandle(path.at(-1) ?? '', options);

/** Safari has the files, but before version 26 no way for a page to write them. */
function writableOf(
  handle: FileSystemFileHandle,
  options?: FileSystemCreateWritableOptions,
): Promise<FileSystemWritableFileStream> {
  if (typeof handle.createWritable === 'function') return handle.createWritable(options);
  throw new DOMException('This browser can’t store files', 'NotSupportedError');
}

async function createWriter(handle: FileSystemFileHandle): Promise<FileWriter> {
  const change = async (action: (stream: FileSystemWritableFileStream) => Promise<void>) => {
    try {
      const stream = await writableOf(handle, { keepExistingData: true });
      await action(stream).catch(async (error) => {
        // An open stream would keep the file from being removed.
        await stream.abort();
        throw error;
      });
      await stream.close();
      writer.length = (await handle.getFile()).size;
    } catch (error) {
      writer.error = error;
      writer.onerror?.();
    }
    writer.onwriteend?.();
  };
  const writer: { -readonly [K in keyof FileWriter]: FileWriter[K] } = {
    length: (await handle.getFile()).size,
    error: undefined,
    onerror: null,
    onwriteend: null,
    write: (data) => void change((stream) => stream.write(data)),
    truncate: (size) => void change((stream) => stream.truncate(size)),
  };
  return writer;
}

/** What the plug-ins answer when a file or directory isn't there. */
class NotFoundReason extends Error {
  readonly code = NOT_FOUND;

  constructor() {
    super('File not found');
  }
}

export const isNamed = (error: unknown, name: string): boolean =>
  error instanceof DOMException && error.name === name;

/** An open database has its files to itself. */
export const isHeld = (error: unknown): boolean => isNamed(error, 'NoModificationAllowedError');

/** The browser has no room for the file, or no way to write it. */
export const cannotBeStored = (error: unknown): boolean =>
  isNamed(error, 'QuotaExceededError') || isNamed(error, 'NotSupportedError');

/** Hands a promise's result to callbacks. */
export function answer<T>(result: Promise<T>, success: Success<T>, failure: Failure): void {
  result.then(success, (error) => failure(inWords(error)));
}

function inWords(error: unknown): unknown {
  if (isNamed(error, 'NotFoundError')) return new NotFoundReason();
  if (isHeld(error))
    return new Error('The file is in use, perhaps in another tab or window', { cause: error });
  return error;
}
