/*
 * Shows the active legend as a list of rows, or the options of the layers over one dataset, from a
 * single Knockout view model. Legend events lead to a fresh listing: members are read into lines,
 * matched with the rows there are, and written to legendItems. Status events skip that path and
 * change single rows, found through an index by status id. What is shown follows from legendItems,
 * the expanded dataset and a row limit that grows frame by frame. Nothing is bound or followed
 * until render has run, and no row is made until the panel is visible.
 */
import './panel.css';
import { checkThat, isObject } from '../../kernel/checks';
import type { Listenable } from '../../kernel/contracts';
import { PromiseLocker } from '../../kernel/locks';
import { logFailure } from '../../kernel/logging';
import { type LegendMember, statusIdOf, tellEntriesApart } from '../../model/legends/legends';
import { ko } from '../../view/kit';
import { WebgisBindingPlugin } from '../../view/templates';
import type { ActiveLegendHandle, LegendEvents } from '../../workspace';
import { indexBy, LineReader, matchItems, patchMembers } from './item-list';
import { isLayerItem, type LegendItem, LegendItemDefault, type LegendItemInputs } from './items';
import type { LegendStatusEvents } from './status-provider';

export interface LegendPanelInputs extends LegendItemInputs {
  /**
   * The panel asks more of the handle than a row does: the events that tell of changes, and the
   * entries for the first listing.
   */
  readonly activeLegendHandle: LegendItemInputs['activeLegendHandle'] &
    Listenable<LegendEvents> &
    Pick<ActiveLegendHandle, 'getLegendEntries'>;
  readonly legendStatusProvider: LegendItemInputs['legendStatusProvider'] & Listenable<LegendStatusEvents>;
  /** For templates that let the user reorder the layers. The shipped ones don't. */
  readonly isEditable?: boolean;
}

/**
 * Shared by the list row and the options view. An empty pictogramSrc becomes null, at which
 * Knockout removes the src attribute. The reason why a layer is hidden takes precedence over the
 * loading text, which shows only while that reason is null or undefined.
 */
const description = `
<span class="layer-pictogram"><img alt="" loading="lazy" data-bind="attr: { src: pictogramSrc() || null }"></span>
<span class="layer-text">
  <span class="layer-name" data-bind="text: name"></span>
  <span class="layer-status" data-bind="text: layerHiddenMessage() ?? (isLoading() ? $root.loadingMessage : '')"></span>
</span>`;

/**
 * The state is written as the strings 'true' and 'false', because Knockout's attr binding would
 * remove aria-checked altogether for a plain false.
 */
const layerSwitch = `
<button type="button" role="switch" class="layer-switch" data-bind="singletap: onTap, dragleft: onSwipeLeft, dragright: onSwipeRight,
  enable: isDisplayed(), attr: { 'aria-checked': checked() ? 'true' : 'false', 'aria-label': name }"></button>`;

/**
 * A piece of a data-bind text, so that the list row can append its style binding while the options
 * view uses it alone.
 */
const rowState = `css: { 'not-visible': !isVisible(), 'not-displayed': !isDisplayed(), 'has-fault': hasFault(), loading: isLoading() }`;

/**
 * The rows and the options are bound in child contexts, so they reach the panel's own texts and
 * handlers through $root. The message for an empty legend looks at legendItems and not at
 * shownItems, since rows that still wait for their frame don't make a legend empty.
 */
const legendPanelTemplate = `
<template id="legend-item-default">
  <li class="layer-row" data-bind="${rowState}, style: { '--depth': depth }">
    <button type="button" class="layer-description" data-bind="click: $root.toggleExpand">${description}</button>
    ${layerSwitch}
  </li>
</template>
<template id="legend-item-group">
  <li class="layer-group" data-bind="style: { '--depth': depth }"><h2 data-bind="text: name"></h2></li>
</template>
<template id="legend-item-unreadable">
  <li class="layer-row not-visible has-fault" data-bind="style: { '--depth': depth }">
    <span class="layer-description">
      <span class="layer-pictogram unreadable"></span>
      <span class="layer-text">
        <span class="layer-name" data-bind="text: name"></span>
        <span class="layer-status" data-bind="text: $root.unreadableMessage"></span>
      </span>
    </span>
  </li>
</template>
<div class="legend-sheet" tabindex="-1" data-bind="visible: visible">
  <ul id="legend-list" class="layers-list" data-bind="css: { active: visible() && expandedItems().length === 0 },
    template: { name: templateOf, foreach: shownItems }"></ul>
  <p class="layers-empty" data-bind="visible: legendItems().length === 0, text: emptyLegendMessage"></p>
  <!-- ko foreach: expandedItems -->
  <div class="layer-options" data-bind="${rowState}">
    <div class="layer-row"><span class="layer-description">${description}</span>${layerSwitch}</div>
    <p class="layer-detail" data-bind="visible: detail, text: detail"></p>
    <label class="layer-opacity">
      <span data-bind="text: $root.opacityLabel"></span>
      <span class="layer-opacity-value" aria-hidden="true" data-bind="text: $root.asPercent(opacity())"></span>
      <input data-slider-min="0" data-slider-max="100" data-slider-tooltip="hide" data-bind="style: { '--filled': $root.asPercent(opacity()) },
        slider: { value: opacity, slide: showOpacity, slideStop: setOpacity, isEnabled: isVisible, formatter: $root.asPercent }">
    </label>
  </div>
  <!-- /ko -->
</div>`;

/** More than any screen shows, and few enough for one frame. */
const rowsPerFrame = 16;

export interface LegendPanelEvents {
  /** A layer's options were opened. */
  onLegendEntryShow: undefined;
  /** The layer whose options were open has left the legend. */
  onLegendEntryGone: undefined;
}

/** Lists the active legend and follows it. It shows either the list or the options of one layer. */
export class LegendPanel extends WebgisBindingPlugin<LegendPanelEvents> {
  readonly visible = ko.observable(false);
  /** From the uppermost layer down. */
  readonly legendItems = ko.observable<readonly LegendItem[]>([]);
  /** The id of the dataset whose layers show their options. */
  readonly expandedObservable = ko.observable<unknown>(null);

  readonly isEditable: ko.Observable<boolean>;

  protected readonly emptyLegendMessage: string;
  protected readonly unreadableMessage: string;
  protected readonly loadingMessage: string;
  protected readonly opacityLabel: string;

  /** No row is made before the panel opens, and then a few in each frame, so that a long legend opens at once. */
  private readonly rowLimit = ko.observable(0);
  private readonly lines = new LineReader();
  /**
   * What the latest listing was given; the next modification is patched onto it.
   */
  private members: readonly LegendMember[] = [];
  /**
   * Several rows can share a status id, hence a list for each. Rebuilt by every listing that
   * completes.
   */
  private itemsById = new Map<unknown, LegendItemDefault[]>();
  private element: Element | undefined;
  /**
   * What had the focus when the options were opened, so that show can give it back.
   */
  private opener: Element | null = null;
  /**
   * A plain field that expandedItems sorts by. Knockout doesn't track it, so it must be set before
   * expandedObservable changes.
   */
  private tapped: LegendItem | undefined;
  /**
   * Set while a frame is pending; addRows takes it as the sign not to request another.
   */
  private nextFrame: number | undefined;

  constructor(private readonly inputs: LegendPanelInputs) {
    super();
    this.isEditable = ko.observable(inputs.isEditable ?? false);
    const text = (key: string) => inputs.i18n.getTranslation('Bootstrap.LegendPanel', key);
    this.emptyLegendMessage = text('Legend is empty');
    this.unreadableMessage = inputs.i18n.getTranslation(
      'Bootstrap.LegendPanel.noDisplayReasons',
      'entry-not-readable',
    );
    this.loadingMessage = text('Loading…');
    this.opacityLabel = text('Opacity');
  }

  /**
   * A limit beyond the end does no harm: with 40 items, limits of 16, 32 and 48 show 16, 32 and 40
   * rows.
   */
  protected readonly shownItems = ko.pureComputed(() => this.legendItems().slice(0, this.rowLimit()));

  /** Layers over one dataset open together, the one that was tapped first. */
  protected readonly expandedItems = ko.pureComputed(() =>
    this.legendItems()
      .filter((item) => isLayerItem(item) && item.datasetId === this.expandedObservable())
      .sort((item, other) => Number(other === this.tapped) - Number(item === this.tapped)),
  );

  /**
   * Each legendType needs a template of the matching id in the markup, as 'group' has
   * legend-item-group.
   */
  protected readonly templateOf = ({ legendType }: LegendItem): string => `legend-item-${legendType}`;
  protected readonly asPercent = (value: number): string => `${value}%`;

  readonly render = (element: Element): void => {
    this.element = element;
    // The markup has to be in the element before applyBindings, which binds what it finds there.
    this.__addTemplateToElement(legendPanelTemplate, element);
    ko.applyBindings(this, element);
    this.followLegend();
    this.followStatus();
    // Stops the filling of rows when the lifetime ends. No frame has the handle 0, so cancelling 0
    // does nothing.
    this.inputs.lifetime.add(() => cancelAnimationFrame(this.nextFrame ?? 0));
  };

  /** For a sortable list, after a drag. That moves no row itself: the rows follow the legend's own change. */
  readonly onSortEnd = (event: unknown): void => checkThat(isObject(event), 'Invalid event provided');

  readonly show = (): void => this.setVisibility(true);
  readonly hide = (): void => this.setVisibility(false);

  /**
   * Closes the options in either direction, so the panel comes up with the list, and show also
   * serves as the way back from the options.
   */
  readonly setVisibility = (visible: boolean): void => {
    this.expandedObservable(null);
    this.visible(visible);
    // The order matters: addRows returns at once while the panel is hidden, and a hidden element
    // can't take the focus.
    if (visible) {
      this.addRows();
      this.focus(this.opener);
    }
    this.opener = null;
  };

  /**
   * Compares datasets, not rows, so a tap on another layer of the open dataset closes the options
   * too. An arrow function, because Knockout calls click handlers with the row as `this`.
   */
  readonly toggleExpand = (item: LegendItemDefault): void => {
    checkThat(isObject(item), 'Invalid asset provided');
    if (this.expandedObservable() === item.datasetId) {
      this.expandedObservable(null);
      return;
    }
    // Read before focus moves to the sheet, after which the tapped button could no longer be found
    // this way.
    this.opener = document.activeElement;
    this.tapped = item;
    this.expandedObservable(item.datasetId);
    this.focus();
    this.announce('onLegendEntryShow', undefined);
  };

  /** What had the focus has just been hidden. */
  private focus(wanted?: Element | null): void {
    // A listing may have removed the wanted element from the page; the sheet, focusable through
    // its tabindex, stands in for it.
    const target = wanted?.isConnected ? wanted : this.element?.querySelector('.legend-sheet');
    if (target instanceof HTMLElement) target.focus({ preventScroll: true });
  }

  /**
   * Raises the limit by one batch and requests a frame for the next until all items are covered:
   * for 40 items, 16 at once, 32 a frame later, then 48. The limit is never lowered, so rows made
   * once are there when the panel reopens. If the panel is hidden in between, the chain ends and
   * the next show resumes it.
   */
  private addRows(): void {
    if (this.nextFrame !== undefined || !this.visible()) return;
    const items = this.legendItems();
    if (this.rowLimit() < items.length) {
      this.rowLimit(this.rowLimit() + rowsPerFrame);
      this.nextFrame = requestAnimationFrame(() => {
        // Cleared first, or the check at the top of addRows would end the chain here.
        this.nextFrame = undefined;
        this.addRows();
      });
    }
    // Covers rows of earlier batches again on each pass, so describe has to bear repeated calls.
    for (const item of this.shownItems()) if (isLayerItem(item)) item.describe();
  }

  private followLegend(): void {
    const { activeLegendHandle, lifetime } = this.inputs;
    // Takes a function and not the members, so that an edit is patched onto this.members only when
    // its turn has come.
    const inTurn = new PromiseLocker('LegendPanel').liftToLocked(
      async (findMembers: () => Promise<readonly LegendMember[]>) => this.list(await findMembers()),
    );
    const update = (findMembers: () => Promise<readonly LegendMember[]>): void => {
      // If the members can't be found or read, the failure is logged and the former rows stay.
      inTurn(findMembers).catch(logFailure(this.logger, 'Listing the legend'));
    };
    lifetime.on(activeLegendHandle, 'legendChanged', (_event, { model }) =>
      update(() => model.getLegendEntries()),
    );
    // Where patchMembers gives no result for the actions, the whole list is asked for again.
    lifetime.on(activeLegendHandle, 'legendModified', (_event, { actions }) =>
      update(async () => patchMembers(this.members, actions) ?? activeLegendHandle.getLegendEntries()),
    );
    // Comes after the listeners are set, so that no change slips in between the first listing and
    // them.
    update(() => activeLegendHandle.getLegendEntries());
  }

  /** All that one edit did shows in one step, so that no row moves and comes back. */
  private async list(members: readonly LegendMember[]): Promise<void> {
    this.members = members;
    const lines = await this.lines.read(members);
    // The lifetime may have ended during the read; no rows must be made after that.
    if (this.inputs.lifetime.hasEnded) return;
    // Lines without a layer drop out. The lines run from the uppermost layer down, so reversing
    // hands the entries over from the bottom up.
    tellEntriesApart(lines.flatMap((line) => ('layer' in line ? line.layer.entry : [])).reverse());
    // The present rows go in along with a maker for new ones, so that a row that is kept stays the
    // same object, which the comparison below relies on.
    const items = matchItems(lines, this.legendItems(), (layer) => new LegendItemDefault(layer, this.inputs));
    this.itemsById = indexBy(items.filter(isLayerItem), ({ entry }) => statusIdOf(entry));
    const former = this.legendItems();
    // Most edits leave every row in its place.
    if (items.length !== former.length || items.some((item, at) => item !== former[at]))
      this.legendItems(items);
    this.addRows();
    // Checked only once legendItems is up to date. The options stay open as long as one layer of
    // the dataset is left.
    if (this.expandedObservable() !== null && this.expandedItems().length === 0) {
      this.expandedObservable(null);
      this.announce('onLegendEntryGone', undefined);
    }
  }

  private followStatus(): void {
    const { legendStatusProvider, lifetime } = this.inputs;
    // Ids that have no row are passed over.
    const itemsOf = (ids: readonly string[]) => ids.flatMap((id) => this.itemsById.get(id) ?? []);
    lifetime.on(legendStatusProvider, 'legendentriesdisplaychanged', (_event, change) => {
      for (const item of itemsOf(change.legendEntryIds)) {
        item.setDisplayState(change.displayed, change.noDisplayReason);
        item.detail(change.detail);
      }
    });
    for (const event of ['legendentryloading', 'legendentryload'] as const) {
      lifetime.on(legendStatusProvider, event, (_event, ids) => {
        for (const item of itemsOf(ids)) item.isLayerLoading(event === 'legendentryloading');
      });
    }
  }
}
