import { isAbsent, type PlainObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { Factory } from '../../kernel/factories';
import { getLogger, logFailure } from '../../kernel/logging';
import { type LegendEntryModelBase, statusIdOf } from '../../model/legends/legends';
import type { DisplayedLayer, DisplayStateChange, MapAdapterEvents, NoDisplayReason } from '../map-adapter';
import type { LayerFailure, LayerLoadListener, MapWidget } from '../map-widget';
import type { Bounds } from './cluster-properties';
import type { CrsAwareCluster } from './clusters';

interface HiddenLayer {
  readonly displayed: false;
  readonly noDisplayReason: NoDisplayReason;
  readonly detail?: string | undefined;
}
export type ClusterDisplayState<L> = DisplayedLayer<L> | HiddenLayer;

/** Makes the layer of one cluster, or says why there is none. */
export type LayerCreator<L> = (cluster: CrsAwareCluster) => Promise<ClusterDisplayState<L>>;

/** What a cluster must hold, and what makes its layer. The first row that fits is taken. */
export type LayerCreatorRow<L> = readonly [cluster: PlainObject, createLayer: LayerCreator<L>];

/** What the limits of legend entries are compared with. */
export interface CameraReach {
  /** Metres above the ground. */
  readonly height: number;
  /** The denominator. */
  readonly scale: number;
}

export interface LegendDisplayInputs<L> {
  readonly widget: Pick<MapWidget<L>, 'addLayer' | 'setLayerPriority'>;
  readonly layerCreators: readonly LayerCreatorRow<L>[];
  /** Takes a layer off the map and ends what it needs; also one that never came to be shown. */
  readonly removeLayer: (layer: DisplayedLayer<L>) => unknown;
  readonly announce: <E extends keyof MapAdapterEvents>(event: E, payload: MapAdapterEvents[E]) => unknown;
}

const pending = 'will-be-displayed-(should-not-occur-after-refresh-completes)';
const failure = 'display-failed';
const logger = getLogger('LegendDisplay');

/** Keeps the layers on the map in step with the legend, and tells of each legend entry why it is not shown. */
export class LegendDisplay<L> {
  private readonly layerCreatorFactory: Factory<ReturnType<LayerCreator<L>>>;
  /** The layers that are being made, by the ids of their legend entries. */
  private readonly displays = new Map<string, Promise<void>>();
  private readonly begun = new Set<CrsAwareCluster>();
  /** What the layers on the map lack. */
  private readonly failures = new Map<DisplayedLayer<L>, string>();
  /** The original ids of entries whose common picture was refused. */
  private readonly loners = new Set<string>();
  private readonly parts = new WeakMap<CrsAwareCluster, readonly CrsAwareCluster[]>();
  private readonly states = new Map<CrsAwareCluster, ClusterDisplayState<L>>();
  private readonly loadingIds = new Set<string>();
  private readonly reasons = new Map<string, HiddenLayer>();
  private clusters: readonly CrsAwareCluster[] = [];
  private reach: CameraReach = { height: 0, scale: 0 };
  private lastChange: DisplayStateChange | undefined;

  constructor(private readonly inputs: LegendDisplayInputs<L>) {
    this.layerCreatorFactory = new Factory(
      inputs.layerCreators.map(([cluster, creator]) => ({ pattern: [cluster], creator })),
    );
  }

  readonly getClusters = (): readonly CrsAwareCluster[] => this.clusters;

  readonly getLastChange = (): DisplayStateChange | undefined => this.lastChange;

  readonly isLoading = (entry: LegendEntryModelBase): boolean => this.loadingIds.has(statusIdOf(entry));

  readonly getNoDisplayReason = (entry: LegendEntryModelBase): NoDisplayReason | undefined =>
    this.reasons.get(statusIdOf(entry))?.noDisplayReason;

  readonly getNoDisplayDetail = (entry: LegendEntryModelBase): string | undefined =>
    this.reasons.get(statusIdOf(entry))?.detail;

  /** In legend order. */
  readonly getDisplayedLayers = (): DisplayedLayer<L>[] =>
    this.clusters.map((cluster) => this.states.get(cluster)).filter((state) => state?.displayed === true);

  /** Shows and hides what the new reach of the camera asks for; done when all that can be shown is shown. */
  async setReach(reach: CameraReach): Promise<void> {
    const former = this.reach;
    this.reach = reach;
    const isChanged = (cluster: CrsAwareCluster): boolean =>
      isInLimits(cluster, former) !== isInLimits(cluster, reach);
    if (this.clusters.some(isChanged)) await this.setClusters(this.clusters);
  }

  /** Lets the next change try the layers again that could not be made. */
  retryFailures(): void {
    for (const [cluster, state] of this.states) {
      if (!state.displayed && state.noDisplayReason === failure) this.states.delete(cluster);
    }
  }

  /**
   * Follows the legend at once: what has gone or no longer qualifies leaves the map, an equal new cluster takes a layer
   * over. Done when all that can be shown is shown.
   */
  async setClusters(clusters: readonly CrsAwareCluster[]): Promise<void> {
    this.follow(this.loners.size === 0 ? clusters : clusters.flatMap((cluster) => this.keepApart(cluster)));
    await Promise.all(this.clusters.filter((cluster) => this.isPending(cluster)).map(this.begin));
  }

  /** Takes everything off the map. */
  clear(): void {
    this.follow([]);
  }

  private keepApart(cluster: CrsAwareCluster): readonly CrsAwareCluster[] {
    const entries = cluster.getLegendEntries();
    if (entries.length === 1 || !entries.some((entry) => this.loners.has(lastingIdOf(entry))))
      return [cluster];
    if (!this.parts.has(cluster)) this.parts.set(cluster, cluster.split());
    return this.parts.get(cluster)!;
  }

  private follow(clusters: readonly CrsAwareCluster[]): void {
    const gone = new Set(this.clusters);
    for (const cluster of clusters) gone.delete(cluster);
    const formerEntries = new Set(this.clusters.flatMap((cluster) => cluster.getLegendEntries()));
    this.clusters = clusters;
    for (const cluster of gone) this.retire(cluster, formerEntries);
    for (const cluster of clusters) this.decide(cluster);
    clusters.forEach((cluster, position) => {
      const state = this.states.get(cluster);
      if (state?.displayed) this.inputs.widget.setLayerPriority(state.layer, position);
    });
  }

  private retire(cluster: CrsAwareCluster, formerEntries: ReadonlySet<LegendEntryModelBase>): void {
    const state = this.states.get(cluster);
    this.states.delete(cluster);
    for (const id of cluster.getLegendEntryIds()) this.reasons.delete(id);
    // An entry that stood beside this one is another, even with the same id.
    const isStranger = (entry: LegendEntryModelBase) =>
      formerEntries.has(entry) && !cluster.getLegendEntries().includes(entry);
    const heir = this.clusters.find(
      (other) =>
        !this.states.has(other) && cluster.equals(other) && !other.getLegendEntries().some(isStranger),
    );
    if (state?.displayed && heir !== undefined && this.findObstacle(heir) === undefined) {
      this.setState(heir, state);
    } else {
      this.takeOff(cluster, state);
    }
  }

  private takeOff(cluster: CrsAwareCluster, state: ClusterDisplayState<L> | undefined): void {
    for (const id of cluster.getLegendEntryIds()) this.loadingIds.delete(id);
    if (!state?.displayed) return;
    this.failures.delete(state);
    this.inputs.removeLayer(state);
  }

  private decide(cluster: CrsAwareCluster): void {
    const state = this.states.get(cluster);
    const obstacle = this.findObstacle(cluster);
    const reason = state?.displayed === false ? state.noDisplayReason : undefined;
    const isDecided = state?.displayed || reason === pending || reason === failure;
    if (obstacle === undefined ? isDecided : reason === obstacle) return;
    this.takeOff(cluster, state);
    this.setState(cluster, { displayed: false, noDisplayReason: obstacle ?? pending, detail: cluster.fault });
  }

  /** The first reason against showing a cluster. Search results are shown whatever their service can do. */
  private findObstacle(cluster: CrsAwareCluster): NoDisplayReason | undefined {
    const { searchable } = cluster;
    if (cluster.fault !== undefined) return 'entry-not-readable';
    if (!searchable && cluster.supportsCrs === false) return 'cluster-does-not-support-crs';
    if (cluster.error) return 'cluster-service-error';
    if (!isInHeightLimits(cluster, this.reach)) return 'cluster-not-in-height-limits';
    if (!isInScaleLimits(cluster, this.reach)) return 'cluster-not-in-scale-limits';
    if (!cluster.isVisible) return 'cluster-not-visible';
    if (!this.layerCreatorFactory.matches(cluster)) return 'cluster-not-supported-by-map-adapter';
    if (!searchable && cluster.service?.availability === false) return 'cluster-not-available';
    return undefined;
  }

  private isPending(cluster: CrsAwareCluster): boolean {
    const state = this.states.get(cluster);
    return state?.displayed === false && state.noDisplayReason === pending;
  }

  /**
   * All layers are made side by side. One waits only for an earlier one of its own entries: vector layers are kept by
   * their entry, and the end of the earlier one would be the end of this one.
   */
  private readonly begin = (cluster: CrsAwareCluster): Promise<unknown> => {
    const ids = cluster.getLegendEntryIds();
    const earlier = Promise.all(ids.map((id) => this.displays.get(id)));
    if (!ids.every((id) => this.loadingIds.has(id))) this.startLoading(ids);
    if (this.begun.has(cluster)) return earlier;
    this.begun.add(cluster);
    const display = earlier.then(async () => {
      await this.display(cluster);
      for (const id of ids) if (this.displays.get(id) === display) this.displays.delete(id);
    });
    for (const id of ids) this.displays.set(id, display);
    return display;
  };

  private async display(cluster: CrsAwareCluster): Promise<void> {
    let state: ClusterDisplayState<L> | undefined;
    try {
      if (!this.isPending(cluster)) return;
      state = await this.layerCreatorFactory.create(cluster);
      checkState(state);
      // The legend may have changed while the layer was made.
      if (this.isPending(cluster)) this.finishDisplay(cluster, state);
      else if (state.displayed) this.inputs.removeLayer(state);
    } catch (error) {
      logger.warn('Layer display failed:');
      logger.warn(errorText(error));
      // One that failed on its way onto the map would fail there again with each move.
      if (state?.displayed && !isAbsent(state.layer)) this.inputs.removeLayer(state);
      const failed = { displayed: false, noDisplayReason: failure, detail: errorText(error) } as const;
      if (this.isPending(cluster)) this.finishDisplay(cluster, failed);
    } finally {
      this.begun.delete(cluster);
    }
  }

  private finishDisplay(cluster: CrsAwareCluster, state: ClusterDisplayState<L>): void {
    const ids = cluster.getLegendEntryIds();
    if (state.displayed) {
      this.inputs.widget.addLayer(state.layer, this.listenTo(state, ids));
      this.inputs.widget.setLayerPriority(state.layer, this.clusters.indexOf(cluster));
    } else {
      this.endLoading(ids);
    }
    this.setState(cluster, state);
  }

  private listenTo(layer: DisplayedLayer<L>, ids: readonly string[]): LayerLoadListener {
    return {
      onLoading: () => this.startLoading(ids),
      onLoad: () => this.endLoading(ids),
      onFailure: (layerFailure) => {
        this.endLoading(ids);
        this.noteFailure(layer, ids, layerFailure);
      },
      onRecovery: () => {
        if (this.failures.delete(layer)) this.tellAnew(layer);
      },
    };
  }

  private noteFailure(layer: DisplayedLayer<L>, ids: readonly string[], { error, isRefusal }: LayerFailure) {
    const detail = errorText(error);
    if (this.failures.get(layer) === detail) return;
    logger.warn(`The layer of ${ids.join(', ')} cannot be loaded: ${detail}`);
    const entries = this.findCluster(layer)?.getLegendEntries() ?? [];
    if (isRefusal && entries.length > 1) {
      // The service does not say which of them it minds. Asked for one by one, that one costs only itself.
      for (const entry of entries) this.loners.add(lastingIdOf(entry));
      this.setClusters(this.clusters).catch(logFailure(logger, 'Showing layers one by one'));
    } else {
      this.failures.set(layer, detail);
      this.tellAnew(layer);
    }
  }

  private findCluster(layer: DisplayedLayer<L>): CrsAwareCluster | undefined {
    return this.clusters.find((cluster) => this.states.get(cluster) === layer);
  }

  private tellAnew(layer: DisplayedLayer<L>): void {
    const cluster = this.findCluster(layer);
    if (cluster !== undefined) this.setState(cluster, layer);
  }

  private setState(cluster: CrsAwareCluster, state: ClusterDisplayState<L>): void {
    const legendEntryIds = cluster.getLegendEntryIds();
    const reason = state.displayed ? this.findLack(state) : state;
    this.states.set(cluster, state);
    for (const id of legendEntryIds) {
      if (reason === undefined) this.reasons.delete(id);
      else this.reasons.set(id, reason);
    }
    const { noDisplayReason, detail } = reason ?? {};
    this.lastChange = { legendEntryIds, displayed: reason === undefined, noDisplayReason, detail };
    this.inputs.announce('legendentriesdisplaychanged', this.lastChange);
  }

  private findLack(layer: DisplayedLayer<L>): HiddenLayer | undefined {
    const detail = this.failures.get(layer);
    return detail === undefined ? undefined : { displayed: false, noDisplayReason: 'load-failed', detail };
  }

  private startLoading(ids: readonly string[]): void {
    for (const id of ids) this.loadingIds.add(id);
    this.inputs.announce('legendentryloading', ids);
  }

  private endLoading(ids: readonly string[]): void {
    for (const id of ids) this.loadingIds.delete(id);
    this.inputs.announce('legendentryload', ids);
    if (this.loadingIds.size === 0) this.inputs.announce('alllegendentriesloaded', undefined);
  }
}

/** Edits replace an entry by a copy with another id. */
const lastingIdOf = (entry: LegendEntryModelBase): string => entry.getOriginalId() ?? statusIdOf(entry);

/** Rows of others may answer anything. */
function checkState(state: { readonly layer?: unknown; readonly noDisplayReason?: unknown }): void {
  const hasLayer = !isAbsent(state.layer);
  const hasReason = !isAbsent(state.noDisplayReason);
  if (hasLayer && hasReason) {
    throw new Error('Both layer and noDisplayReason were provided. Exactly one is expected.');
  }
  if (!hasLayer && !hasReason) {
    throw new Error('Neither layer nor noDisplayReason were provided. Exactly one is expected.');
  }
}

const isWithin = (value: number, { lowerBound, upperBound }: Bounds): boolean =>
  (isAbsent(lowerBound) || value >= lowerBound) && (isAbsent(upperBound) || value <= upperBound);

const hasBound = ({ lowerBound, upperBound }: Bounds): boolean =>
  !isAbsent(lowerBound) || !isAbsent(upperBound);

const isInHeightLimits = ({ heightBounds }: CrsAwareCluster, { height }: CameraReach): boolean =>
  isWithin(height, heightBounds ?? {});

function isInScaleLimits({ scaleBoundsEntries }: CrsAwareCluster, { scale }: CameraReach): boolean {
  const ranges = scaleBoundsEntries?.entries ?? [];
  return ranges.length === 0 || ranges.some((range) => hasBound(range) && isWithin(scale, range));
}

const isInLimits = (cluster: CrsAwareCluster, reach: CameraReach): boolean =>
  isInHeightLimits(cluster, reach) && isInScaleLimits(cluster, reach);
