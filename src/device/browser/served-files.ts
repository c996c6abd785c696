import { PrivateFiles } from './file-system';

interface InstallEvent extends Event {
  addRoutes?(rules: readonly object[]): void;
}

interface FetchEvent extends Event {
  readonly request: Request;
  respondWith(response: Promise<Response>): void;
}

export interface ServiceWorkerScope extends EventTarget {
  readonly clients: { claim(): Promise<void> };
  skipWaiting(): Promise<void>;
}

/** Lets the page load the device's files by their addresses, in pictures as elsewhere. */
export function serveFiles(worker: ServiceWorkerScope, baseAddress: string): void {
  const files = new PrivateFiles(baseAddress);
  worker.addEventListener('install', (event: InstallEvent) => {
    // The browser then asks this worker for the device's files alone, and map tiles lose no time.
    event.addRoutes?.([
      { condition: { urlPattern: `${baseAddress}*` }, source: 'fetch-event' },
      { condition: { urlPattern: new URLPattern({}) }, source: 'network' },
    ]);
    worker.skipWaiting();
  });
  worker.addEventListener('message', () => worker.clients.claim());
  worker.addEventListener('fetch', ((event: FetchEvent) => {
    const { url, destination } = event.request;
    if (url.startsWith(baseAddress)) event.respondWith(respond(files, url, destination));
  }) as EventListener);
}

/** Files come from outside: they are shown and read, but never run as the page's own scripts or documents. */
const ADMITTED_USES: readonly RequestDestination[] = ['', 'image', 'audio', 'video'];

export async function respond(
  files: PrivateFiles,
  url: string,
  destination: RequestDestination,
): Promise<Response> {
  try {
    if (!ADMITTED_USES.includes(destination)) throw new Error('Not admitted');
    // A "?" or "#" is a part of the name where such a file exists.
    return new Response(await files.fileAt(url).catch(() => files.fileAt(url.replace(/[?#].*/s, ''))));
  } catch {
    return new Response(null, { status: 404 });
  }
}
