import { IdGen } from '../../kernel/ids';
import { getLogger, logFailure } from '../../kernel/logging';
import type { DeviceBridge } from '../bridge';
import { createCamera, createCapture } from './camera';
import { DeployedDatabases } from './deployed-databases';
import { createFilePicker } from './file-input';
import { PrivateFiles } from './file-system';
import { BrowserKeyStore } from './key-store';
import { createPlayer } from './player';
import { showSplashScreen } from './splash-screen';
import { createSqlite } from './sqlite';
import { createFileOpener, createFileTransfer } from './transfer';

const logger = getLogger('DeviceBridge');

/** The addresses of the device's files, which the bridge's script serves as a service worker. */
export const filesBeside = (scriptAddress: string): string => new URL('device-files/', scriptAddress).href;

/**
 * The services of an Android device, made of what a browser has. The app's rules for that platform fit a browser
 * best: files are picked by MIME type and read by their addresses, and the app may be left.
 */
export function createBrowserBridge(scriptAddress: string, onFirstScreen = (): void => {}): DeviceBridge {
  const filesAddress = filesBeside(scriptAddress);
  const files = new PrivateFiles(filesAddress);
  const dataDirectory = `${filesAddress}data/`;
  const deployedDatabases = new DeployedDatabases(files, {
    dataDirectory,
    arrivalDirectory: `${filesAddress}arrived/`,
    deployedFolder: new URL('databases/', scriptAddress).href,
  });
  files.removeOldTemporaryFiles().catch(logFailure(logger, 'Removing old temporary files'));
  askForLastingStorage().catch(logFailure(logger, 'Asking for lasting storage'));
  return {
    splashscreen: showSplashScreen(document, onFirstScreen),
    navigator: { geolocation: navigator.geolocation, app: { exitApp } },
    devicePlugin: { platform: 'Android', uuid: keptDeviceId() },
    networkInformationPlugin: {
      get type() {
        return navigator.onLine ? 'unknown' : 'none';
      },
    },
    connectionTypes: { NONE: 'none' },
    secureStoragePlugin: BrowserKeyStore,
    filePlugin: { externalDataDirectory: dataDirectory },
    fileSystemPlugin: files.plugin,
    fileTransferPlugin: createFileTransfer(files),
    fileOpenerPlugin: createFileOpener(files),
    filePickerPluginAndroid: createFilePicker(files),
    cameraPlugin: createCamera(files),
    capturePlugin: createCapture(files),
    streamingMediaPlugin: createPlayer(files),
    sqlitePlugin: createSqlite(
      files,
      () => new Worker(new URL('sqlite-worker.js', scriptAddress), { type: 'module' }),
      deployedDatabases,
    ),
  };
}

/** Otherwise a browser that runs short of space may delete offline data and edits that were never sent. */
async function askForLastingStorage(): Promise<void> {
  if (!(await navigator.storage.persist())) logger.info('The browser may clear what this page stores');
}

function keptDeviceId(): string {
  const id = localStorage.getItem('deviceBridge.uuid') ?? IdGen();
  try {
    localStorage.setItem('deviceBridge.uuid', id);
  } catch (error) {
    logger.error("The device's id cannot be kept", error);
  }
  return id;
}

/** Only windows that a script opened may be closed; in any other the page gives way to an empty one. */
function exitApp(): void {
  window.close();
  location.replace('about:blank');
}
