/*
 * Screens on which the user takes, picks or deletes the photo or video of a field. The base class
 * asks the device, one question at a time, and puts the answer into src; the two subclasses supply
 * the sources and the template. Nothing is stored here: the controller of the sub-mode reads the
 * screen's value when the sub-mode ends.
 */
import type { CameraOptions } from '../../device/bridge';
import type { Platform } from '../../device/platform';
import { getLogger } from '../../kernel/logging';
import { CameraDeviceModel, CameraDeviceModelProvider } from '../../model/application/client-configuration';
import type { Models } from '../../model/models';
import { ko } from '../../view/kit';
import { capturedPath, type VideoPlayer } from './file-controllers';
import type { MediaText } from './media-alerts';
import {
  absenceTemplate,
  controlTemplate,
  loaderTemplate,
  noPictureTemplate,
  PreviewScreen,
} from './preview-screen';

/** The two ways to a new file. Each answers its path, and fails when the user cancels. */
interface CaptureSources {
  camera(): Promise<string>;
  gallery(): Promise<string>;
}

const logger = getLogger('CaptureScreen');

/** Large and with their captions while there is no file, afterwards in a bar. */
const captureControls = (group: string, take: string, cameraIcon: string, galleryIcon: string) => `
<div class="preview-controls" data-bind="visible: mode() !== 'preview', css: { large: src() === null }">
  ${controlTemplate(cameraIcon, `text('${group}', '${take}')`, 'click: onTake')}
  ${controlTemplate(galleryIcon, `text('${group}', 'Select from gallery')`, 'click: onSelectFromGallery')}
  ${controlTemplate('icon-delete', `text('Media', 'Delete')`, 'click: onDelete, visible: src() !== null')}
</div>`;

/** In every mode but "preview" it lets the user replace or delete the file. */
abstract class CaptureScreen extends PreviewScreen {
  /** What the device is being asked. The answer to any other question is late, and meant for another field. */
  private request: Promise<string> | undefined;

  constructor(
    element: HTMLElement,
    text: MediaText,
    private readonly sources: CaptureSources,
  ) {
    super(element, text);
  }

  get isCapturing(): boolean {
    return this.request !== undefined;
  }

  /**
   * Forgetting the request makes capture drop an answer that comes after the screen has closed.
   */
  override hide(): void {
    this.request = undefined;
    super.hide();
  }

  readonly onTake = (): Promise<void> => this.capture('camera');
  readonly onSelectFromGallery = (): Promise<void> => this.capture('gallery');
  readonly onDelete = (): void => this.replace(null);

  private async capture(source: keyof CaptureSources): Promise<void> {
    // A second tap while the device is being asked is ignored.
    if (this.isCapturing) return;
    const request = this.sources[source]();
    this.request = request;
    // A failure or a cancelled capture turns into undefined here, so the code below still ends the
    // request and leaves src as it was.
    const path = await request.catch((reason) => logger.debug(`The ${source} gave no file`, reason));
    // Compared by identity: after hide the field is undefined, and after a reopened screen has
    // asked again it holds another promise. In both cases this answer is dropped, and the newer
    // request stays untouched.
    if (this.request !== request) return;
    this.request = undefined;
    if (path) this.replace(path);
  }

  private replace(path: string | null): void {
    this.src(path);
    // From "edit" on, the sub-mode's controller no longer puts the field's own file over the
    // user's choice when it arrives late.
    this.mode('edit');
    // Deleting hides the very button that was pressed, since src is null then.
    this.focus();
  }
}

const getPicture = (platform: Platform, options: CameraOptions): Promise<string> =>
  new Promise((resolve, reject) => platform.cameraPlugin.getPicture(resolve, reject, options));

/**
 * The image exists only while there is a src that has not failed, so a broken one leaves the page
 * and the message takes its place.
 */
const photoTemplate = `
<div class="preview-stage" data-bind="visible: src() !== null || mode() === 'preview'">
  <!-- ko if: src() !== null && !isBroken() -->
  <img decoding="async" draggable="false" data-bind="attr: { src: src, alt: title }, event: { load: onLoad, error: onError }" />
  <!-- /ko -->
  <!-- ko if: isFetching -->${loaderTemplate}<!-- /ko -->
  <!-- ko if: src() === null -->${absenceTemplate}<!-- /ko -->
  <!-- ko if: isBroken -->${noPictureTemplate(`'Cannot be read'`)}<!-- /ko -->
</div>
${captureControls('PhotoPreview', 'Take Photo', 'icon-camera', 'icon-gallery')}`;

export class PhotoPreviewViewModel extends CaptureScreen {
  protected readonly template = { className: 'photo-preview', body: photoTemplate };
  readonly isFetching = ko.observable(false);
  readonly isBroken = ko.observable(false);

  constructor(element: HTMLElement, text: MediaText, platform: Platform, models: Models) {
    const cameraDevice = new CameraDeviceModelProvider(models.modelManager, new CameraDeviceModel(25));
    // Passes on just these four options. The quality is asked for at each picture, and the
    // platform's own value stands in when the model gives null or undefined.
    const getPhoto = async ({ correctOrientation, destinationType, sourceType, quality }: CameraOptions) =>
      getPicture(platform, {
        correctOrientation,
        destinationType,
        sourceType,
        quality: (await (await cameraDevice.getModel()).getQuality()) ?? quality,
      });
    super(element, text, {
      camera: () => getPhoto(platform.cameraPluginCameraOptions),
      gallery: () => getPhoto(platform.cameraPluginGalleryOptions),
    });
    // Each new src starts over: a path sets isFetching until the image loads or fails, and null
    // clears both flags. Without the reset, a good picture taken after a broken one would stay
    // hidden.
    this.src.subscribe((src) => {
      this.isFetching(src !== null);
      this.isBroken(false);
    });
  }

  readonly onLoad = (): void => this.isFetching(false);

  readonly onError = (): void => {
    this.isFetching(false);
    this.isBroken(true);
  };
}

/**
 * Playing depends on src alone, so it is offered in "preview" mode too, where the capture controls
 * are hidden.
 */
const videoTemplate = `
<div class="preview-controls large" data-bind="visible: src() !== null">
  ${controlTemplate('icon-play-video-attr', `text('VideoPreview', 'Play Video')`, 'click: playVideo')}
</div>
${captureControls('VideoPreview', 'Take Video', 'icon-video-camera', 'icon-video-gallery')}`;

/** It never shows the video itself: the device's player does. */
export class VideoPreviewViewModel extends CaptureScreen {
  protected readonly template = { className: 'video-preview', body: videoTemplate };

  constructor(
    element: HTMLElement,
    text: MediaText,
    platform: Platform,
    private readonly videoPlayer: VideoPlayer,
  ) {
    super(element, text, {
      camera: () =>
        capturedPath(platform, (success, failure) =>
          platform.capturePlugin.captureVideo(success, failure, platform.capturePluginVideoOptions),
        ),
      async gallery() {
        const path = await getPicture(platform, platform.cameraPluginVideoGalleryOptions);
        return path.replace(/^\/storage/, 'file:///storage');
      },
    });
  }

  /**
   * The player checks for a non-empty path; the button is visible only while src is not null.
   */
  readonly playVideo = (): void => this.videoPlayer.playVideo(this.src());
}
