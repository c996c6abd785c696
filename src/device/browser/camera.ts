/*
 * Takes photos and records video or sound on a screen laid over the page, and answers with the
 * address of a temporary file. Each request opens a stream, waits for a button, and saves what the
 * canvas or the recorder made of it. Without a stream, the same screen offers to pick a file
 * instead, so callers get an address either way. The stream belongs to the screen's lifetime,
 * which also ends the waits for buttons that nobody presses.
 */
import cameraIcon from 'lucide-static/icons/camera.svg?raw';
import recordIcon from 'lucide-static/icons/circle.svg?raw';
import fileIcon from 'lucide-static/icons/file-up.svg?raw';
import stopIcon from 'lucide-static/icons/square.svg?raw';
import { errorText } from '../../kernel/errors';
import type { CameraPlugin, CapturedFile, CapturePlugin } from '../bridge';
import { pickFile } from './file-input';
import { answer, type PrivateFiles } from './file-system';
import { createElement, type MediaScreen, onScreen } from './media-screen';

export const createCamera = (files: PrivateFiles): CameraPlugin => ({
  getPicture: (success, failure, { sourceType, mediaType = 'picture', quality }) => {
    // `quality` runs from 0 to 100, but a canvas takes 0 to 1, so 25 becomes 0.25. It counts for
    // the camera only, while `mediaType` counts for the library only.
    const picture =
      sourceType === 'camera'
        ? onScreen('Camera', (screen) => takePhoto(screen, files, quality / 100))
        : pickFile(files, mediaType === 'picture' ? 'image/*' : 'video/*');
    answer(picture, success, failure);
  },
});

export const createCapture = (files: PrivateFiles): CapturePlugin => ({
  captureVideo: (success, failure, { duration }) =>
    answer(record(files, 'video', duration), success, failure),
  captureAudio: (success, failure) => answer(record(files, 'audio', 0), success, failure),
});

/**
 * These are wishes, not demands: a device with only a front camera, or a narrower picture, still
 * yields a stream.
 */
const camera: MediaTrackConstraints = { facingMode: 'environment', width: { ideal: 1920 } };

async function takePhoto(screen: MediaScreen, files: PrivateFiles, quality: number): Promise<string> {
  const stream = await openStream(screen, { video: camera });
  if (stream === undefined) return pickInstead(screen, files, 'image/*');
  const preview = await showPreview(screen, stream);
  await pressOf(screen, cameraIcon, 'Take a photo');
  // The size is that of the stream's picture, not of the element on the screen. It is known by now
  // because `showPreview` waits until the video plays.
  const canvas = createElement('canvas', { width: preview.videoWidth, height: preview.videoHeight });
  canvas.getContext('2d')!.drawImage(preview, 0, 0);
  const photo = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', quality));
  if (photo === null) throw new Error('The camera shows no picture');
  return files.saveTemporary(photo, '.jpg');
}

/** @param seconds 0 is without end */
const record = (files: PrivateFiles, kind: 'video' | 'audio', seconds: number): Promise<CapturedFile[]> =>
  onScreen(kind === 'video' ? 'Video camera' : 'Sound recorder', async (screen) => {
    // Spreading `false` adds nothing, so a sound recording asks for the microphone alone.
    const stream = await openStream(screen, { audio: true, ...(kind === 'video' && { video: camera }) });
    const address =
      stream === undefined
        ? await pickInstead(screen, files, `${kind}/*`)
        : await recordStream(screen, files, stream, kind, seconds);
    return [{ fullPath: address, localURL: address }];
  });

async function recordStream(
  screen: MediaScreen,
  files: PrivateFiles,
  stream: MediaStream,
  kind: 'video' | 'audio',
  seconds: number,
): Promise<string> {
  if (kind === 'video') await showPreview(screen, stream);
  else screen.show('Ready to record');
  await pressOf(screen, recordIcon, 'Record');
  if (kind === 'audio') screen.show('Recording');

  // MP4 is preferred and WebM the fallback. The name found serves as both the recorder's type and
  // the file's extension.
  const format = ['mp4', 'webm'].find((name) => MediaRecorder.isTypeSupported(`${kind}/${name}`))!;
  const recorder = new MediaRecorder(stream, { mimeType: `${kind}/${format}` });
  const parts: Blob[] = [];
  // Started without an interval, the recorder hands over its data when it stops, and before
  // `onstop`. So `parts` is complete once `stopped` resolves.
  recorder.ondataavailable = ({ data }) => parts.push(data);
  const stopped = new Promise<void>((resolve, reject) => {
    recorder.onstop = () => resolve();
    recorder.onerror = () => reject(new Error('The recording failed'));
  });
  recorder.start();
  // A duration of 30 stops the recorder after 30,000 ms; for 0 no timer is set.
  if (seconds > 0) screen.lifetime.timeout(() => recorder.stop(), seconds * 1000);
  // Not awaited, since the timer or an error may end the recording without a press. Each way out
  // settles `stopped`.
  pressOf(screen, stopIcon, 'Stop').then(() => recorder.stop());
  await stopped;
  const recording = new Blob(parts);
  // Stopped before its first picture or sound, it would replace a good file with one that cannot be played.
  if (recording.size === 0) throw new Error('Nothing was recorded');
  return files.saveTemporary(recording, `.${format}`);
}

/** Answers nothing when there is no such device, or the user doesn't allow its use. */
async function openStream(
  screen: MediaScreen,
  constraints: MediaStreamConstraints,
): Promise<MediaStream | undefined> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia(constraints);
    // Registered before anyone uses the stream, so that the camera is let go however the screen
    // ends: with a result, a failure or a closing.
    screen.lifetime.add(() => {
      for (const track of stream.getTracks()) track.stop();
    });
    return stream;
  } catch {
    return undefined;
  }
}

async function showPreview(screen: MediaScreen, stream: MediaStream): Promise<HTMLVideoElement> {
  // Muted, or the loudspeaker would feed the microphone's sound back into the recording.
  const preview = createElement('video', { srcObject: stream, muted: true, playsInline: true });
  screen.show(preview);
  await preview.play();
  return preview;
}

/** One press of a button that is there for it alone. */
const pressOf = (screen: MediaScreen, icon: string, label: string): Promise<void> =>
  new Promise((resolve) => {
    const button = screen.addButton(icon, label, () => {
      button.remove();
      resolve();
    });
  });

function pickInstead(screen: MediaScreen, files: PrivateFiles, accept: string): Promise<string> {
  screen.show('Nothing to record with can be used here. Choose a file instead.');
  return new Promise((resolve) => {
    screen.addButton(fileIcon, 'Choose a file', () => {
      // A failed pick only shows its reason: the promise stays pending and the button stays, so
      // the user can try again.
      pickFile(files, accept).then(resolve, (error) => screen.show(errorText(error)));
    });
  });
}
