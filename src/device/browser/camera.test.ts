/*
 * Drives the photo, video and player screens in a real browser, with a canvas stream standing in
 * for the camera. A request settles only after a button is pressed, so a test starts it, presses
 * buttons found by their titles, and awaits the result last. Results hold addresses, which the
 * shared `files` turns back into contents. Spies on the browser's own objects replace the camera
 * and the file dialog until the test ends.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createDeferred } from '../../kernel/promises';
import type { CapturedFile } from '../bridge';
import { createCamera, createCapture } from './camera';
import { PrivateFiles } from './file-system';
import { createPlayer } from './player';

const files = new PrivateFiles('https://device.example/files/');

/** A red picture that moves, as a camera's would. */
function redStream(): MediaStream {
  const canvas = document.createElement('canvas');
  canvas.width = 40;
  canvas.height = 30;
  const context = canvas.getContext('2d')!;
  const draw = () => {
    context.fillStyle = 'rgb(250 0 0)';
    context.fillRect(0, 0, 40, 30);
  };
  draw();
  // A canvas stream yields a new picture only when the canvas is painted, so the painting goes on
  // every 20 ms, though the red stays the same.
  const timer = setInterval(draw, 20);
  onTestFinished(() => clearInterval(timer));
  return canvas.captureStream();
}

/** A busy machine takes its time. */
const screen = () => document.body.lastElementChild?.shadowRoot;
/**
 * Screens and their buttons appear asynchronously, and some only after another was pressed, as
 * "Stop" after "Record".
 */
const button = (label: string) =>
  vi.waitUntil(() => screen()?.querySelector<HTMLButtonElement>(`button[title="${label}"]`));

const useCamera = (stream: () => MediaStream) =>
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => stream());

const photo = () =>
  new Promise<string>((resolve, reject) =>
    createCamera(files).getPicture(resolve, reject, {
      sourceType: 'camera',
      destinationType: 'file',
      correctOrientation: true,
      quality: 25,
    }),
  );

const record = () =>
  new Promise<readonly CapturedFile[]>((resolve, reject) =>
    createCapture(files).captureVideo(resolve, reject, { limit: 1, duration: 0, quality: 0 }),
  );

/**
 * Calls `act` in the same turn as the real `start`. The original is taken before the spy replaces
 * it, and needs the recorder as its `this`.
 */
function afterStart(act: (recorder: MediaRecorder) => void): void {
  const { start } = MediaRecorder.prototype;
  vi.spyOn(MediaRecorder.prototype, 'start').mockImplementation(function (this: MediaRecorder) {
    start.call(this);
    act(this);
  });
}

afterEach(() => vi.restoreAllMocks());

test('takes a photo and lets the camera go', async () => {
  const stream = redStream();
  useCamera(() => stream);
  const taken = photo();
  (await button('Take a photo')).click();
  const picture = await createImageBitmap(await files.fileAt(await taken));
  const context = new OffscreenCanvas(40, 30).getContext('2d')!;
  context.drawImage(picture, 0, 0);
  expect([picture.width, picture.height]).toEqual([40, 30]);
  // JPEG is lossy, above all at quality 25, so the painted red of 250 need only exceed 200.
  expect(context.getImageData(20, 15, 1, 1).data[0]).toBeGreaterThan(200);
  expect(stream.active).toBe(false);
  expect(screen()).toBeFalsy();
});

test('a closed camera is a cancelled photo', async () => {
  useCamera(redStream);
  const taken = photo();
  // Keeps a rejection that comes before `expect` listens from being reported as unhandled; `taken`
  // still rejects.
  taken.catch(() => {});
  (await button('Close')).click();
  await expect(taken).rejects.toThrow('The screen was closed');
});

test('offers a file where there is no camera', async () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new Error('no camera'));
  // A click made by a script is no user gesture, so the activation is feigned.
  vi.spyOn(navigator, 'userActivation', 'get').mockReturnValue({ isActive: true, hasBeenActive: true });
  const picked = new DataTransfer();
  picked.items.add(new File(['picture'], 'beach.jpeg'));
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    this.files = picked.files;
    this.dispatchEvent(new Event('change'));
  });
  const taken = photo();
  (await button('Choose a file')).click();
  // A picked file keeps its own extension; a photo from the camera would end with ".jpg".
  expect(await taken).toMatch(/\.jpeg$/);
  expect(await (await files.fileAt(await taken)).text()).toBe('picture');
});

test('a video that is stopped before its first picture is none', async () => {
  useCamera(redStream);
  // Stopping in the turn of the start leaves no time for a picture, so the recording is empty.
  afterStart((recorder) => recorder.stop());
  const recorded = record();
  (await button('Record')).click();
  await expect(recorded).rejects.toThrow('Nothing was recorded');
});

test('records a video that the player shows and closes at its end', async () => {
  useCamera(redStream);
  const started = createDeferred<unknown>();
  afterStart((recorder) => recorder.addEventListener('start', started.resolve));
  const recorded = record();
  (await button('Record')).click();
  const stop = await button('Stop');
  // A recorder says so once it has encoded its first picture.
  await started.promise;
  stop.click();
  const [video] = await recorded;

  createPlayer(files).playVideo(video!.fullPath, { shouldAutoClose: true, controls: true });
  const player = await vi.waitUntil(() => screen()?.querySelector('video'));
  expect(player.controls).toBe(true);
  // Without a tap, the browser starts silent players only.
  player.muted = true;
  await player.play();
  // The recording is short, and `shouldAutoClose` takes the player out of the document when it
  // ends.
  await vi.waitUntil(() => !player.isConnected);
});
