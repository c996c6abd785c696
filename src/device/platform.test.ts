/*
 * Runs createPlatform over the browser bridge, with single members replaced, and looks at the
 * services that come out. The tests dispatch "deviceready" themselves, which lets them look at the
 * time before it as well. Each test has its own lifetime, ended afterwards, so that listeners on
 * the shared document don't reach the next test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Lifetime } from '../kernel/lifetime';
import type { DeviceBridge } from './bridge';
import { createBrowserBridge } from './browser/browser-bridge';
import { createPlatform } from './platform';

let lifetime: Lifetime;
beforeEach(() => {
  lifetime = new Lifetime();
});
afterEach(() => lifetime.end());

/**
 * The order matters: createPlatform adds the listener, so the event has to be dispatched after it.
 * An override replaces a whole member of the bridge, which is why a test that changes navigator
 * repeats its geolocation.
 */
async function readyPlatform(overrides: Partial<DeviceBridge> = {}) {
  const bridge = { ...createBrowserBridge('https://device.example/bridge.js'), ...overrides };
  bridge.splashscreen.hide();
  const platform = createPlatform({ lifetime, bridge });
  document.dispatchEvent(new Event('deviceready'));
  return platform.ready;
}

const device = (platform: string) => ({ devicePlugin: { platform, uuid: 'device-1' } });

test('offers the device only once it is ready', async () => {
  const bridge = createBrowserBridge('https://device.example/bridge.js');
  const { ready, splashscreen } = createPlatform({ lifetime, bridge });
  splashscreen.hide();
  const onReady = vi.fn();
  const done = ready.then(onReady);
  // A turn of the timer lets the pending promise callbacks run first, so a promise that resolved
  // too early would show up in the next check.
  await new Promise((resolve) => setTimeout(resolve));
  expect(onReady).not.toHaveBeenCalled();
  document.dispatchEvent(new Event('deviceready'));
  await done;
  expect(onReady).toHaveBeenCalled();
});

// The last column counts the calls of exitApp: the exit handler acts on Android and does nothing
// elsewhere.
test.each([
  ['Android', 'android', 'file', 1],
  ['iOS', 'ios', 'file', 0],
  ['WINDOWS 10', 'windows', 'native', 0],
])('composes the services of %s', async (name, platform, destinationType, exits) => {
  const exitApp = vi.fn();
  const services = await readyPlatform({
    ...device(name),
    navigator: { geolocation: navigator.geolocation, app: { exitApp } },
  });
  expect(services.platformProvider.getPlatform()).toBe(platform);
  expect(services.cameraPluginCameraOptions.destinationType).toBe('file');
  expect(services.cameraPluginGalleryOptions.destinationType).toBe(destinationType);
  expect(services.cameraPluginVideoGalleryOptions).toMatchObject({ destinationType, mediaType: 'video' });
  services.appExitHandler();
  expect(exitApp).toHaveBeenCalledTimes(exits);
});

test('tells servers which device downloads', async () => {
  const download = vi.fn((_address, target, success) => success(target));
  const { fileTransfer } = await readyPlatform({ ...device('Android'), fileTransferPlugin: { download } });
  await fileTransfer.download('https://blobs.example/1', 'target');
  // Leaves out the address, the target and the two arguments after them; the rest holds the header
  // with the device's uuid.
  expect(download.mock.lastCall?.slice(4)).toEqual([false, { headers: { 'mobile-id': 'device-1' } }]);
});

test('counts as online with any connection but none', async () => {
  // The same object is changed later on: the provider reads the type at each call, so no second
  // platform is needed.
  const network = { type: 'unknown' };
  const { networkConnectionStatusProvider, networkConnectionStatusEmitter } = await readyPlatform({
    networkInformationPlugin: network,
  });
  expect(networkConnectionStatusProvider.isOnline()).toBe(true);
  network.type = 'none';
  expect(networkConnectionStatusProvider.isOnline()).toBe(false);

  // The promise's executor runs at once, so the handler is in place before the event is
  // dispatched.
  const heard = new Promise((resolve) =>
    networkConnectionStatusEmitter.on('offline', (...call) => resolve(call)),
  );
  document.dispatchEvent(new Event('offline'));
  expect(await heard).toEqual(['offline', {}]);
});

// Services are composed inside the promise chain, so both failures arrive as rejections and not as
// exceptions from createPlatform.
test('names what is missing', async () => {
  await expect(readyPlatform(device('BlackBerry'))).rejects.toThrow(
    'No match was made and no wildcard was present.',
  );
  await expect(readyPlatform({ fileTransferPlugin: {} as never })).rejects.toThrow(
    'InvalidArgument: fileTransferPlugin must have download method',
  );
});
