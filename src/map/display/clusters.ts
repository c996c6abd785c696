import type { CrsBase } from '../../geo';
import { isAbsent } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { isEqual } from '../../kernel/objects';
import { equalScaleRanges, type LegendEntryModelBase, statusIdOf } from '../../model/legends/legends';
import type { Bounds, ClusterProperties, ServiceRecord } from './cluster-properties';

const logger = getLogger('CrsAwareCluster');

/** What is known of a legend entry's layer in one coordinate system. */
export interface LayerFacts extends ClusterProperties {
  /** Null without a source that has a service, and where a failing service cannot tell. */
  readonly supportsCrs: boolean | null;
  /** The service was found failing. Null without a service. */
  readonly error: boolean | null;
  /** Why the entry's record cannot be read. */
  readonly fault?: string | undefined;
}

/** Legend entries that follow each other and that one layer shows together. All have the values of the first. */
export class CrsAwareCluster {
  readonly service: ServiceRecord | null;
  readonly supportsCrs: boolean | null;
  readonly error: boolean | null;
  readonly fault: string | undefined;
  readonly isVisible: boolean;
  readonly opacity: number;
  readonly style: ClusterProperties['styleAsset'];
  readonly heightBounds: ClusterProperties['heightBoundsAsset'];
  readonly scaleBoundsEntries: ClusterProperties['scaleBoundsEntriesAsset'];
  /** Search results, which are shown as pins. */
  readonly searchable: boolean;

  constructor(
    readonly crs: CrsBase,
    private readonly facts: LayerFacts,
    private readonly legendEntries: readonly LegendEntryModelBase[],
  ) {
    this.service = facts.serviceAsset;
    this.supportsCrs = facts.supportsCrs;
    this.error = facts.error;
    this.fault = facts.fault;
    this.isVisible = facts.isVisible;
    this.opacity = facts.opacity;
    this.style = facts.styleAsset;
    this.heightBounds = facts.heightBoundsAsset;
    this.scaleBoundsEntries = facts.scaleBoundsEntriesAsset;
    this.searchable = isPins(facts);
  }

  readonly getLegendEntries = (): readonly LegendEntryModelBase[] => this.legendEntries;

  readonly getLegendEntryIds = (): string[] => this.legendEntries.map(statusIdOf);

  /** A cluster for each of its entries. */
  readonly split = (): CrsAwareCluster[] =>
    this.legendEntries.map((entry) => new CrsAwareCluster(this.crs, this.facts, [entry]));

  /** Whether both look the same on the map, so that one layer serves for either. */
  readonly equals = (other: CrsAwareCluster): boolean =>
    this.isVisible === other.isVisible &&
    areOpacitiesEqual(this.opacity, other.opacity) &&
    isEqual(this.getLegendEntryIds(), other.getLegendEntryIds()) &&
    areBoundsEqual(this.heightBounds, other.heightBounds) &&
    equalScaleRanges(this.scaleBoundsEntries?.entries, other.scaleBoundsEntries?.entries);
}

const isPins = ({ styleAsset }: ClusterProperties): boolean => styleAsset.display === 'pins';

const areOpacitiesEqual = (a: number, b: number): boolean => Math.abs(a - b) < 0.01;

const areBoundsEqual = (a: Bounds | undefined, b: Bounds | undefined): boolean =>
  (a?.lowerBound ?? null) === (b?.lowerBound ?? null) && (a?.upperBound ?? null) === (b?.upperBound ?? null);

/** Services whose layers show one legend entry each. */
const singleEntryServices = [
  'osmService',
  'bingMapsService',
  'hereService',
  'wmtsService',
  'simpleImageFileService',
  'wfsService',
  'kvsService',
  'herePlacesService',
  'geoJsonFileService',
  'db',
  'terrainHeightMapService',
  'korrindService',
  'fennicService',
];

function areServicesEqual(a: ServiceRecord, b: ServiceRecord): boolean {
  const { id, ...own } = a;
  const { id: otherId, ...others } = b;
  if (isEqual(own, others)) return true;
  if (!isAbsent(id) && id === otherId) {
    logger.error('SystemException: services are different but have the same ID', id);
  }
  return false;
}

/** Whether one layer can show both entries, as far as the configuration tells. */
export function sharesLayer(first: ClusterProperties, next: ClusterProperties): boolean {
  const [service, nextService] = [first.serviceAsset, next.serviceAsset];
  return (
    service !== null &&
    nextService !== null &&
    first.isVisible === next.isVisible &&
    areOpacitiesEqual(first.opacity, next.opacity) &&
    !singleEntryServices.includes(service.type) &&
    !singleEntryServices.includes(nextService.type) &&
    !isPins(first) &&
    !isPins(next) &&
    first.styleAsset.image.format === next.styleAsset.image.format &&
    first.styleAsset.image.transparent === next.styleAsset.image.transparent &&
    areBoundsEqual(first.heightBoundsAsset, next.heightBoundsAsset) &&
    equalScaleRanges(first.scaleBoundsEntriesAsset?.entries, next.scaleBoundsEntriesAsset?.entries) &&
    (nextService.type !== 'qaptService' || nextService.application === service.application) &&
    areServicesEqual(service, nextService)
  );
}
