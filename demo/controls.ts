import { json, plainText, type Service } from './service';

/** What goes wrong for the requests below a path. */
export interface Fault {
  /** Milliseconds that pass before anything else happens. */
  readonly delay?: number;
  /** The connection ends without an answer. */
  readonly isOffline?: boolean;
  readonly status?: number;
  /** A page that answers no question, as the sign-in of a hotel's network sends it with status 200. */
  readonly isNonsense?: boolean;
  /** Leaves out the headers that let pages of other origins read the answer. */
  readonly isSameOriginOnly?: boolean;
}

/** Lets a test spoil the services and see what was asked of them. A path stands for all below it, "/" for everything. */
export class Controls {
  readonly #faults = new Map<string, Fault>();
  readonly #counts = new Map<string, number>();
  readonly #resets: (() => void)[] = [];

  spoil(path: string, fault: Fault): void {
    this.#faults.set(path, fault);
  }

  count(path: string): number {
    let sum = 0;
    for (const [asked, count] of this.#counts) if (isWithin(asked, path)) sum += count;
    return sum;
  }

  /** For services that keep what was written to them. */
  onReset(forget: () => void): void {
    this.#resets.push(forget);
  }

  /** Everything works again, all counts start anew, and written features are forgotten. */
  reset(): void {
    this.#faults.clear();
    this.#counts.clear();
    for (const forget of this.#resets) forget();
  }

  /** Counts a request and tells what shall go wrong with it; the fault of the longest path holds. */
  register(path: string): Fault {
    this.#counts.set(path, (this.#counts.get(path) ?? 0) + 1);
    const spoilt = [...this.#faults.keys()].filter((root) => isWithin(path, root));
    return this.#faults.get(spoilt.sort((a, b) => b.length - a.length)[0] ?? '') ?? {};
  }
}

const isWithin = (path: string, root: string): boolean =>
  path === root || path.startsWith(root.endsWith('/') ? root : `${root}/`);

/**
 * The same for a test that runs in a page: POST {path, ...fault} spoils, GET ?path= answers {count}, DELETE resets.
 */
export const createControlService =
  (controls: Controls): Service =>
  async ({ method, query, readText }) => {
    if (method === 'GET') return json({ count: controls.count(query.get('path') ?? '/') });
    if (method === 'DELETE') {
      controls.reset();
      return json({});
    }
    const { path, ...fault } = JSON.parse(await readText()) as Fault & { path?: unknown };
    if (typeof path !== 'string') return plainText('Name the path to spoil', 400);
    controls.spoil(path, fault);
    return json({});
  };
