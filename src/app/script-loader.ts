/**
 * Loads what stands behind an `import()`. A shell opens the page from a "file:" address, where neither module scripts
 * nor fetched code run, so the build (tools/scripts.ts) makes classic scripts of it, and sends each `import()` here.
 */
import { Subject } from 'rxjs';
import { createDeferred, type Deferred, keepPending } from '../kernel/promises';

/** The build hands this to `app.js`. */
export interface BuiltScripts {
  /** What `app.js` shares with the others. */
  readonly exports: object;
  /** Where the others lie, seen from `app.js`. */
  readonly folder: string;
  /**
   * The further scripts, each with all those that it needs. A name holds the hash of the content, so a page never gets
   * another build's script, whatever is deployed while it runs.
   */
  readonly needs: Readonly<Record<string, readonly string[]>>;
  import?: (name: string) => Promise<object>;
}

/** All that a further script does is to hand this to its element. */
type Definition = (
  require: (path: string) => object,
  exports: object,
  builtScripts: Pick<BuiltScripts, 'import'>,
) => void;

/** Milliseconds after which a script counts as failed. It is still taken when it comes later. */
const patienceOfTap = 30_000;
/** On a poor line a script comes slowly, and without it there is no map. */
const patienceOfLoad = 5 * 60_000;
/** A poor network drops requests in silence, so after that long another one is sent. */
const patienceOfRequest = 60_000;

export class ScriptLoader {
  /** Tells of each script that was needed and did not come. */
  readonly failures = new Subject<unknown>();
  private readonly files = new Map<string, ScriptFile>();
  private readonly modules = new Map<string, object>();
  private patience = patienceOfTap;

  /** @param address that of `app.js` */
  constructor(
    private readonly built: BuiltScripts,
    address: string,
  ) {
    const folder = new URL(built.folder, address);
    for (const name of Object.keys(built.needs)) this.files.set(name, new ScriptFile(new URL(name, folder)));
    this.modules.set('app.js', built.exports);
    // What `app.js` imports, a sign-in or a load waits for; the others import for a tap.
    built.import = (name) => this.patiently(() => this.import(name));
  }

  /** Runs none of them. From then on the page needs neither the network nor its deployment for any code. */
  readonly loadAll = (): Promise<unknown> => this.patiently(() => this.load([...this.files.keys()]));

  /** Whatever is imported within the call may take as long as a load waits. */
  patiently<T>(load: () => T): T {
    this.patience = patienceOfLoad;
    try {
      return load();
    } finally {
      this.patience = patienceOfTap;
    }
  }

  private readonly import = async (name: string): Promise<object> => {
    try {
      await this.load([name, ...(this.built.needs[name] ?? [])]);
    } catch (error) {
      this.failures.next(error);
      throw error;
    }
    return this.require(name);
  };

  private load(names: readonly string[]): Promise<unknown> {
    return Promise.all(names.map((name) => this.files.get(name)?.load(this.patience)));
  }

  private readonly require = (path: string): object => {
    const name = path.slice(path.lastIndexOf('/') + 1);
    const known = this.modules.get(name);
    if (known !== undefined) return known;
    const exports = {};
    // Ahead of its run, for scripts that need each other.
    this.modules.set(name, exports);
    try {
      this.files.get(name)!.definition!(this.require, exports, { import: this.import });
    } catch (error) {
      this.modules.delete(name);
      throw error;
    }
    return exports;
  };
}

class ScriptFile {
  definition: Definition | undefined;
  private attempt: Deferred<void> | undefined;
  private attempts = 0;

  constructor(private readonly address: URL) {}

  /** After a failure, this asks anew. */
  async load(patience: number): Promise<void> {
    if (this.definition !== undefined) return;
    this.attempt ??= this.begin();
    const { attempt } = this;
    const timer = setTimeout(() => this.fail(attempt), patience);
    await attempt.promise.finally(() => clearTimeout(timer));
  }

  private fail(attempt: Deferred<void>): void {
    if (this.attempt === attempt) this.attempt = undefined;
    attempt.reject(new Error(`The script ${this.address} could not be loaded`));
  }

  private begin(): Deferred<void> {
    const attempt = createDeferred();
    let open = 0;
    const ask = () => {
      open++;
      this.ask(() => --open === 0 && this.fail(attempt));
    };
    ask();
    const timer = setTimeout(ask, patienceOfRequest);
    keepPending(attempt.promise.finally(() => clearTimeout(timer)));
    return attempt;
  }

  private ask(onEnd: () => void): void {
    const element = Object.assign(document.createElement('script'), {
      // Under the same address, the browser would join a request that still hangs.
      src: this.address + (++this.attempts > 1 ? `?attempt=${this.attempts}` : ''),
      define: (definition: Definition) => {
        this.definition ??= definition;
        this.attempt?.resolve();
      },
    });
    // What has loaded without defining anything is something else, such as a gateway's sign-in page.
    for (const event of ['load', 'error']) element.addEventListener(event, onEnd);
    document.head.append(element);
  }
}
