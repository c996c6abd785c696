/*
 * Composes the services of the app from the bridge to the device, in two stages. What doesn't
 * depend on the kind of device is made during the call; the rest follows after "deviceready", from
 * the same bridge. The promise then answers one object with both groups. A missing bridge fails
 * the call itself, while a plugin refused in the second stage rejects the promise.
 */
import { checkIfIsObject } from '../kernel/checks';
import { Factory } from '../kernel/factories';
import type { Lifetime } from '../kernel/lifetime';
import {
  type CameraOptions,
  type DeviceBridge,
  platformOf,
  type StreamingMediaOptions,
  type VideoOptions,
} from './bridge';
import { FilePicker } from './file-picker';
import { File, FileOpener, FileTransfer } from './files';
import { NetworkConnectionStatusEmitter, NetworkConnectionStatusProvider } from './network';
import { FileEntryPlatformPathResolver, PlatformPathProvider } from './paths';
import { AsyncStorage, SecureStorage } from './storage';

export interface PlatformInputs {
  /** The page's own. */
  readonly lifetime: Lifetime;
  /**
   * When left out, the global bridge is read at the moment of the call, so it has to be set by
   * then.
   */
  readonly bridge?: DeviceBridge | undefined;
}

/** Every service of the device, there once it is ready. */
export type Platform = ImmediateServices & ReturnType<typeof createServices>;
/**
 * Derived from the function's result, as the type of the later services is, so a service added
 * there appears in Platform without a second declaration.
 */
type ImmediateServices = ReturnType<typeof createImmediateServices>;

/** Answers what can be used at once, and the promise of everything, which waits for the device. */
export function createPlatform({
  lifetime,
  bridge = globalThis.deviceBridge,
}: PlatformInputs): ImmediateServices & { readonly ready: Promise<Platform> } {
  // The global may be undefined too, so this check has to come before the first access to the
  // bridge.
  checkIfIsObject('deviceBridge', bridge);
  const immediate = createImmediateServices(bridge, lifetime);
  // The executor runs synchronously, so listening starts before createPlatform returns. The
  // promise carries no value; it marks the moment from which the device's information may be read.
  const readiness = new Promise<void>((resolve) =>
    document.addEventListener('deviceready', () => resolve(), { once: true }),
  );
  // The immediate services are spread in again, not made again: the emitter in the final object is
  // the one that the caller already has, with its handlers.
  return { ...immediate, ready: readiness.then(() => ({ ...immediate, ...createServices(bridge) })) };
}

const capturePluginVideoOptions: VideoOptions = { limit: 1, duration: 0, quality: 0 };
const streamingMediaOptions: StreamingMediaOptions = { shouldAutoClose: true, controls: true };
const cameraPluginCameraOptions: CameraOptions = {
  correctOrientation: true,
  destinationType: 'file',
  quality: 25,
  sourceType: 'camera',
};

/**
 * Runs before the device is ready, so nothing in here may read the platform or other information
 * from devicePlugin.
 */
const createImmediateServices = (bridge: DeviceBridge, lifetime: Lifetime) => ({
  splashscreen: bridge.splashscreen,
  networkConnectionStatusEmitter: new NetworkConnectionStatusEmitter(document, lifetime),
  cameraPluginCameraOptions,
  capturePluginVideoOptions,
  streamingMediaOptions,
});

/** Stands in for the pickers of other platforms and never answers. */
const doNothingPicker = { open: () => {}, pickFile: () => {} };

/**
 * Runs after "deviceready". It succeeds or fails as a whole: the first constructor that throws
 * leaves the caller without any of these services.
 */
function createServices(bridge: DeviceBridge) {
  const { devicePlugin, navigator } = bridge;
  // Reads the plugin anew at each call, whereas currentPlatform below keeps the value of this
  // moment for all the choices made here.
  const platformProvider = { getPlatform: () => platformOf(devicePlugin) };
  const currentPlatform = { platform: platformProvider.getPlatform() };
  // Only the destination differs by platform: "native" on Windows, "file" elsewhere.
  const cameraPluginGalleryOptions: CameraOptions = {
    correctOrientation: true,
    destinationType: currentPlatform.platform === 'windows' ? 'native' : 'file',
    quality: 25,
    sourceType: 'library',
    mediaType: 'picture',
  };
  // The spread comes first so that the two members after it win. On Windows this gives "native"
  // from the picture options together with "video".
  const cameraPluginVideoGalleryOptions: CameraOptions = {
    ...cameraPluginGalleryOptions,
    correctOrientation: false,
    mediaType: 'video',
  };
  // Pickers that the bridge lacks are replaced by one that does nothing, and gorvoPlugin by an
  // empty object, which platforms other than Android and iOS get in any case. Users of these
  // members therefore find an object without asking first.
  return {
    navigator,
    devicePlugin,
    platformProvider,
    currentPlatform,
    localStorage: window.localStorage,
    asyncStorage: new AsyncStorage(window.localStorage),
    secureStorage: createSecureStorage(bridge, currentPlatform),
    networkConnectionStatusProvider: new NetworkConnectionStatusProvider(
      bridge.networkInformationPlugin,
      bridge.connectionTypes,
    ),
    // Does nothing off Android, and nothing there either when navigator has no app member.
    appExitHandler: () => {
      if (currentPlatform.platform === 'android') navigator.app?.exitApp();
    },
    filePlugin: bridge.filePlugin,
    platformPathProvider: new PlatformPathProvider(devicePlugin, bridge.filePlugin),
    fileEntryPlatformPathResolver: new FileEntryPlatformPathResolver(devicePlugin),
    file: new File(bridge.fileSystemPlugin),
    fileTransfer: new FileTransfer(bridge.fileTransferPlugin, { 'mobile-id': devicePlugin.uuid }),
    fileOpener: new FileOpener(bridge.fileOpenerPlugin),
    filePicker: new FilePicker(
      devicePlugin,
      bridge.filePickerPluginAndroid ?? doNothingPicker,
      bridge.filePickerPluginIos ?? doNothingPicker,
      bridge.filePickerPluginWindows ?? doNothingPicker,
    ),
    sqlitePlugin: bridge.sqlitePlugin,
    cameraPlugin: bridge.cameraPlugin,
    cameraPluginGalleryOptions,
    cameraPluginVideoGalleryOptions,
    capturePlugin: bridge.capturePlugin,
    streamingMediaPlugin: bridge.streamingMediaPlugin,
    gorvoPlugin: ['android', 'ios'].includes(currentPlatform.platform) ? (bridge.gorvoPlugin ?? {}) : {},
  };
}

/** Only these platforms have a store that is known to be secure; on any other the start fails. */
const createSecureStorage = (bridge: DeviceBridge, currentPlatform: object): SecureStorage =>
  new Factory<SecureStorage>(
    ['android', 'ios', 'windows'].map((platform) => ({
      pattern: [{ platform }],
      // The name selects the store: under another one, the values already saved would not be
      // found.
      creator: () => new SecureStorage(bridge.secureStoragePlugin, 'qrl_ss'),
    })),
  ).create(currentPlatform);
