import type { FileOpenerPlugin, FileTransferPlugin } from '../bridge';
import { answer, type PrivateFiles } from './file-system';
import { untilSilent } from './silence';

/** @param silence milliseconds */
export const createFileTransfer = (files: PrivateFiles, silence = 30_000): FileTransferPlugin => ({
  download: (address, targetPath, success, failure, _trustAllHosts, { headers }) => {
    const download = untilSilent(silence, async ({ signal }, onProgress) => {
      const response = await fetch(address, { headers, signal });
      if (!response.ok || response.body === null) {
        throw new Error(`Download failed: ${response.status} ${response.statusText}`.trimEnd());
      }
      onProgress();
      const watch = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
        transform(piece, controller) {
          onProgress();
          controller.enqueue(piece);
        },
      });
      await files.save(targetPath, response.body.pipeThrough(watch, { signal }));
      return { contentType: response.headers.get('content-type') ?? undefined };
    });
    answer(download, success, failure);
  },
});

/**
 * What the browser shows itself, and where nothing in a file can run as a part of this page's origin. Whatever ends
 * in "+xml" may hold scripts, and of a list of types the browser takes the last.
 */
const SHOWN_TYPES = /^(application\/pdf|text\/plain|(audio|video|image)\/[\w.-]+)$/i;

/** Shows a file in a tab of its own, or hands it over as a download, which the user's own apps open. */
export const createFileOpener = (files: PrivateFiles): FileOpenerPlugin => ({
  open: (filePath, mimeType, success, failure) => {
    const open = async () => {
      const file = await files.fileAt(filePath);
      const link = document.createElement('a');
      link.href = URL.createObjectURL(new Blob([file], { type: mimeType }));
      if (SHOWN_TYPES.test(mimeType)) link.target = '_blank';
      else link.download = file.name;
      link.click();
      // The new tab or the download needs the address for a while.
      setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
    };
    answer(open(), success, failure);
  },
});
