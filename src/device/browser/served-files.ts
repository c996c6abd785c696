import { withoutQuery } from '../../kernel/addresses';
import { PrivateFiles } from './file-system';
import type { KeptPage } from './kept-page';

interface InstallEvent extends Event {
  addRoutes?(rules: readonly object[]): void;
}

interface ExtendableEvent extends Event {
  waitUntil(work: Promise<unknown>): void;
}

/** From a page that the worker didn't open: "adopt", and then the addresses that it loaded without the worker. */
export type PageMessage = 'adopt' | readonly string[];

interface FetchEvent extends ExtendableEvent {
  readonly request: Request;
  respondWith(response: Promise<Response>): void;
}

export interface ServiceWorkerScope extends EventTarget {
  readonly clients: { claim(): Promise<void> };
  skipWaiting(): Promise<void>;
}

/** Lets the page load the device's files by their addresses, in pictures as elsewhere, and its own without a network. */
export function serveFiles(worker: ServiceWorkerScope, baseAddress: string, page: KeptPage): void {
  const files = new PrivateFiles(baseAddress);
  worker.addEventListener('install', (event: InstallEvent) => {
    // The browser then asks this worker for these files alone, and map tiles lose no time.
    event.addRoutes?.([
      ...[`${baseAddress}*`, ...page.patterns].map((urlPattern) => ({
        condition: { urlPattern },
        source: 'fetch-event',
      })),
      { condition: { urlPattern: new URLPattern({}) }, source: 'network' },
    ]);
    worker.skipWaiting();
  });
  worker.addEventListener('message', ((event: ExtendableEvent & { readonly data: PageMessage }) => {
    const work =
      event.data === 'adopt' ? [page.adopt(), worker.clients.claim()] : [page.keepLoaded(event.data)];
    event.waitUntil(Promise.allSettled(work));
  }) as EventListener);
  worker.addEventListener('fetch', ((event: FetchEvent) => {
    const { request } = event;
    const { url, destination, method, mode } = request;
    const waitUntil = (work: Promise<unknown>) => event.waitUntil(work);
    if (url.startsWith(baseAddress)) event.respondWith(respond(files, url, destination));
    else if (method === 'GET' && page.has(url)) {
      const isStart = mode === 'navigate' && page.isPage(url);
      event.respondWith(isStart ? page.open(request, waitUntil) : page.respond(request, waitUntil));
    }
  }) as EventListener);
}

/** Files come from outside: they are shown and read, but never run as the page's own scripts or documents. */
const ADMITTED_USES: readonly RequestDestination[] = ['', 'image', 'audio', 'video'];
/** For a browser that does not tell a document's request from the page's own reading. */
const headers = { 'Content-Security-Policy': 'sandbox' };

export async function respond(
  files: PrivateFiles,
  url: string,
  destination: RequestDestination,
): Promise<Response> {
  try {
    if (!ADMITTED_USES.includes(destination)) throw new Error('Not admitted');
    // A "?" or "#" is a part of the name where such a file exists.
    const file = await files.fileAt(url).catch(() => files.fileAt(withoutQuery(url)));
    return new Response(file, { headers });
  } catch {
    return new Response(null, { status: 404 });
  }
}
