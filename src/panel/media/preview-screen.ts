import './preview-screen.css';
import { merge, type Observable, Subject } from 'rxjs';
import { ko } from '../../view/kit';
import { parseTemplate } from '../../view/markup';
import { coverSiblings, escapeStream } from '../../view/page-element';
import type { FileState } from './blob-attribute';
import type { MediaText } from './media-alerts';

/** What a screen is opened with. */
export interface PreviewModel {
  /** The path of the file. */
  readonly value: string | null;
  readonly mode: string;
  readonly title: string;
}

export const loaderTemplate = `
<span class="bounceLoader animate"><span class="bounceFirst"></span><span class="bounceSecond"></span><span class="bounceThird"></span></span>`;

/** @param key the expression of the key of the text that says why */
export const noPictureTemplate = (key: string): string => `
<p class="preview-absence"><span class="icon-no-picture"></span><span data-bind="text: text('Media', ${key})"></span></p>`;

/** Stands in for a picture that is not there. */
export const absenceTemplate = `
<!-- ko if: fileState() === 'fetching' -->${loaderTemplate}<!-- /ko -->
<!-- ko if: absence -->${noPictureTemplate('absence()')}<!-- /ko -->`;

const absences: Partial<Record<FileState, string>> = {
  empty: 'No file',
  failed: 'Not loaded',
  unreadable: 'Cannot be read',
};

/** @param label the expression of its text, which shows only where there is room */
export const controlTemplate = (icon: string, label: string, bindings: string): string => `
<button type="button" class="preview-control" data-bind="${bindings}, attr: { 'aria-label': ${label} }"><span class="${icon}"></span><span class="preview-control-caption" data-bind="text: ${label}"></span></button>`;

const screenTemplate = (className: string, body: string) => `
<div class="preview-screen ${className}" role="dialog" aria-modal="true" tabindex="-1" data-bind="visible: isVisible, attr: { 'aria-label': title }">
  <div class="preview-topbar">
    <button type="button" class="plain-button icon-button" data-bind="click: onBack, attr: { 'aria-label': text('Common', 'Back') }"><span class="icon-arrow-back"></span></button>
    <h1 data-bind="text: title"></h1>
  </div>
  ${body}
</div>`;

/** One file of one field, over the whole page. What `src` holds when the screen is left is what the field gets. */
export abstract class PreviewScreen {
  readonly isVisible = ko.observable(false);
  readonly src = ko.observable<string | null>(null);
  readonly mode = ko.observable('preview');
  readonly title = ko.observable('');
  /** How the field's own file stands. */
  readonly fileState = ko.observable<FileState>('empty');
  /** The key of the text that says why there is no picture. */
  readonly absence = ko.pureComputed(() => absences[this.fileState()]);
  /** The user's wishes to leave, by the screen's own means. */
  readonly goBackStream: Observable<unknown>;
  protected abstract readonly template: { readonly className: string; readonly body: string };
  private readonly backClicks = new Subject<void>();
  private opener: Element | null = null;

  constructor(
    protected readonly element: HTMLElement,
    readonly text: MediaText,
  ) {
    this.goBackStream = merge(this.backClicks, escapeStream(element));
  }

  show({ value, mode, title }: PreviewModel): void {
    if (this.element.childElementCount === 0) this.render();
    this.src(value);
    this.mode(mode);
    this.title(title);
    this.isVisible(true);
    this.opener = document.activeElement;
    coverSiblings(this.element, true);
    this.focus();
  }

  /** Answers the path of the file that the user leaves the field with. */
  async getValue(): Promise<string | null> {
    return this.src();
  }

  hide(): void {
    this.isVisible(false);
    // A large picture is not kept in memory for nobody.
    this.src(null);
    coverSiblings(this.element, false);
    if (this.opener instanceof HTMLElement) this.opener.focus({ preventScroll: true });
    this.opener = null;
  }

  readonly onBack = (): void => this.backClicks.next();

  /** Also after a press of a control that goes away, so that the keys stay with the screen. */
  protected focus(): void {
    this.element.querySelector<HTMLElement>('.preview-screen')?.focus();
  }

  /** When it is first shown: most maps open and close without it. */
  protected render(): void {
    this.element.append(parseTemplate(screenTemplate(this.template.className, this.template.body)));
    ko.applyBindings(this, this.element);
  }
}
