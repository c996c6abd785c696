import { getLogger } from '../../kernel/logging';
import { PromiseMemo } from '../../kernel/memoizator';
import { waitAtMost } from '../../kernel/promises';
import { cannotBeStored, JOURNALS, type PrivateFiles } from './file-system';
import { untilSilent } from './silence';
import type { DatabaseSupply } from './sqlite';

export interface DeploymentPlaces {
  /** All are addresses that end with "/". */
  readonly dataDirectory: string;
  /** Where a fetched file waits until no database is open in its place. */
  readonly arrivalDirectory: string;
  /** On the page's server. */
  readonly deployedFolder: string;
}

export interface DeploymentTimes {
  /** How long an opening waits for a newer file before it makes do with the one that is there. */
  readonly patience: number;
  /** How long a download may stay silent. */
  readonly silence: number;
}

/** What is noted of a file that came from the deployment. Files without a note are somebody's own. */
interface Note {
  /** Of the deployment's file, when it was last fetched. */
  readonly version: string;
  /** Of the copy in the data directory, when it was put there. */
  readonly stamp?: string | undefined;
  /** Of a copy that was about to take its place. */
  readonly nextStamp?: string | undefined;
}

/** Why a download was of no use. */
interface Refusal {
  readonly error: unknown;
  /** Of the server's file, where that was at fault: another may do. */
  readonly version?: string;
}

/** What came is not a whole database. */
class BadFile extends Error {}

const logger = getLogger('DeviceBridge');
const MAGIC = 'SQLite format 3\0';
const HEADER_SIZE = 100;

/**
 * Nobody can copy a file into a browser's data directory, so it begins with what the deployment puts beside the page.
 * A copy follows the deployment's file for as long as nobody writes to it.
 */
export class DeployedDatabases implements DatabaseSupply {
  private readonly downloads = new PromiseMemo<string, void>();
  /** Until the next start: a layer that has failed asks again every minute. */
  private readonly refusals = new Map<string, Refusal>();
  /** Of the files that have arrived and are not installed yet. */
  private readonly arrivedVersions = new Map<string, string>();
  private readonly distrusted = new Set<string>();

  constructor(
    private readonly files: PrivateFiles,
    private readonly places: DeploymentPlaces,
    private readonly times: DeploymentTimes = { patience: 2000, silence: 30_000 },
  ) {}

  async provide(address: string, signal: AbortSignal): Promise<void> {
    const name = this.nameOf(address);
    if (name === undefined) return;
    const stamp = await this.stampOf(address);
    if (stamp === undefined || (await this.isDamagedCopy(name))) {
      if (!(await this.hasArrived(name))) await this.download(name, undefined, signal);
      await this.install(name);
    } else if (isNoted(name, stamp)) {
      await this.renew(name, signal).catch((error) => logger.info(`${name} is opened as it is`, error));
    }
  }

  keep(address: string): void {
    const name = this.nameOf(address);
    if (name !== undefined) localStorage.removeItem(noteKey(name));
  }

  /** The next opening fetches the file anew. Once for each start, since the server's may be as damaged. */
  async distrust(address: string): Promise<void> {
    const name = this.nameOf(address);
    if (name === undefined || this.distrusted.has(name)) return;
    this.distrusted.add(name);
    try {
      const stamp = await this.stampOf(address);
      if (await this.isUnwrittenCopy(name)) writeNote(name, { version: '', stamp });
    } catch (error) {
      logger.warn(`${name} is damaged, and stays so`, error);
    }
  }

  /** A journal tells of a write, also where a crash has brought the note back. */
  private async isUnwrittenCopy(name: string): Promise<boolean> {
    const journals = await Promise.all(
      JOURNALS.map((suffix) => this.files.findFile(this.places.dataDirectory + name + suffix)),
    );
    return journals.every((journal) => !journal?.size) && readNote(name)?.stamp !== undefined;
  }

  private async isDamagedCopy(name: string): Promise<boolean> {
    const file = await this.files.fileAt(this.places.dataDirectory + name);
    const header = new Uint8Array(await file.slice(0, HEADER_SIZE).arrayBuffer());
    return !(isDatabase(header) && isWhole(header, file.size)) && this.isUnwrittenCopy(name);
  }

  private nameOf(address: string): string | undefined {
    const { dataDirectory } = this.places;
    return address.startsWith(dataDirectory) ? address.slice(dataDirectory.length) : undefined;
  }

  /** A download that takes longer goes on, and its file takes the place of the old one at the next opening. */
  private async renew(name: string, signal: AbortSignal): Promise<void> {
    if (navigator.onLine) {
      const download = this.downloads.get(name, () =>
        this.download(name, this.knownVersionOf(name), signal).finally(() => this.downloads.delete(name)),
      );
      await waitAtMost(
        this.times.patience,
        download.catch((error) => logger.info(`${name} could not be renewed`, error)),
      );
    }
    if (!(await this.hasArrived(name))) return;
    // Another tab may have written to it in the meantime.
    const stamp = await this.stampOf(this.places.dataDirectory + name);
    if (isNoted(name, stamp)) await this.install(name);
  }

  private knownVersionOf(name: string): string | undefined {
    return this.arrivedVersions.get(name) ?? readNote(name)?.version;
  }

  private async download(name: string, knownVersion: string | undefined, cancel: AbortSignal): Promise<void> {
    const refusal = this.refusals.get(name);
    if (refusal !== undefined && refusal.version === undefined) throw refusal.error;
    return untilSilent(this.times.silence, async (request, onProgress) => {
      const breakOff = () => request.abort(new Error('The download was broken off'));
      if (cancel.aborted) breakOff();
      cancel.addEventListener('abort', breakOff, { once: true });
      const ask = async (method: string) => {
        onProgress();
        const address = this.places.deployedFolder + name;
        const response = await fetch(address, { method, cache: 'no-store', signal: request.signal }).catch(
          (error) => {
            throw (
              request.signal.reason ??
              new Error('The file is not on the device and can’t be fetched now', { cause: error })
            );
          },
        );
        if (response.ok) return response;
        throw new Error(response.status === 404 ? 'File not found' : `Download failed: ${response.status}`);
      };
      if (knownVersion !== undefined || refusal !== undefined) {
        const offered = versionOf(await ask('HEAD'));
        if (offered === knownVersion) return;
        if (offered === refusal?.version) throw refusal.error;
      }
      await this.receive(name, await ask('GET'), request.signal, onProgress);
    });
  }

  private async receive(
    name: string,
    response: Response,
    signal: AbortSignal,
    onProgress: () => void,
  ): Promise<void> {
    const version = versionOf(response);
    try {
      const checked = response.body!.pipeThrough(wholeDatabase(onProgress), { signal });
      await this.files.save(this.places.arrivalDirectory + name, checked);
    } catch (error) {
      if (error instanceof BadFile) this.refusals.set(name, { error, version });
      else if (cannotBeStored(error)) this.refusals.set(name, { error });
      // So a browser tells of a connection that ended.
      throw error instanceof TypeError ? new Error('The download was broken off', { cause: error }) : error;
    }
    this.refusals.delete(name);
    this.arrivedVersions.set(name, version);
    // A file that was written to in the meantime has no note, and gets none.
    const note = readNote(name);
    if (note !== undefined) writeNote(name, { ...note, version });
  }

  /** Fails while another tab has the old file open, and where no note can be written: without one it would never be renewed. */
  private async install(name: string): Promise<void> {
    const [arrived, address] = [this.places.arrivalDirectory + name, this.places.dataDirectory + name];
    const [version, nextStamp] = [this.knownVersionOf(name) ?? '', await this.stampOf(arrived)];
    writeNote(name, { version, stamp: readNote(name)?.stamp ?? nextStamp, nextStamp });
    await this.files.move(arrived, address);
    this.arrivedVersions.delete(name);
    // A journal that a removed file has left would be played back into this one.
    for (const suffix of JOURNALS) await this.files.remove(address + suffix).catch(() => {});
    writeNote(name, { version, stamp: await this.stampOf(address) });
  }

  private async hasArrived(name: string): Promise<boolean> {
    return (await this.stampOf(this.places.arrivalDirectory + name)) !== undefined;
  }

  /** Tells a file from one that was put in its place, or was written to just before a crash. Nothing for a missing one. */
  private async stampOf(address: string): Promise<string | undefined> {
    const [file, ...journals] = await Promise.all(
      ['', ...JOURNALS].map((suffix) => this.files.findFile(address + suffix)),
    );
    if (file === undefined) return undefined;
    const changeCounter = new Uint8Array(await file.slice(24, 28).arrayBuffer());
    return [
      file.lastModified,
      file.size,
      ...changeCounter,
      ...journals.map((journal) => journal?.size ?? 0),
    ].join();
  }
}

/** Servers that compress mark the tag as weak, or add to it, for some requests and not for others. */
function versionOf({ headers }: Response): string {
  const tag = headers.get('ETag')?.replace(/^W\/|-(gzip|br)(?="$)/g, '');
  return tag ?? `${headers.get('Last-Modified')} ${headers.get('Content-Length')}`;
}

const noteKey = (name: string): string => `deviceBridge.database.${name}`;
const readNote = (name: string): Note | undefined =>
  JSON.parse(localStorage.getItem(noteKey(name)) ?? 'null') ?? undefined;
const writeNote = (name: string, note: Note): void =>
  localStorage.setItem(noteKey(name), JSON.stringify(note));

/** Whether the file is the very one that came from the deployment. */
function isNoted(name: string, stamp: string | undefined): boolean {
  const note = readNote(name);
  return stamp !== undefined && (stamp === note?.stamp || stamp === note?.nextStamp);
}

const isDatabase = (header: Uint8Array): boolean =>
  header.length === HEADER_SIZE && new TextDecoder().decode(header).startsWith(MAGIC);

function isWhole(header: Uint8Array, size: number): boolean {
  const view = new DataView(header.buffer);
  const pageSize = view.getUint16(16) === 1 ? 65_536 : view.getUint16(16);
  // The number of pages counts only when it was written together with the change counter.
  const pages = view.getUint32(24) === view.getUint32(92) ? view.getUint32(28) : 1;
  return size % pageSize === 0 && size >= pages * pageSize;
}

/** Passes a database on, and fails for a guest network's sign-in page or a file that is still being uploaded. */
function wholeDatabase(
  onProgress: () => void,
): TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>> {
  const header = new Uint8Array(HEADER_SIZE);
  let size = 0;
  const checkHeader = (): void => {
    if (!isDatabase(header)) throw new BadFile('The server’s file is no database');
  };
  return new TransformStream({
    transform(piece, output) {
      onProgress();
      if (size < header.length) header.set(piece.subarray(0, header.length - size), size);
      size += piece.length;
      if (size >= header.length) checkHeader();
      output.enqueue(piece);
    },
    flush() {
      checkHeader();
      if (!isWhole(header, size)) throw new BadFile('The server’s file is not whole');
    },
  });
}
