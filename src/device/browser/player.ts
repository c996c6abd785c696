/*
 * Plays video and sound on a screen of its own, from the device's files or else from the web. What
 * a playback holds is released when its screen's lifetime ends.
 */
import type { StreamingMediaOptions, StreamingMediaPlugin } from '../bridge';
import type { PrivateFiles } from './file-system';
import { createElement, MediaScreen } from './media-screen';

export const createPlayer = (files: PrivateFiles): StreamingMediaPlugin => ({
  playVideo: (path, options) => void play(files, path, 'video', options),
  playAudio: (path) => void play(files, path, 'audio', { shouldAutoClose: true, controls: true }),
});

async function play(
  files: PrivateFiles,
  path: string,
  kind: 'video' | 'audio',
  { shouldAutoClose, controls }: StreamingMediaOptions,
): Promise<void> {
  const screen = new MediaScreen('Player');
  const file = await files.fileAt(path).catch(() => undefined);
  // The user may have closed the screen during the lookup; going on would start a playback that
  // nobody sees.
  if (screen.lifetime.hasEnded) return;
  // What is none of the device's files is an address on the web.
  const src = file === undefined ? path : URL.createObjectURL(file);
  // For a web address this does nothing.
  screen.lifetime.add(() => URL.revokeObjectURL(src));
  const onended = () => {
    if (shouldAutoClose) screen.lifetime.end();
  };
  const onerror = () => screen.show('This file cannot be played.');
  screen.show(createElement(kind, { src, controls, autoplay: true, onended, onerror }));
}
