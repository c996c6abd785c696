/*
 * Wraps callback-style device plugins for files, downloads and opening in promises, and checks
 * arguments before a plugin sees them. In File, save, copy and move all pass through one queue
 * keyed by the target path, and find their target directory in the same way, which is also where
 * targets outside the device's own files are refused. Reading and deleting first look the address
 * up and insist on a file. FileTransfer and FileOpener are thin and keep no state between calls.
 */
import {
  checkIfIsNonEmptyString,
  checkIfIsNotNull,
  checkIfIsObjectWithMethods,
  InvalidArgument,
} from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import { KeyedQueue } from '../kernel/queues';
import {
  type DirectoryEntry,
  type Downloaded,
  type FileEntry,
  type FileOpenerPlugin,
  type FileSystemPlugin,
  type FileTransferPlugin,
  type FileWriter,
  NOT_FOUND,
  nameOfSegment,
} from './bridge';

const logger = getLogger('File');

/** Files by their addresses. What writes to one path runs one after another, in the order of the calls. */
export class File {
  /**
   * Shared by save, copy and move, so that a copy onto a path also waits for a save to it.
   */
  private readonly writes = new KeyedQueue();

  constructor(private readonly fileSystemPlugin: FileSystemPlugin) {
    checkIfIsObjectWithMethods('fileSystemPlugin', fileSystemPlugin, [
      'createFileReader',
      'requestFileSystem',
      'resolveLocalFileSystemURL',
    ]);
  }

  readonly copy = (sourcePath: string, targetPath: string): Promise<true> =>
    this.place(sourcePath, targetPath, 'copy');

  readonly move = (sourcePath: string, targetPath: string): Promise<true> =>
    this.place(sourcePath, targetPath, 'move');

  readonly delete = async (filePath: string): Promise<void> => {
    const file = await this.fileAt(filePath);
    await new Promise<void>((resolve, reject) => file.remove(resolve, reject));
  };

  /** Whether a file is there; a directory is none. */
  readonly exists = async (filePath: string): Promise<boolean> => {
    checkIfIsNonEmptyString('filePath', filePath);
    try {
      return (await this.resolve(filePath)).isFile;
    } catch (error) {
      // A plugin may reject with anything, even null, hence the careful access. Only "not found"
      // means false; other failures say nothing about whether the file is there, and are passed
      // on.
      if ((error as { code?: unknown } | null)?.code === NOT_FOUND) return false;
      throw error;
    }
  };

  readonly read = async (filePath: string): Promise<ArrayBuffer> => {
    const entry = await this.fileAt(filePath);
    const file = await new Promise<Blob>((resolve, reject) => entry.file(resolve, reject));
    const reader = this.fileSystemPlugin.createFileReader();
    return new Promise((resolve, reject) => {
      // The handlers are set before reading starts, so that neither outcome can be missed.
      reader.onload = () => resolve(reader.result as ArrayBuffer);
      reader.onerror = () => reject(reader.error);
      reader.readAsArrayBuffer(file);
    });
  };

  /** Afterwards the file holds exactly the data. Until the new one is whole, and if that fails, the old one stays. */
  readonly save = async (targetPath: string, fileData: BlobPart): Promise<void> => {
    checkIfIsNonEmptyString('targetPath', targetPath);
    checkIfIsNotNull('fileData', fileData);
    // The arguments are checked before this, so a bad call fails at once and does not wait its
    // turn.
    await this.inOrder(targetPath, async () => {
      const { directory, name } = await this.targetAt(targetPath);
      // Always the same name, so that the next save clears away what an interrupted one has left.
      const part = await new Promise<FileEntry>((resolve, reject) =>
        directory.getFile(`${name}.saving`, { create: true }, resolve, reject),
      );
      try {
        const writer = await new Promise<FileWriter>((resolve, reject) => part.createWriter(resolve, reject));
        // A leftover part may be longer than the new data: 3 bytes written over 10 would leave 7
        // old ones at the end.
        if (writer.length > 0) await written(writer, () => writer.truncate(0));
        await written(writer, () => writer.write(new Blob([fileData])));
        // Only now does the target change. The move has to come after the awaited write, or an
        // unfinished file could replace the old one.
        await new Promise((resolve, reject) => part.moveTo(directory, name, resolve, reject));
      } catch (error) {
        // Resolves even if the removal fails, so that the caller gets the error that made the save
        // fail and not one from the clean-up.
        await new Promise((resolve) => part.remove(resolve, resolve));
        throw error;
      }
    });
  };

  private async place(sourcePath: string, targetPath: string, operation: 'copy' | 'move'): Promise<true> {
    checkIfIsNonEmptyString('sourcePath', sourcePath);
    checkIfIsNonEmptyString('targetPath', targetPath);
    return this.inOrder<true>(targetPath, async () => {
      const { directory, name } = await this.targetAt(targetPath);
      // The target is prepared first, so a missing source can leave a newly made directory behind.
      // The lookup is outside the try block, so its error reaches the caller unchanged.
      const source = await this.fileAt(sourcePath);
      try {
        // Calls copyTo or moveTo, depending on the operation.
        await new Promise((resolve, reject) => source[`${operation}To`](directory, name, resolve, reject));
      } catch (error) {
        // The plugin's own error is kept only here, as the one thrown next carries just the
        // operation and the name.
        logger.debug((error as Error | null)?.stack ?? error);
        throw new InvalidArgument(`cannot ${operation} file: ${name}`);
      }
      return true;
    });
  }

  private inOrder<T>(targetPath: string, write: () => Promise<T>): Promise<T> {
    // Trimmed just as targetAt does it, so that " a.txt" and "a.txt" wait for each other.
    return this.writes.run(targetPath.trim(), write);
  }

  /** The directory of a target, made when it is missing, and the target's name in it. */
  private async targetAt(targetPath: string): Promise<{ directory: DirectoryEntry; name: string }> {
    const target = targetPath.trim();
    const plugin = this.fileSystemPlugin;
    const { root } = await new Promise<{ root: DirectoryEntry }>((resolve, reject) =>
      plugin.requestFileSystem(plugin.LocalFileSystem.PERSISTENT, 0, resolve, reject),
    );
    const names = target.slice(root.nativeURL.length).split('/').map(nameOfSegment);
    // Tested on the decoded names, so an encoded ".." counts too, and split at backslashes as
    // well, so that "a\.." does not pass as one harmless name. It runs before pop, which would
    // take the last name out of the test.
    const leadsUp = names.some((name) => name.split('\\').includes('..'));
    const name = names.pop()!;
    if (name === '' || !target.startsWith(root.nativeURL) || leadsUp) {
      throw new InvalidArgument("targetPath must name a file among the device's own files");
    }
    const path = names.map((name) => `/${name}`).join('');
    const getDirectory = (create: boolean) =>
      new Promise<DirectoryEntry>((resolve, reject) => root.getDirectory(path, { create }, resolve, reject));
    // Looks first and creates only if that fails. If creating fails too, the caller gets that
    // second error.
    return { directory: await getDirectory(false).catch(() => getDirectory(true)), name };
  }

  private async fileAt(filePath: string): Promise<FileEntry> {
    checkIfIsNonEmptyString('filePath', filePath);
    const entry = await this.resolve(filePath);
    // read, delete and the source of a copy or move rely on this check to be able to treat the
    // entry as a file.
    if (!entry.isFile) throw new InvalidArgument('object at specified path is not a file');
    return entry;
  }

  private resolve(address: string): Promise<FileEntry | DirectoryEntry> {
    // The plugin's reason is passed on untouched; exists needs its code to recognise a missing
    // file.
    return new Promise((resolve, reject) =>
      this.fileSystemPlugin.resolveLocalFileSystemURL(address, resolve, reject),
    );
  }
}

/**
 * Makes a promise of one step of a writer. The handlers are replaced on each call, so a step must
 * be awaited before the next begins. If both events fire, error first, the rejection stands,
 * because a promise settles only once.
 */
const written = (writer: FileWriter, start: () => void): Promise<void> =>
  new Promise((resolve, reject) => {
    writer.onerror = () => reject(writer.error);
    writer.onwriteend = () => resolve();
    start();
  });

/** Downloads with the given headers. Server certificates are always verified. */
export class FileTransfer {
  constructor(
    private readonly fileTransferPlugin: FileTransferPlugin,
    private readonly headers: Readonly<Record<string, string>>,
  ) {
    checkIfIsObjectWithMethods('fileTransferPlugin', fileTransferPlugin, ['download']);
  }

  readonly download = async (uri: string, targetPath: string): Promise<Downloaded> => {
    checkIfIsNonEmptyString('uri', uri);
    checkIfIsNonEmptyString('targetPath', targetPath);
    // The plugin's answer becomes the result as it is, and its failure the reason of the
    // rejection. Each download sends the same headers, those given at construction.
    return new Promise((resolve, reject) =>
      this.fileTransferPlugin.download(uri, targetPath, resolve, reject, false, { headers: this.headers }),
    );
  };
}

/** Shows files in other apps. Failures carry the device's message. */
export class FileOpener {
  constructor(private readonly fileOpenerPlugin: FileOpenerPlugin) {
    checkIfIsObjectWithMethods('fileOpenerPlugin', fileOpenerPlugin, ['open']);
  }

  /**
   * Being async, it reports an empty path or type as a rejection too, so callers have one way to
   * handle failures.
   */
  readonly open = async (filePath: string, fileMimeType: string): Promise<unknown> => {
    checkIfIsNonEmptyString('filePath', filePath);
    checkIfIsNonEmptyString('fileMimeType', fileMimeType);
    return new Promise((resolve, reject) =>
      this.fileOpenerPlugin.open(filePath, fileMimeType, resolve, reject),
    );
  };
}
