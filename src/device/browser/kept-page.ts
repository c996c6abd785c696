/** A shell brings the page's own files along. In a browser, its service worker keeps a copy for times without a network. */

const CACHE = 'page';
/** The build writes it: what the page may need later, loaded or not. */
export const FILE_LIST = 'page-files.json';
const FILES = [
  '',
  'index.html',
  'app.js',
  'bridge.js',
  'custom.js',
  'sqlite-worker.js',
  'sqlite3.wasm',
  FILE_LIST,
];
const FOLDERS = ['data/', 'nls/', 'resources/'];

/** A network that is there and says nothing is waited for once, not for each file. */
const PATIENCE = 4000;
const RESPITE = 30_000;

const inBackground: RequestInit = { cache: 'no-cache', priority: 'low' };

export class KeptPage {
  private readonly fetchedAt = new Map<string, number>();
  private silentUntil = 0;

  /** @param folder the page's address, ending with "/" */
  constructor(private readonly folder: string) {}

  /** The same as `has` says, for the browser's routes. */
  get patterns(): string[] {
    return [...FILES, ...FOLDERS.map((name) => `${name}*`)].map((name) => this.folder + name);
  }

  has(address: string): boolean {
    if (!address.startsWith(this.folder)) return false;
    const name = this.nameOf(address);
    return FILES.includes(name) || FOLDERS.some((folder) => name.startsWith(folder));
  }

  /** The server's file whenever it can be had, so that nobody runs an old page who could run the new one. */
  async respond(request: Request, waitUntil: (work: Promise<unknown>) => void): Promise<Response> {
    const fresh = fetch(request);
    waitUntil(fresh.then((response) => this.keep(request.url, response.clone())).catch(() => {}));
    const copy = await caches.match(this.keyOf(request.url), { cacheName: CACHE }).catch(() => undefined);
    if (copy === undefined) return fresh;
    if (Date.now() < this.silentUntil) return copy;
    const answer = await Promise.race([
      fresh.then(
        (response) => (response.status < 500 ? response : copy),
        () => copy,
      ),
      new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE)),
    ]);
    if (answer === undefined) this.silentUntil = Date.now() + RESPITE;
    return answer ?? copy;
  }

  /** Brings the copies of the listed files up to date. */
  async keepAll(): Promise<void> {
    const names = (await (await fetch(this.folder + FILE_LIST, inBackground)).json()) as string[];
    // Some servers lead from one of the page's two addresses to the other, and some know only the second.
    await this.keepFiles(['', 'index.html', ...names].map((name) => this.folder + name));
  }

  async keepFiles(addresses: readonly string[]): Promise<void> {
    const isDue = (address: string) => (this.fetchedAt.get(this.keyOf(address)) ?? 0) < Date.now() - RESPITE;
    const due = addresses.filter((address) => this.has(address) && isDue(address));
    await Promise.allSettled(
      due.map(async (address) => this.keep(address, await fetch(address, inBackground))),
    );
  }

  private async keep(address: string, response: Response): Promise<void> {
    const [cache, key] = [await caches.open(CACHE), this.keyOf(address)];
    if (response.status === 404 && key !== this.folder) await cache.delete(key);
    // What came by a detour may be a sign-in page.
    if (response.status !== 200 || response.redirected) return;
    await cache.put(key, response);
    this.fetchedAt.set(key, Date.now());
  }

  private nameOf(address: string): string {
    return address.slice(this.folder.length).replace(/[?#].*/s, '');
  }

  private keyOf(address: string): string {
    return this.folder + this.nameOf(address).replace(/^index\.html$/, '');
  }
}
