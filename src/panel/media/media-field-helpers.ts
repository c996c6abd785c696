import type { Observable } from 'rxjs';
import { BlobModel, type BlobStore } from '../../data';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger } from '../../kernel/logging';
import { ko } from '../../view/kit';
import { type AttributeAsset, type FieldHelper, TextFieldHelper } from '../attributes/field-helpers';
import type { BlobAttributeModel, FieldFile, FileState, MediaField } from './blob-attribute';
import type { AttachmentFieldController, AudioFieldController } from './file-controllers';

export interface MediaHelperInputs {
  readonly blobStore: Pick<BlobStore, 'get'>;
  /** Tells when the network has come back. */
  readonly onlineStream: Observable<unknown>;
}

/** How a field's screen opens, by whether its attribute is read-only. */
export interface PreviewModes {
  readonly readonlyMode: string;
  readonly editMode: string;
}

type Handler = (attribute: BlobAttributeModel) => unknown;

const logger = getLogger('MediaFieldHelper');

/** Null for an empty value, nothing for one that is no reference. */
function readReference(value: unknown): BlobModel | null | undefined {
  try {
    return TextFieldHelper.isEmpty(value) ? null : BlobModel.parse(value);
  } catch {
    return undefined;
  }
}

/** What the fields of all kinds do: they fetch their file, and hand it to a controller. */
class MediaFieldFile implements FieldFile {
  readonly state = ko.observable<FileState>('fetching');
  readonly src = ko.observable<string | null>(null);
  readonly isFetching = ko.pureComputed(() => this.state() === 'fetching');

  constructor(
    private readonly asset: AttributeAsset,
    private readonly inputs: MediaHelperInputs,
  ) {}

  /** @param shown lasts as long as the field is in the page */
  readonly onLoad = (field: MediaField, shown: Lifetime): void => {
    if (this.isFetching()) void this.fetch(field);
    shown.subscribe(this.inputs.onlineStream, () => this.retry(field));
  };

  /** Tells whether there was a failure to try again. */
  retry(field: MediaField): boolean {
    if (this.state() !== 'failed') return false;
    void this.fetch(field);
    return true;
  }

  /** Nobody waits for a tap, and most that fail were cancelled on the device. */
  async hand(field: MediaField, handler: Handler, mode = ''): Promise<void> {
    const value = readReference(field.value()) ?? null;
    try {
      await handler({ blobData: field, metadata: this.asset, mode, src: this.src(), value });
    } catch (reason) {
      logger.debug(`A tap on "${field.attributeKey}" led to nothing`, reason);
    }
  }

  private async fetch(field: MediaField): Promise<void> {
    const value = field.value();
    const blob = readReference(value);
    if (blob === undefined) logger.warn(`The attribute "${field.attributeKey}" holds no readable reference`);
    if (!blob) return this.state(blob === null ? 'empty' : 'unreadable');
    this.state('fetching');
    const src = await this.inputs.blobStore.get(blob).catch((reason) => {
      logger.warn(`The file of "${field.attributeKey}" cannot be fetched`, reason);
      return null;
    });
    // The user may have given the field another file meanwhile.
    if (field.value() !== value) return;
    this.src(src);
    this.state(src === null ? 'failed' : 'ready');
  }
}

/** Each operation takes the field's record. */
const mediaFieldHelper = <Operations extends Record<string, (field: MediaField) => unknown>>(
  asset: AttributeAsset,
  inputs: MediaHelperInputs,
  operationsOn: (file: MediaFieldFile) => Operations,
) =>
  ({
    ...TextFieldHelper,
    getMetadata() {
      const file = new MediaFieldFile(asset, inputs);
      return Object.assign(file, operationsOn(file));
    },
  }) satisfies FieldHelper;

/** For photos, signatures and videos. */
export const PhotoFieldHelper = (
  asset: AttributeAsset,
  inputs: MediaHelperInputs,
  onClickHandler: Handler,
  { readonlyMode, editMode }: PreviewModes,
) =>
  mediaFieldHelper(asset, inputs, (file) => ({
    onClick(field) {
      const mode = field.isReadOnly ? readonlyMode : editMode;
      // Without its file, a screen is worth opening only to replace it.
      if (file.retry(field) && mode === readonlyMode) return;
      return file.hand(field, onClickHandler, mode);
    },
    onPictureError: () => file.state('unreadable'),
  }));

export const AudioFieldHelper = (
  asset: AttributeAsset,
  inputs: MediaHelperInputs,
  controller: AudioFieldController,
) =>
  mediaFieldHelper(asset, inputs, (file) => ({
    onPlay: (field) =>
      file.state() === 'ready' ? file.hand(field, controller.playAudio) : file.retry(field),
    onRecord: (field) => file.hand(field, controller.recordAudio),
    onSelect: (field) => file.hand(field, controller.selectAudio),
    onDelete: (field) => file.hand(field, controller.deleteAudio),
  }));

export const AttachmentFieldHelper = (
  asset: AttributeAsset,
  inputs: MediaHelperInputs,
  controller: AttachmentFieldController,
) =>
  mediaFieldHelper(asset, inputs, (file) => ({
    onClick(field) {
      if (file.state() === 'ready') return file.hand(field, controller.openAttachment);
      // Only a field that names no file takes one: never one whose own is out of reach.
      return file.state() === 'empty' ? file.hand(field, controller.updateAttachment) : file.retry(field);
    },
    onDelete: (field) => file.hand(field, controller.deleteAttachment),
  }));
