import type { BlobStore } from '../../data';
import type { CapturedFile } from '../../device/bridge';
import type { Platform } from '../../device/platform';
import { checkIfIsNonEmptyString } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { type BlobAttributeModel, giveFile, writeField } from './blob-attribute';
import type { MediaAlerts } from './media-alerts';

/** What needs no screen of the app's own: the device plays, records, picks and opens. */

export interface FileControllerInputs {
  readonly platform: Platform;
  readonly blobStore: Pick<BlobStore, 'commit' | 'get'>;
  readonly alerts: MediaAlerts;
}

const logger = getLogger('MediaFiles');

export const VideoPlayer = (platform: Platform) => ({
  playVideo(videoFilePath: string | null): void {
    checkIfIsNonEmptyString('videoFilePath', videoFilePath);
    platform.streamingMediaPlugin.playVideo(videoFilePath, platform.streamingMediaOptions);
  },
});
export type VideoPlayer = ReturnType<typeof VideoPlayer>;

/** The path of the one file that a recorder answers. */
export async function capturedPath(
  platform: Platform,
  capture: (success: (files: readonly CapturedFile[]) => void, failure: (reason: unknown) => void) => void,
): Promise<string> {
  const [file] = await new Promise(capture);
  return platform.fileEntryPlatformPathResolver.getPath(file!);
}

/** Tells whether the field has taken the file. */
async function replaceFile(
  { blobStore, alerts }: FileControllerInputs,
  attribute: BlobAttributeModel,
  path: string,
): Promise<boolean> {
  try {
    await giveFile(blobStore, attribute, path);
    return true;
  } catch (error) {
    alerts.tellNotStored(error);
    return false;
  }
}

/** A picker fails when it is cancelled, too, which is nothing to tell. */
const pickInto = (inputs: FileControllerInputs, attribute: BlobAttributeModel, mimeType: string) =>
  inputs.platform.filePicker.pickFile(mimeType).then(
    ({ url }) => replaceFile(inputs, attribute, url),
    (reason) => {
      logger.debug('No file was picked', reason);
      return false;
    },
  );

const deleteFile = (attribute: BlobAttributeModel): void =>
  writeField({ ...attribute, src: null, value: null });

export function AudioFieldController(inputs: FileControllerInputs) {
  const { platform } = inputs;
  return {
    async playAudio({ src }: BlobAttributeModel): Promise<void> {
      checkIfIsNonEmptyString('audioFilePath', src);
      platform.streamingMediaPlugin.playAudio(src);
    },
    /** Fails when the recording does, or is cancelled. */
    async recordAudio(attribute: BlobAttributeModel): Promise<boolean> {
      const path = await capturedPath(platform, (...answers) =>
        platform.capturePlugin.captureAudio(...answers),
      );
      return replaceFile(inputs, attribute, path);
    },
    selectAudio: (attribute: BlobAttributeModel) => pickInto(inputs, attribute, 'audio/*'),
    deleteAudio: deleteFile,
  };
}
export type AudioFieldController = ReturnType<typeof AudioFieldController>;

export const AttachmentFieldController = (inputs: FileControllerInputs) => ({
  /** As the type that the configuration names: a feature's value does not choose the app. */
  openAttachment: ({ src, metadata }: BlobAttributeModel): Promise<unknown> =>
    inputs.platform.fileOpener.open(src ?? '', metadata.contentType ?? '').catch(inputs.alerts.tellNotOpened),
  updateAttachment: (attribute: BlobAttributeModel) =>
    pickInto(inputs, attribute, attribute.metadata.contentType ?? '*/*'),
  deleteAttachment: deleteFile,
});
export type AttachmentFieldController = ReturnType<typeof AttachmentFieldController>;
