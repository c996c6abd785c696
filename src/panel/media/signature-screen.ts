/*
 * Lets the user see a stored signature or write a new one. `show` settles the mode, the template's
 * bindings follow it, and the canvas that `render` creates holds the strokes until `getValue`
 * saves them as an SVG file and answers its path. Call `getValue` before `hide`, which empties
 * both the path and the canvas.
 */
import { blobCacheFolder } from '../../data';
import type { Platform } from '../../device/platform';
import { IdGen } from '../../kernel/ids';
import type { Lifetime } from '../../kernel/lifetime';
import type { MediaText } from './media-alerts';
import { absenceTemplate, controlTemplate, type PreviewModel, PreviewScreen } from './preview-screen';
import { SignatureCanvas } from './signature-canvas';

const template = `
<div class="preview-stage">
  <div class="signature-area" data-bind="css: { writing: mode() === 'edit' }">
    <span class="signature-hint" data-bind="visible: mode() === 'edit', text: text('Signature', 'Sign here')"></span>
    <svg class="signature-canvas" data-bind="visible: mode() === 'edit'"></svg>
    <!-- ko if: mode() !== 'edit' && fileState() !== 'ready' -->${absenceTemplate}<!-- /ko -->
    <!-- ko if: mode() !== 'edit' && fileState() === 'ready' -->
    <img draggable="false" alt="" data-bind="attr: { src: src }" />
    <!-- /ko -->
  </div>
</div>
<div class="preview-controls" data-bind="visible: mode() === 'edit' || mode() === 'preview'">
  ${controlTemplate('icon-delete', `text('Signature', 'Erase')`, `click: onErase, visible: mode() === 'edit'`)}
  ${controlTemplate('icon-edit', `text('Signature', 'Sign anew')`, `click: onEdit, visible: mode() === 'preview'`)}
</div>`;

/** "edit" lets the user write, "preview" offers to, and any other mode only shows the signature. */
export class SignatureViewModel extends PreviewScreen {
  protected readonly template = { className: 'signature-preview', body: template };
  private canvas: SignatureCanvas | undefined;

  constructor(
    element: HTMLElement,
    text: MediaText,
    private readonly platform: Platform,
    private readonly lifetime: Lifetime,
  ) {
    super(element, text);
  }

  override show({ value, mode }: PreviewModel): void {
    const title = this.text('Signature', 'Add Signature');
    // A preview without a path has nothing to show, so `{ value: null, mode: 'preview' }` opens as
    // "edit". Other modes stay as they are, even without a value.
    super.show({ value, mode: mode === 'preview' && !value ? 'edit' : mode, title });
  }

  /** What is written becomes a file; an empty sheet takes the former signature away. */
  override async getValue(): Promise<string | null> {
    if (this.mode() !== 'edit') return this.src();
    if (this.canvas === undefined || this.canvas.isEmpty()) return null;
    const path = this.platform.platformPathProvider.getFilePath(`${blobCacheFolder}/${IdGen()}.svg`);
    // The drawing is read before the first await, so a `hide` right after the call doesn't empty
    // the file. A failed save rejects, and no path is answered.
    await this.platform.file.save(path, this.canvas.getSvg());
    return path;
  }

  override hide(): void {
    super.hide();
    this.canvas?.clear();
  }

  readonly onErase = (): void => this.canvas?.clear();

  /**
   * The former signature is not loaded into the canvas, so whoever leaves now without a stroke
   * gets null from `getValue`.
   */
  readonly onEdit = (): void => {
    this.mode('edit');
    this.focus();
  };

  protected override render(): void {
    super.render();
    // The `svg` exists only once the base has put the template into the element.
    this.canvas = new SignatureCanvas(this.element.querySelector('svg')!, this.lifetime);
  }
}
