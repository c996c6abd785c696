/*
 * Wires the media screens to a panel's sub-modes and hands the fields their controllers. A tapped
 * field goes into a shared handle and its sub-mode is set; the controller of that sub-mode then
 * shows the screen and, at the end, gives the field its file. Every way back leads to the sub-mode
 * "none". Sound and attachments need no screen and go straight to the device.
 */
import { filter, merge, Subject } from 'rxjs';
import type { ControlInputs } from '../../interaction/control';
import {
  filterStreamByMode,
  ModeStreamOrchestrator,
  modeNameStream,
} from '../../interaction/modes/mode-streams';
import { ModeControllerManager } from '../../interaction/modes/modes';
import { ActiveModelHandle } from '../../kernel/handles';
import type { PanelModes } from '../panel-modes';
import type { BlobAttributeModel } from './blob-attribute';
import { PhotoPreviewViewModel, VideoPreviewViewModel } from './capture-screens';
import { EditPhotoModeController, PhotoFieldController } from './edit-mode';
import { AttachmentFieldController, AudioFieldController, VideoPlayer } from './file-controllers';
import { createMediaAlerts, type MediaText } from './media-alerts';
import { SignatureViewModel } from './signature-screen';

/** The elements of the page that a panel's screens are rendered into. */
export type ScreenElements = Readonly<Record<'photo' | 'video' | 'signature', HTMLElement>>;

export type Media = ReturnType<typeof createMedia>;

/**
 * All that stands behind a panel's media fields: the three screens as its sub-modes, and the controllers. It can
 * capture as well as show; the fields decide which of it the user reaches.
 */
export function createMedia(
  { shell, models, data: { blobStore }, backButtonEventStream, lifetime }: ControlInputs,
  { featurePanelModeHandle, featurePanelSubmodeHandle, featurePanelSubmodeController }: PanelModes,
  elements: ScreenElements,
) {
  const { platform } = shell;
  const text: MediaText = (group, key) =>
    shell.i18nControlsTranslator.getTranslation(`Bootstrap.Mobile.${group}`, key);
  const alerts = createMediaAlerts(shell.dialogController, text);
  // All three screens share this one handle, since a single sub-mode is active at a time. A handle
  // made per screen would not be the one that the tapped field was loaded into.
  const inputs = {
    platform,
    blobStore,
    alerts,
    blobAttributeModelHandle: new ActiveModelHandle<BlobAttributeModel>(),
    submodeController: featurePanelSubmodeController,
  };

  const videoPlayer = VideoPlayer(platform);
  const photo = new PhotoPreviewViewModel(elements.photo, text, platform, models);
  const video = new VideoPreviewViewModel(elements.video, text, platform, videoPlayer);
  const signature = new SignatureViewModel(elements.signature, text, platform, lifetime);
  // These keys must equal the names given to PhotoFieldController below, because a tap opens its
  // screen by that name.
  const submodes = {
    photo: [EditPhotoModeController(inputs, photo)],
    video: [EditPhotoModeController(inputs, video)],
    signature: [EditPhotoModeController(inputs, signature)],
  };
  new ModeControllerManager(featurePanelSubmodeHandle, submodes, 'none', lifetime);

  // Lets a back press through only while one of the named sub-modes is active.
  const backPressesIn = (...names: string[]) =>
    backButtonEventStream.pipe(filterStreamByMode(featurePanelSubmodeHandle, ...names));
  // In the video screen a back press is dropped while the device is being asked: leaving would
  // hide the screen, and hide forgets the request, so the recording would be lost.
  const waysBack = [
    merge(photo.goBackStream, video.goBackStream, signature.goBackStream),
    backPressesIn('photo', 'signature'),
    backPressesIn('video').pipe(filter(() => !video.isCapturing)),
    // No screen outlasts the panel that it belongs to.
    modeNameStream(featurePanelModeHandle).pipe(filter((layout) => layout === 'hidden')),
  ];
  ModeStreamOrchestrator(featurePanelSubmodeController, 'none', waysBack, lifetime);

  // Turns the platform's "online" event into a stream for the fields; it carries no value and does
  // not replay to late subscribers.
  const onlineStream = new Subject<void>();
  lifetime.on(platform.networkConnectionStatusEmitter, 'online', () => onlineStream.next());

  return {
    text,
    alerts,
    blobStore,
    onlineStream,
    videoPlayer,
    photoFieldController: PhotoFieldController(inputs, 'photo'),
    videoFieldController: PhotoFieldController(inputs, 'video'),
    signatureFieldController: PhotoFieldController(inputs, 'signature'),
    audioFieldController: AudioFieldController(inputs),
    attachmentFieldController: AttachmentFieldController(inputs),
  };
}
