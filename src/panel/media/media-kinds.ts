/*
 * Builds the markup and the helper of each media type's field, for a panel that reads. The markup
 * binds by name to the metadata that the helper returns, so a handler or observable renamed there
 * must be renamed in the templates too. When the button enters the page, whenShown calls onLoad,
 * which starts the fetch; the file's state then picks the face that is drawn, and a tap goes to
 * the handler of the kind.
 */
import './media-fields.css';
import { lifetimeOfBindings } from '../../view/binding-lifetime';
import { ko } from '../../view/kit';
import { escapeMarkup } from '../../view/markup';
import type { FieldKind, MediaType } from '../attributes/field-kinds';
import type { Media } from '.';
import type { BlobAttributeModel, FileState } from './blob-attribute';
import type { MediaText } from './media-alerts';
import { AttachmentFieldHelper, AudioFieldHelper, PhotoFieldHelper } from './media-field-helpers';
import { loaderTemplate } from './preview-screen';

/** Calls back once, with the bound record and a lifetime that ends when the element goes. */
ko.bindingHandlers.whenShown = {
  init(element: Element, valueAccessor, _bindings, record) {
    // Observables read by the callback are not tracked, so a later change of the field's state or
    // value does not call it again.
    ko.ignoreDependencies(() => valueAccessor()(record, lifetimeOfBindings(element)));
  },
};

/** What a field's button shows. The texts are keys. */
type Face = readonly [icon: string, caption: string, hint?: string];

const noFile: Face = ['icon-no-file', 'No file'];
const commonFaces = {
  failed: ['icon-retry', 'Not loaded', 'Tap to try again'],
  unreadable: ['icon-unreadable', 'Cannot be read'],
} satisfies Partial<Record<FileState, Face>>;

/** An element, not a background: it is decoded beside the page's work, and tells when it is no picture. */
const picture = `
<img class="photo-container-image" decoding="async" draggable="false" data-bind="attr: { src: metadata.src, alt: title }, event: { error: metadata.onPictureError }" />
<span class="media-enlarge"><span class="icon-enlarge"></span></span>`;

function fieldTemplate(
  text: MediaText,
  type: MediaType,
  onTap: string,
  own: { readonly ready: Face | string; readonly empty?: Face },
): string {
  const translate = (key: string) => escapeMarkup(text('Media', key));
  // The texts are escaped in translate, but the icon goes into the attribute as it is, so it must
  // stay a constant of the code.
  const draw = ([icon, caption, hint]: Face) =>
    `<span class="${icon}"></span><span class="media-caption">${translate(caption)}${hint ? ` <small>${translate(hint)}</small>` : ''}</span>`;
  // The order of the spreads matters: the kind's own faces come last, which is how an attachment
  // puts "Add file" in place of "No file".
  const faces: Record<FileState, Face | string> = {
    fetching: `${loaderTemplate}<span class="media-caption">${translate('Loading…')}</span>`,
    empty: noFile,
    ...commonFaces,
    ...own,
  };
  // A string is finished markup, a tuple still has to be drawn. Only the block of the current
  // state is in the page, so the picture's element exists only once the file is ready.
  const states = Object.entries(faces).map(
    ([state, face]) =>
      `<!-- ko if: metadata.state() === '${state}' -->${typeof face === 'string' ? face : draw(face)}<!-- /ko -->`,
  );
  // An empty string counts as a value and shows the empty face. For null or undefined the button
  // is not in the page, so onLoad does not run either.
  const hasValue = 'value() !== null && value() !== undefined';
  return `
<div class="media-container ${type}-container" data-bind="css: { '${type}-available': ${hasValue} }, attr: { 'data-state': ${hasValue} && metadata.state() }, if: ${hasValue}">
  <button type="button" class="media-button" data-bind="whenShown: metadata.onLoad, click: metadata.${onTap}, attr: { title: title, 'aria-busy': metadata.isFetching }">${states.join('')}</button>
</div>`;
}

/** The media fields of the panel that only reads. */
export function createReadMediaKinds(media: Media): Record<MediaType, FieldKind> {
  const { text, alerts, attachmentFieldController } = media;
  // With one mode for both cases, a tap on a file that failed to load only fetches it again and
  // opens no screen.
  const opening =
    (handler: (attribute: BlobAttributeModel) => unknown, mode: string): FieldKind['createHelper'] =>
    (asset) =>
      PhotoFieldHelper(asset, media, handler, { readonlyMode: mode, editMode: mode });
  /** This panel sends no changes, and the user must not think otherwise. */
  async function updateAttachment(attribute: BlobAttributeModel): Promise<boolean> {
    // The notice waits for the answer, so a user who picks no file is not told about one.
    const isTaken = await attachmentFieldController.updateAttachment(attribute);
    if (isTaken) alerts.tellNotKept();
    return isTaken;
  }
  return {
    photo: {
      template: fieldTemplate(text, 'photo', 'onClick', { ready: picture }),
      createHelper: opening(media.photoFieldController.insertPhoto, 'preview'),
    },
    signature: {
      template: fieldTemplate(text, 'signature', 'onClick', { ready: picture }),
      createHelper: opening(media.signatureFieldController.insertPhoto, 'readonly'),
    },
    video: {
      template: fieldTemplate(text, 'video', 'onClick', { ready: ['icon-play-video-attr', 'Play video'] }),
      createHelper: opening(({ src }) => media.videoPlayer.playVideo(src), 'preview'),
    },
    audio: {
      template: fieldTemplate(text, 'audio', 'onPlay', { ready: ['icon-play-audio-attr', 'Listen'] }),
      createHelper: (asset) => AudioFieldHelper(asset, media, media.audioFieldController),
    },
    attachment: {
      template: fieldTemplate(text, 'attachment', 'onClick', {
        ready: ['icon-open-attachment-attr', 'Open file'],
        empty: ['icon-add-attachment-attr', 'Add file', 'Only for now'],
      }),
      // The spread copies own properties only, so the controller's operations must be properties
      // of the object, not methods inherited from a class.
      createHelper: (asset) =>
        AttachmentFieldHelper(asset, media, { ...attachmentFieldController, updateAttachment }),
    },
  };
}
