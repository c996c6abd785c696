/**
 * The device bridge for a browser, built as one classic script that lies beside the page. It runs as the page's
 * service worker, too, which gives the device's files their addresses and keeps the page for times without a network.
 */
import { getLogger, logFailure } from '../../kernel/logging';
import { createDeferred } from '../../kernel/promises';
import { createBrowserBridge, filesBeside } from './browser-bridge';
import { KeptPage } from './kept-page';
import { announceDeviceEvents } from './page-events';
import { type PageMessage, type ServiceWorkerScope, serveFiles } from './served-files';

const pageBeside = (scriptAddress: string) => new KeptPage(new URL('./', scriptAddress).href);
/** By then a first visit has loaded all that it asked for before the worker was there. */
const FIRST_LOADS = 60_000;

if (typeof document === 'undefined') {
  serveFiles(
    globalThis as unknown as ServiceWorkerScope,
    filesBeside(location.href),
    pageBeside(location.href),
  );
} else {
  const { src } = document.currentScript as HTMLScriptElement;
  const firstScreen = createDeferred();
  globalThis.deviceBridge = createBrowserBridge(src, firstScreen.resolve);
  announceDeviceEvents(document, window);
  registerFileServer(src, firstScreen.promise).catch(
    logFailure(getLogger('DeviceBridge'), 'Serving the files of the device'),
  );
}

async function registerFileServer(scriptAddress: string, firstScreen: Promise<void>): Promise<void> {
  const { serviceWorker } = navigator;
  if (serviceWorker === undefined) return;
  const isServed = serviceWorker.controller !== null;
  // A new worker fetches the whole page once more, which must not hold up the first screen.
  if ((await serviceWorker.getRegistration(scriptAddress)) === undefined) {
    await firstScreen;
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  }
  // Without a network this fails, and the worker that is there serves on.
  await serviceWorker
    .register(scriptAddress)
    .catch((error) => (isServed ? undefined : Promise.reject(error)));
  const { active } = await serviceWorker.ready;
  const page = pageBeside(scriptAddress);
  if (isServed && page.isPage(location.href)) return;
  // A page that was there before the worker, or was reloaded past it, isn't served until the worker claims it.
  active?.postMessage('adopt' satisfies PageMessage);
  // The user's language, and files that a deployment has added, are on no list.
  const loads = new PerformanceObserver((list) => {
    const addresses = list.getEntries().flatMap(({ name }) => (page.has(name) ? name : []));
    if (addresses.length > 0) active?.postMessage(addresses satisfies PageMessage);
  });
  loads.observe({ type: 'resource', buffered: true });
  setTimeout(() => loads.disconnect(), FIRST_LOADS);
}
