/*
 * Shows alerts through the shell's dialog controller when an attachment cannot be opened, a file
 * cannot be stored or a chosen file will not last, and logs the two failures. The English sentence
 * doubles as the key of the text lookup, so rewording one here also changes the key that is looked
 * up.
 */
import type { Shell } from '../../interaction/control';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';

export type MediaAlerts = ReturnType<typeof createMediaAlerts>;

/** The text of a key in a group of the controls' texts. */
export type MediaText = (group: string, key: string) => string;

const logger = getLogger('Media');

/**
 * Searched in order, and the first pattern that matches the error's text gives the key; a text
 * that matches neither gets the general sentence. Case is ignored, so "The system Cannot Find The
 * File specified" still counts as a missing file.
 */
const openingFailures = [
  [/File not found|cannot find the file/i, 'File is missing from the device'],
  [/Activity not found/i, 'No app capable of opening this file is installed on the device'],
] as const;

/** All that the media tell the user apart from their fields and screens. */
export function createMediaAlerts(dialogController: Shell['dialogController'], text: MediaText) {
  const showError = (message: string, id: string) =>
    dialogController.showAlert(message, text('Common', 'Error'), id, 'danger');
  return {
    tellNotOpened(reason: unknown): void {
      logger.warn('An attachment cannot be opened', reason);
      const known = openingFailures.find(([pattern]) => pattern.test(errorText(reason)));
      showError(
        text('Attachment', known?.[1] ?? 'Opening file is not possible.'),
        'attachment-open-error-alert',
      );
    },
    tellNotStored(reason: unknown): void {
      logger.error(errorText(reason));
      showError(
        text('Media', 'The file could not be saved. The field is unchanged.'),
        'media-store-error-alert',
      );
    },
    tellNotKept(): void {
      const message = text(
        'Attachment',
        'The file is not sent anywhere. It stays only until this panel closes.',
      );
      dialogController.showAlert(
        message,
        text('Common', 'Warning'),
        'attachment-not-kept-alert',
        'warning',
        true,
        10_000,
      );
    },
  };
}
