/*
 * Makes a row for the side bar: an icon, a title, a headline and a handler for taps. The view
 * model checks its content in setters, and createSideBarButton joins it with the template into a
 * view. Knockout's click binding hands the view model to the handler as its first argument.
 */
import { checkIfIsFunction, checkIfIsObject, checkIfIsString, isAbsent } from '../kernel/checks';
import { ko } from '../view/kit';
import { SimpleView, WebgisBindingPlugin } from '../view/templates';

/** A character that stands for one of the app's icons, or a picture of a customization script. */
export type SideBarIcon =
  { getType(): 'glyph'; getUnicode(): string } | { getType(): 'image'; getUrl(): string };

export type SideBarTapHandler = (button: SideBarButtonViewModel) => unknown;

const sideBarButtonTemplate = `
<button type="button" class="sideBarButton" data-bind="visible: isVisible, click: onTapHandler">
  <span class="sideBarButtonLeftColumn">
    <!-- ko if: icon && icon.getType() === 'glyph' -->
    <span class="icon-sidebar" data-bind="attr: { 'data-glyph': icon.getUnicode() }"></span>
    <!-- /ko -->
    <!-- ko if: icon && icon.getType() === 'image' -->
    <img class="sideBarButtonIcon" alt="" data-bind="attr: { src: icon.getUrl() }" />
    <!-- /ko -->
  </span>
  <span class="sideBarButtonRightColumn">
    <span class="sideBarButtonTitle" data-bind="text: title"></span>
    <span class="sideBarButtonHeadline" data-bind="text: headline"></span>
  </span>
</button>`;

/** What the button shows is read when it is rendered: a later change shows in the next side bar. */
export class SideBarButtonViewModel extends WebgisBindingPlugin {
  /**
   * The one observable here, so hiding and showing reach a button that is already on the page,
   * while the plain fields below do not.
   */
  readonly isVisible = ko.observable(true);
  protected title: string | undefined;
  protected headline: string | undefined;
  protected icon: SideBarIcon | undefined;

  constructor(
    title?: string,
    headline?: string,
    icon?: SideBarIcon,
    protected readonly onTapHandler?: SideBarTapHandler,
  ) {
    super();
    this.setTitle(title);
    this.setHeadline(headline);
    this.setIcon(icon);
    // Every argument may be left out, but one that is given must have the right type, or the
    // constructor throws.
    if (!isAbsent(onTapHandler)) checkIfIsFunction('onTapHandler', onTapHandler);
  }

  setTitle(title?: string): void {
    // The check comes before the assignment, so a value that is refused leaves the old one in
    // place. An absent title clears it.
    if (!isAbsent(title)) checkIfIsString('title', title);
    this.title = title;
  }

  setHeadline(headline?: string): void {
    if (!isAbsent(headline)) checkIfIsString('headline', headline);
    this.headline = headline;
  }

  setIcon(icon?: SideBarIcon): void {
    // Checks no more than that it is an object. The template compares getType with 'glyph' and
    // 'image', and draws nothing for another answer.
    if (!isAbsent(icon)) checkIfIsObject('icon', icon);
    this.icon = icon;
  }

  readonly show = (): void => this.isVisible(true);
  readonly hide = (): void => this.isVisible(false);
}

/**
 * Takes its parameters from the constructor, so the two signatures cannot drift apart.
 */
export const createSideBarButton = (
  ...content: ConstructorParameters<typeof SideBarButtonViewModel>
): SimpleView<SideBarButtonViewModel> =>
  new SimpleView(new SideBarButtonViewModel(...content), sideBarButtonTemplate);
