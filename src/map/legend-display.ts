import { isAbsent, type PlainObject } from '../kernel/checks';
import { errorText } from '../kernel/errors';
import { Factory } from '../kernel/factories';
import { PromiseLocker } from '../kernel/locks';
import { getLogger } from '../kernel/logging';
import type { LegendEntryModelBase } from '../model/legends';
import type { Bounds } from './cluster-properties';
import type { CrsAwareCluster } from './clusters';
import type { DisplayedLayer, DisplayStateChange, MapAdapterEvents, NoDisplayReason } from './map-adapter';
import type { MapWidget } from './map-widget';

interface HiddenLayer {
  readonly displayed: false;
  readonly noDisplayReason: NoDisplayReason;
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
  private readonly displays = new PromiseLocker('Displays');
  private readonly states = new Map<CrsAwareCluster, ClusterDisplayState<L>>();
  private readonly loadingIds = new Set<string>();
  private readonly reasons = new Map<string, NoDisplayReason>();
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

  readonly isLoading = (entry: LegendEntryModelBase): boolean => this.loadingIds.has(entry.getId()!);

  readonly getNoDisplayReason = (entry: LegendEntryModelBase): NoDisplayReason | undefined =>
    this.reasons.get(entry.getId()!);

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
  setClusters(clusters: readonly CrsAwareCluster[]): Promise<void> {
    this.follow(clusters);
    return this.displayPending();
  }

  /** Takes everything off the map. */
  clear(): void {
    this.follow([]);
  }

  private follow(clusters: readonly CrsAwareCluster[]): void {
    const gone = new Set(this.clusters);
    for (const cluster of clusters) gone.delete(cluster);
    this.clusters = clusters;
    for (const cluster of gone) this.retire(cluster);
    for (const cluster of clusters) this.decide(cluster);
    clusters.forEach((cluster, position) => {
      const state = this.states.get(cluster);
      if (state?.displayed) this.inputs.widget.setLayerPriority(state.layer, position);
    });
  }

  private retire(cluster: CrsAwareCluster): void {
    const state = this.states.get(cluster);
    this.states.delete(cluster);
    for (const id of cluster.getLegendEntryIds()) this.reasons.delete(id);
    const heir = this.clusters.find((other) => !this.states.has(other) && cluster.equals(other));
    if (state?.displayed && heir !== undefined && this.findObstacle(heir) === undefined) {
      this.setState(heir, state);
    } else {
      this.takeOff(cluster, state);
    }
  }

  private takeOff(cluster: CrsAwareCluster, state: ClusterDisplayState<L> | undefined): void {
    for (const id of cluster.getLegendEntryIds()) this.loadingIds.delete(id);
    if (state?.displayed) this.inputs.removeLayer(state);
  }

  private decide(cluster: CrsAwareCluster): void {
    const state = this.states.get(cluster);
    const obstacle = this.findObstacle(cluster);
    const reason = state?.displayed === false ? state.noDisplayReason : undefined;
    const isDecided = state?.displayed || reason === pending || reason === failure;
    if (obstacle === undefined ? isDecided : reason === obstacle) return;
    this.takeOff(cluster, state);
    this.setState(cluster, { displayed: false, noDisplayReason: obstacle ?? pending });
  }

  /** The first reason against showing a cluster. Search results are shown whatever their service can do. */
  private findObstacle(cluster: CrsAwareCluster): NoDisplayReason | undefined {
    const { searchable } = cluster;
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

  /** One layer after another. The legend may change meanwhile, so each step looks for the next one anew. */
  private readonly displayPending = this.displays.liftToLocked(async (): Promise<void> => {
    const findNext = () => this.clusters.find((cluster) => this.isPending(cluster));
    for (let cluster = findNext(); cluster !== undefined; cluster = findNext()) await this.display(cluster);
  });

  private async display(cluster: CrsAwareCluster): Promise<void> {
    this.startLoading(cluster.getLegendEntryIds());
    try {
      const state = await this.layerCreatorFactory.create(cluster);
      checkState(state);
      // The legend may have changed while the layer was made.
      if (this.isPending(cluster)) this.finishDisplay(cluster, state);
      else if (state.displayed) this.inputs.removeLayer(state);
    } catch (error) {
      logger.warn('Layer display failed:');
      logger.warn(errorText(error));
      const state = { displayed: false, noDisplayReason: failure } as const;
      if (this.isPending(cluster)) this.finishDisplay(cluster, state);
    }
  }

  private finishDisplay(cluster: CrsAwareCluster, state: ClusterDisplayState<L>): void {
    const ids = cluster.getLegendEntryIds();
    if (state.displayed) {
      const listener = { onLoading: () => this.startLoading(ids), onLoad: () => this.endLoading(ids) };
      this.inputs.widget.addLayer(state.layer, listener);
      this.inputs.widget.setLayerPriority(state.layer, this.clusters.indexOf(cluster));
    } else {
      this.endLoading(ids);
    }
    this.setState(cluster, state);
  }

  private setState(cluster: CrsAwareCluster, state: ClusterDisplayState<L>): void {
    const legendEntryIds = cluster.getLegendEntryIds();
    const noDisplayReason = state.displayed ? undefined : state.noDisplayReason;
    this.states.set(cluster, state);
    for (const id of legendEntryIds) {
      if (noDisplayReason === undefined) this.reasons.delete(id);
      else this.reasons.set(id, noDisplayReason);
    }
    this.lastChange = { legendEntryIds, displayed: state.displayed, noDisplayReason };
    this.inputs.announce('legendentriesdisplaychanged', this.lastChange);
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
