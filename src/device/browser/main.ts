/**
 * The device bridge for a browser, built as one classic script that lies beside the page. It runs as the page's
 * service worker, too, which gives the device's files their addresses.
 */
import { getLogger, logFailure } from '../../kernel/logging';
import { createBrowserBridge, filesBeside } from './browser-bridge';
import { announceDeviceEvents } from './page-events';
import { type ServiceWorkerScope, serveFiles } from './served-files';

if (typeof document === 'undefined') {
  serveFiles(globalThis as unknown as ServiceWorkerScope, filesBeside(location.href));
} else {
  const { src } = document.currentScript as HTMLScriptElement;
  globalThis.deviceBridge = createBrowserBridge(src);
  announceDeviceEvents(document, window);
  registerFileServer(src).catch(logFailure(getLogger('DeviceBridge'), 'Serving the files of the device'));
}

async function registerFileServer(scriptAddress: string): Promise<void> {
  const { serviceWorker } = navigator;
  if (serviceWorker === undefined) return;
  await serviceWorker.register(scriptAddress);
  const { active } = await serviceWorker.ready;
  // A page that was there before the worker, or was reloaded past it, isn't served until the worker claims it.
  active?.postMessage('claim');
}
