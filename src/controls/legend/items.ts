import type { Translator } from '../../kernel/contracts';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger } from '../../kernel/logging';
import type { NoDisplayReason } from '../../map';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import { ko } from '../../view/kit';
import type { SlideEvent } from '../../view/slider';
import type { ActiveLegendHandle, NameProvider } from '../../workspace';
import type { LegendPictogramProvider } from './pictograms';
import type { LegendStatusProvider } from './status-provider';

export interface LegendItemInputs {
  readonly activeLegendHandle: Pick<
    ActiveLegendHandle,
    'setLegendEntryVisibility' | 'setLegendEntryOpacity' | 'setLegendEntryPosition' | 'removeLegendEntry'
  >;
  readonly nameProvider: NameProvider;
  readonly legendStatusProvider: Pick<
    LegendStatusProvider,
    'getNoDisplayReason' | 'getNoDisplayDetail' | 'isLoading'
  >;
  readonly legendPictogramProvider: LegendPictogramProvider;
  readonly i18n: Translator;
  readonly lifetime: Lifetime;
}

/** What a row needs of its layer at once. Name, picture and status may come later. */
export interface LayerState {
  readonly entry: LegendEntryModelBase;
  readonly visible: boolean;
  /** From 0 to 1. */
  readonly opacity: number;
  /** A dataset without an id stands for itself. */
  readonly datasetId: unknown;
}

export async function readLayer(entry: LegendEntryModelBase): Promise<LayerState> {
  const [dataset, visible, opacity] = await Promise.all([
    entry.getDataset(),
    entry.isVisible(),
    entry.getOpacity(),
  ]);
  return { entry, visible, opacity, datasetId: dataset.getId() ?? dataset };
}

/** A row with nothing to switch: the title of a group, or a layer that can't be read. */
export interface LegendCaption {
  readonly legendType: 'group' | 'unreadable';
  readonly name: string;
  /** How many groups lie around it. */
  readonly depth: number;
}

export type LegendItem = LegendItemDefault | LegendCaption;

export const isLayerItem = (item: LegendItem): item is LegendItemDefault => item.legendType === 'default';

/** What each reason means for a row. The switch of a layer that is out of reach would change nothing. */
const meanings: Readonly<Record<NoDisplayReason, 'off' | 'outOfReach' | 'fault' | 'loading'>> = {
  'cluster-not-visible': 'off',
  'cluster-not-in-height-limits': 'outOfReach',
  'cluster-not-in-scale-limits': 'outOfReach',
  'cluster-does-not-support-crs': 'outOfReach',
  'cluster-service-error': 'fault',
  'cluster-not-supported-by-map-adapter': 'fault',
  'cluster-not-available': 'fault',
  'entry-not-readable': 'fault',
  'display-failed': 'fault',
  'load-failed': 'fault',
  'will-be-displayed-(should-not-occur-after-refresh-completes)': 'loading',
};

/** Milliseconds that the switch gets for its move before the map begins to work. */
const switchDelay = 200;
const percent = 100;
const logger = getLogger('LegendItem');

/**
 * The row of one layer. Every change replaces the layer's entry by a copy; the row takes the copy over, so that it
 * keeps its place, its picture, the focus and the finger that is on it.
 */
export class LegendItemDefault {
  readonly legendType = 'default';
  readonly depth = ko.observable(0);
  readonly name = ko.observable('');
  readonly pictogramSrc = ko.observable('');
  /** What the legend says; `checked`, the switch, is ahead of it for a moment. */
  readonly visible = ko.observable(false);
  readonly checked = ko.observable(false);
  /** In percent. */
  readonly opacity = ko.observable(percent);
  readonly isLayerLoading = ko.observable(false);
  /** What went wrong, often in a service's own words. */
  readonly detail = ko.observable<string | undefined>();

  private readonly reason = ko.observable<NoDisplayReason | undefined>();
  private layer: LayerState;
  private switchesUnderWay = 0;
  private isDescribed = false;

  constructor(
    layer: LayerState,
    private readonly inputs: LegendItemInputs,
  ) {
    this.layer = layer;
    this.takeOver(layer);
  }

  get entry(): LegendEntryModelBase {
    return this.layer.entry;
  }

  get id(): string | undefined {
    return this.entry.getId();
  }

  get datasetId(): unknown {
    return this.layer.datasetId;
  }

  private meaning() {
    const reason = this.reason();
    return reason && meanings[reason];
  }

  readonly isDisplayed = (): boolean => this.meaning() !== 'outOfReach';
  readonly hasFault = (): boolean => this.meaning() === 'fault';
  readonly isLoading = (): boolean =>
    this.layerHiddenMessage() === undefined && (this.meaning() === 'loading' || this.isLayerLoading());
  readonly isVisible = ko.pureComputed(() => this.visible() && this.layerHiddenMessage() === undefined);

  /** Why the layer is not on the map. One that is being made counts as shown. */
  readonly layerHiddenMessage = (): string | undefined => {
    const reason = this.reason();
    if (reason === undefined || this.meaning() === 'loading') return undefined;
    return this.inputs.i18n.getTranslation('Bootstrap.LegendPanel.noDisplayReasons', reason);
  };

  takeOver(layer: LayerState): void {
    this.layer = layer;
    this.visible(layer.visible);
    this.opacity(Math.round(layer.opacity * percent));
    if (this.switchesUnderWay === 0) this.checked(layer.visible);
    const { legendStatusProvider } = this.inputs;
    this.lookUp('status', legendStatusProvider.getNoDisplayReason, (reason) =>
      this.setDisplayState(layer.visible, reason ?? undefined),
    );
    this.lookUp('status', legendStatusProvider.getNoDisplayDetail, this.detail);
    this.lookUp('status', legendStatusProvider.isLoading, this.isLayerLoading);
    if (this.isDescribed) this.lookUpDescription();
  }

  setDisplayState(displayed: boolean, reason: NoDisplayReason | undefined): void {
    this.reason(reason ?? (displayed ? undefined : 'cluster-not-visible'));
    // A layer that leaves the map while it loads never tells that it has loaded.
    if (this.layerHiddenMessage() !== undefined) this.isLayerLoading(false);
  }

  /** Finds name and picture, when the row is first shown: a name may cost a question to a service. */
  describe(): void {
    if (this.isDescribed) return;
    this.isDescribed = true;
    this.lookUpDescription();
  }

  private onSwitch(checked: boolean): void {
    if (checked === this.checked() || !this.isDisplayed()) return;
    this.checked(checked);
    this.switchesUnderWay++;
    this.inputs.lifetime.timeout(async () => {
      const isDone = await this.setVisibility(checked);
      this.switchesUnderWay--;
      if (!isDone && this.switchesUnderWay === 0) this.checked(this.visible());
    }, switchDelay);
  }

  readonly onTap = (): void => this.onSwitch(!this.checked());
  readonly onSwipeLeft = (): void => this.onSwitch(false);
  readonly onSwipeRight = (): void => this.onSwitch(true);

  readonly setVisibility = (visible: boolean): Promise<boolean> =>
    this.edit((legend) => legend.setLegendEntryVisibility(this.entry, visible));

  readonly toggleVisibility = (): Promise<boolean> => this.setVisibility(!this.visible());

  /** The number follows the finger; the map waits until it is lifted. */
  readonly showOpacity = ({ value }: SlideEvent): void => void this.opacity(value);

  readonly setOpacity = async ({ value }: SlideEvent): Promise<void> => {
    this.opacity(value);
    const isDone = await this.edit((legend) => legend.setLegendEntryOpacity(this.entry, value / percent));
    if (!isDone) this.opacity(Math.round(this.layer.opacity * percent));
  };

  readonly setPosition = (position: number): void =>
    void this.edit((legend) => legend.setLegendEntryPosition(this.entry, position));

  readonly removeEntry = (): void => void this.edit((legend) => legend.removeLegendEntry(this.entry));

  /** Answers whether the legend took the change. */
  private async edit(change: (legend: LegendItemInputs['activeLegendHandle']) => Promise<unknown>) {
    try {
      await change(this.inputs.activeLegendHandle);
      return true;
    } catch (error) {
      logger.warn(`The layer ${this.id} could not be changed`, error);
      return false;
    }
  }

  private lookUpDescription(): void {
    const { nameProvider, legendPictogramProvider } = this.inputs;
    // An entry's own name spares writing out its whole record, with all that its service can do.
    const nameOf = async (entry: LegendEntryModelBase) =>
      (await entry.getName()) ?? (await nameProvider.getName(entry)) ?? '';
    this.lookUp('name', nameOf, this.name);
    this.lookUp('picture', (entry) => legendPictogramProvider.getPictogram(entry), this.pictogramSrc);
  }

  /** An answer counts only while the row still stands for the entry that it is about. */
  private lookUp<T>(
    what: string,
    ask: (entry: LegendEntryModelBase) => Promise<T>,
    show: (answer: T) => void,
  ): void {
    const { entry } = this;
    ask(entry).then(
      (answer) => entry === this.entry && show(answer),
      (error) => logger.debug(`The layer ${entry.getId()} has no ${what}`, error),
    );
  }
}
