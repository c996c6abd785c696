/** The page's files as they were on the server at one time, by their addresses. */
export type Edition = ReadonlyMap<string, Response>;

const versionOf = (response: Response | undefined): string | null | undefined =>
  response?.status === 404
    ? 'missing'
    : (response?.headers.get('ETag') ?? response?.headers.get('Last-Modified'));

/** A tab would else take a script from its memory at the next start, and not ask the worker which edition runs. */
function askedForEachTime(file: Response): Response {
  const headers = new Headers(file.headers);
  headers.set('Cache-Control', 'no-cache');
  return new Response(file.clone().body, { status: file.status, headers });
}

/**
 * Each edition has a cache of its own, and counts once it has the page, which is put in last. The oldest is in use:
 * a newer one waits for the next start, so that a page that runs never meets files of another.
 */
export class PageEditions {
  /** @param page its address; one origin may hold several deployments */
  constructor(private readonly page: string) {}

  async find(address: string): Promise<Response | undefined> {
    const [cacheName] = await this.wholeOnes();
    return cacheName === undefined ? undefined : caches.match(address, { cacheName });
  }

  async add(edition: Edition): Promise<void> {
    if (await this.isNewest(edition)) return;
    await this.write(edition).catch(async () => {
      // A device that is too full for two editions would run the old one for ever.
      await Promise.all((await this.names()).map((name) => caches.delete(name)));
      await this.write(edition);
    });
  }

  async useNewest(): Promise<void> {
    const newest = (await this.wholeOnes()).at(-1);
    if (newest === undefined) return;
    const names = await this.names();
    for (const name of names.slice(0, Math.max(0, names.indexOf(newest)))) await caches.delete(name);
  }

  private async write(edition: Edition): Promise<void> {
    const cache = await caches.open(`${this.page} ${crypto.randomUUID()}`);
    const put = (address: string) => cache.put(address, askedForEachTime(edition.get(address)!));
    await Promise.all([...edition.keys()].filter((address) => address !== this.page).map(put));
    await put(this.page);
  }

  private async isNewest(edition: Edition): Promise<boolean> {
    const cacheName = (await this.wholeOnes()).at(-1);
    if (cacheName === undefined) return false;
    const isKept = async ([address, file]: [string, Response]) =>
      Boolean(versionOf(file)) && versionOf(file) === versionOf(await caches.match(address, { cacheName }));
    return (await Promise.all([...edition].map(isKept))).every(Boolean);
  }

  /** In the order of their making. */
  private async names(): Promise<string[]> {
    return (await caches.keys()).filter((name) => name.startsWith(`${this.page} `));
  }

  private async wholeOnes(): Promise<string[]> {
    const names = await this.names();
    const pages = await Promise.all(names.map((cacheName) => caches.match(this.page, { cacheName })));
    return names.filter((_name, index) => pages[index] !== undefined);
  }
}
