/** A shell brings the page's own files along. In a browser, its service worker keeps a copy for times without a network. */
import { withoutQuery } from '../../kernel/addresses';
import { getLogger } from '../../kernel/logging';
import { type Edition, PageEditions } from './page-editions';

/** The build writes it: the files of an edition, which the page may need later, loaded or not. */
export const FILE_LIST = 'page-files.json';
/** The scripts that `app.js` loads. Their names change with their content. */
export const SCRIPT_FOLDER = 'scripts/';
const FILES = ['app.js', 'bridge.js', 'custom.js', 'sqlite-worker.js', 'sqlite3.wasm', FILE_LIST];
const PAGE_NAMES = ['', 'index.html'];
/** What the page loads from these is kept one by one, unless it is listed: the user's language, a deployment's pictures. */
const FOLDERS = ['data/', 'nls/', 'resources/', SCRIPT_FOLDER];
const UNLISTED = 'unlisted page files';

/** A network that is there and says nothing is waited for once, not for each file. */
const PATIENCE = 4000;
const RESPITE = 30_000;

/** Past the browser's own cache, which guesses how long a file stays. What comes by a detour may be a sign-in page. */
const fromServer: RequestInit = { cache: 'no-cache', redirect: 'manual' };

type Renewal = 'kept' | 'withheld' | 'failed';
type WaitUntil = (work: Promise<unknown>) => void;

const logger = getLogger('DeviceBridge');
const nothing = (): undefined => undefined;
const isOutOfOrder = ({ status }: Response): boolean => status >= 500 || status === 408 || status === 429;
/** That a file is missing is worth keeping, too: a silent network would never say so. */
const canBeKept = ({ status }: Response): boolean => status === 200 || status === 404;
const isCode = (file: Response | undefined): boolean =>
  file?.ok === true && !file.headers.get('Content-Type')?.startsWith('text/html');

/**
 * A weak network brings the head of an answer, and falls silent in its body. What can be kept is handed on apart from
 * its request: breaking that off later must not spoil what is still being written.
 */
async function whole(answer: Promise<Response>): Promise<Response> {
  const response = await answer;
  if (isOutOfOrder(response)) throw new Error(`${response.url} answers ${response.status}`);
  const body = await response.clone().blob();
  return canBeKept(response) ? new Response(body, response) : response;
}

export class KeptPage {
  private readonly editions: PageEditions;
  private renewal: { readonly done: Promise<Renewal>; readonly requests: AbortController } | undefined;
  private adoption: Promise<unknown> | undefined;
  private silentUntil = 0;

  /** @param folder the page's address, ending with "/" */
  constructor(
    private readonly folder: string,
    private readonly patience = PATIENCE,
  ) {
    this.editions = new PageEditions(folder);
  }

  /** The same as `has` says, for the browser's routes. */
  get patterns(): string[] {
    return [...PAGE_NAMES, ...FILES, ...FOLDERS.map((name) => `${name}*`)].map((name) => this.folder + name);
  }

  has(address: string): boolean {
    return this.isNamed(address, [...PAGE_NAMES, ...FILES]) || this.isInFolders(address);
  }

  isPage(address: string): boolean {
    return this.isNamed(address, PAGE_NAMES);
  }

  /** Starts the server's edition if all of it comes in time, and else all of the one that is kept. */
  async open(request: Request, waitUntil: WaitUntil): Promise<Response> {
    const fresh = fetch(request, fromServer);
    const renewal = this.renew(() => fresh.then((response) => response.clone()));
    waitUntil(renewal);
    if ((await this.find(this.folder)) === undefined) return fresh;
    this.silentUntil = 0;
    // The server leads elsewhere, or asks who is there.
    if ((await this.inTime(renewal)) === 'withheld') return fresh;
    await this.editions.useNewest().catch(nothing);
    return (await this.find(this.folder)) ?? fresh;
  }

  /** For a page that didn't come through `open`: what it loads from now on shall be as new as it is. */
  adopt(): Promise<unknown> {
    const renewal = this.renew(async (init) => {
      // Some servers lead from one of the page's two addresses to the other, and some know only the second.
      const response = await fetch(`${this.folder}index.html`, init);
      return response.status === 200 ? response : fetch(this.folder, init);
    });
    this.adoption = this.find(this.folder)
      .then((kept) => kept && this.inTime(renewal).then(() => this.editions.useNewest()))
      .catch(nothing);
    return Promise.all([renewal, this.adoption]);
  }

  async respond(request: Request, waitUntil: WaitUntil): Promise<Response> {
    await this.adoption;
    // A service may answer at the page's own address.
    const listed = this.isPage(request.url) ? undefined : await this.find(request.url);
    if (listed !== undefined) return listed;
    if (!this.mayKeepUnlisted(request)) return fetch(request);

    const fresh = fetch(request, { cache: 'no-cache' });
    waitUntil(fresh.then((response) => keepUnlisted(request.url, response.clone())).catch(nothing));
    const copy = await caches.match(request.url, { cacheName: UNLISTED }).catch(nothing);
    if (copy === undefined) return fresh;
    if (Date.now() < this.silentUntil) return copy;
    return (await this.inTime(whole(fresh).catch(nothing))) ?? copy;
  }

  /** What a page has loaded before the worker was there. */
  async keepLoaded(addresses: readonly string[]): Promise<void> {
    await this.renewal?.done;
    await Promise.allSettled(
      addresses.map(async (address) => {
        if (!this.mayKeepUnlisted(new Request(address)) || (await this.find(address))) return;
        await keepUnlisted(address, await fetch(address, { ...fromServer, priority: 'low' }));
      }),
    );
  }

  /** Takes the place of a renewal under way, which may hang on a network that is long gone. */
  private renew(fetchPage: (init: RequestInit) => Promise<Response>): Promise<Renewal> {
    this.renewal?.requests.abort();
    const requests = new AbortController();
    // What the page asks for meanwhile goes first.
    const init: RequestInit = { ...fromServer, priority: 'low', signal: requests.signal };
    const done = this.fetchEdition(fetchPage, init)
      .then<Renewal>((edition) => (edition ? this.editions.add(edition).then(() => 'kept') : 'withheld'))
      .catch((error): Renewal => {
        logger.info('The copy of the page was not renewed', error);
        return 'failed';
      });
    this.renewal = { done, requests };
    return done;
  }

  /** Nothing when the server answers something else than the page. */
  private async fetchEdition(
    fetchPage: (init: RequestInit) => Promise<Response>,
    init: RequestInit,
  ): Promise<Edition | undefined> {
    const [page, list] = await Promise.all([
      whole(fetchPage(init)),
      whole(fetch(this.folder + FILE_LIST, init)),
    ]);
    if (page.status !== 200) return undefined;
    // A list that was spoilt by hand must not keep new scripts from their users.
    const listed: unknown = await list.clone().json().catch(nothing);
    const addresses = [...FILES, ...(Array.isArray(listed) ? listed : [])]
      .map((name) => new URL(`./${name}`, this.folder).href)
      .filter((address) => this.has(address) && !this.isNamed(address, [...PAGE_NAMES, FILE_LIST]));
    const files = await Promise.all(
      [...new Set(addresses)].map(async (address) => [address, await whole(fetch(address, init))] as const),
    );
    const answers = [...files, [this.folder + FILE_LIST, list] as const, [this.folder, page] as const];
    const edition = new Map(answers.filter(([_address, file]) => canBeKept(file)));
    // Some gateways answer every address with their sign-in page. The worker's own script tells.
    if (!isCode(edition.get(`${this.folder}bridge.js`))) return undefined;
    // While a deployment is being copied, its list may name scripts that are not there yet.
    const lacking = files.find(
      ([address, file]) => address.startsWith(this.folder + SCRIPT_FOLDER) && !isCode(file),
    );
    if (lacking) throw new Error(`${lacking[0]} is missing`);
    return edition;
  }

  /** Nothing when the time is up. */
  private async inTime<T>(work: Promise<T>): Promise<T | undefined> {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const silence = new Promise<undefined>((resolve) => {
      timer = setTimeout(() => {
        this.silentUntil = Date.now() + RESPITE;
        resolve(undefined);
      }, this.patience);
    });
    return Promise.race([work, silence]).finally(() => clearTimeout(timer));
  }

  /** A browser whose storage fails can still run the server's page. */
  private find(address: string): Promise<Response | undefined> {
    return this.editions.find(withoutQuery(address)).catch(nothing);
  }

  /** A service may live in one of the folders. Its questions, and what it tells one user only, are not the page's. */
  private mayKeepUnlisted({ url, headers, cache }: Request): boolean {
    return (
      cache !== 'no-store' && this.isInFolders(url) && !url.includes('?') && !headers.has('Authorization')
    );
  }

  private isNamed(address: string, names: readonly string[]): boolean {
    return names.some((name) => withoutQuery(address) === this.folder + name);
  }

  private isInFolders(address: string): boolean {
    return FOLDERS.some((name) => address.startsWith(this.folder + name));
  }
}

async function keepUnlisted(address: string, response: Response): Promise<void> {
  const cache = await caches.open(UNLISTED);
  const isPrivate = /\bprivate\b/i.test(response.headers.get('Cache-Control') ?? '');
  if (response.status === 404 || isPrivate) await cache.delete(address);
  else if (response.status === 200 && !response.redirected) await cache.put(address, response);
}
