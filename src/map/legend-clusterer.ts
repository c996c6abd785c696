import type { CrsBase } from '../geo';
import { isAbsent, type PlainObject } from '../kernel/checks';
import { errorText } from '../kernel/errors';
import { getLogger } from '../kernel/logging';
import { PromiseMemo } from '../kernel/memoizator';
import { keepPending, nextTask } from '../kernel/promises';
import type { ModelProvider } from '../model/document/model-manager';
import type { LegendEntryModelBase } from '../model/legends';
import type { ServiceModel } from '../model/services';
import type { CapabilitiesDetectorBase } from '../services';
import type { ClusterProperties, ClusterPropertiesFactory, ServiceRecord } from './cluster-properties';
import { CrsAwareCluster, type LayerFacts, sharesLayer } from './clusters';
import { waitAtMost } from './patience';

export type CapabilitiesSource = Pick<
  CapabilitiesDetectorBase,
  'getServiceMetadata' | 'verifyIfLayerSupportsCrs'
>;

export interface ClusteringInputs {
  readonly capabilitiesDetectorFactory: { create(service: object): CapabilitiesSource };
  readonly modelManager: ModelProvider;
  readonly clusterPropertiesFactory: ClusterPropertiesFactory;
}

/** Whom to ask about a service. */
interface Detection {
  readonly detector: CapabilitiesSource;
  readonly model: ServiceModel;
}

interface Member {
  readonly entry: LegendEntryModelBase;
  readonly properties: ClusterProperties & Pick<LayerFacts, 'fault'>;
}

type Clusters = readonly CrsAwareCluster[];

/** Clusters of neighbours in the legend: known ones, or such that wait for what a service can do. */
type Stretch = Clusters | Promise<Clusters>;

const logger = getLogger('LegendClusterer');
/** Milliseconds that a changed legend waits for services before the map shows what is known. */
const patience = 300;
/** Milliseconds for which layers that are switched off may keep the page waiting: half of a frame. */
const longestTurn = 8;

const isMercator = (crs: CrsBase): boolean => crs.getCode() === 'EPSG:3857';
/** Services of which it is known without a question where they can be drawn. */
const knownCrsSupport: Readonly<Record<string, (crs: CrsBase) => boolean>> = {
  osmService: isMercator,
  bingMapsService: isMercator,
  hereService: isMercator,
  kvsService: () => true,
  herePlacesService: () => true,
};
/** Services that publish nothing about themselves. */
const silentServices = ['osmService', 'bingMapsService', 'kvsService', 'herePlacesService'];

const unknownProperties: ClusterProperties = {
  fsdAsset: { type: '' },
  serviceAsset: null,
  isVisible: true,
  opacity: 1,
  styleAsset: { display: '', image: {} },
  heightBoundsAsset: undefined,
  scaleBoundsEntriesAsset: undefined,
};

/** Services that stand inline may have no id. */
const keyOfService = (service: ServiceRecord): string => service.id ?? JSON.stringify(service);

/** What tells the layers of one service apart. */
const keyOfLayer = (fsdAsset: PlainObject): string =>
  JSON.stringify(fsdAsset, (key, value) =>
    key === 'service' || key === 'featureTypeMetadata' ? undefined : value,
  );

/**
 * Groups legend entries into what one layer can show, for one coordinate system. What it has found out about a service
 * holds as long as the clusterer lasts.
 */
export class LegendClusterer {
  private readonly detections = new PromiseMemo<string, Detection>();
  private readonly failingServices = new PromiseMemo<string, boolean>();
  private readonly crsSupport = new PromiseMemo<string, boolean>();

  constructor(
    private readonly crs: CrsBase,
    private readonly inputs: ClusteringInputs,
  ) {}

  /**
   * Answers the clusters of the legend, in its order. While services are slow to say what they can do, it answers those
   * that are known: each list holds more than the one before, the last one all.
   *
   * Former clusters whose entries still stand together are kept as they are; only the stretches between them are grouped.
   *
   * @param isWhole false leaves out new entries that are switched off, which are most of a large legend
   */
  async *calculateClusters(
    legendEntries: readonly LegendEntryModelBase[],
    former: Clusters = [],
    isWhole = true,
  ): AsyncGenerator<CrsAwareCluster[], void> {
    const stretches = await this.findStretches(legendEntries, former, isWhole);
    const known = stretches.map((stretch) => (stretch instanceof Promise ? [] : stretch));
    const waiting = new Set<Promise<void>>();
    stretches.forEach((stretch, index) => {
      if (!(stretch instanceof Promise)) return;
      const arrival = stretch.then((clusters) => {
        known[index] = clusters;
        waiting.delete(arrival);
      });
      // Whoever asked may have turned to a newer legend by then.
      keepPending(arrival);
      waiting.add(arrival);
    });
    // What is on the map already should stay there, not go and come back.
    if (former.length > 0) await waitAtMost(patience, Promise.all(waiting));
    for (;;) {
      const { size } = waiting;
      yield known.flat();
      if (size === 0) return;
      if (waiting.size === size) await Promise.race(waiting);
    }
  }

  private async findStretches(
    legendEntries: readonly LegendEntryModelBase[],
    former: Clusters,
    isWhole: boolean,
  ): Promise<Stretch[]> {
    const isVisible = await Promise.all(legendEntries.map((entry) => entry.isVisible()));
    const own = former.filter(({ crs }) => crs === this.crs);
    const byFirstEntry = new Map(own.map((cluster) => [cluster.getLegendEntries()[0], cluster]));
    const findKept = (start: number): CrsAwareCluster | undefined => {
      const cluster = byFirstEntry.get(legendEntries[start]);
      const members = cluster?.getLegendEntries() ?? [];
      return members.every((entry, at) => entry === legendEntries[start + at]) ? cluster : undefined;
    };
    const stretches: Stretch[] = [];
    for (let index = 0; index < legendEntries.length; ) {
      const kept = findKept(index);
      if (kept !== undefined) {
        stretches.push([kept]);
        index += kept.getLegendEntries().length;
        continue;
      }
      const start = index++;
      while (isVisible[index] === isVisible[start] && findKept(index) === undefined) index++;
      const entries = legendEntries.slice(start, index);
      if (isVisible[start]) stretches.push(...(await this.findRuns(entries)).map(this.group));
      else if (isWhole) stretches.push(this.groupInTurns(entries));
    }
    return stretches;
  }

  /** However many there are, the page has its turns in between. */
  private async groupInTurns(entries: readonly LegendEntryModelBase[]): Promise<Clusters> {
    let turnEnd = 0;
    for (const entry of entries) {
      if (performance.now() > turnEnd) {
        await nextTask();
        turnEnd = performance.now() + longestTurn;
      }
      // What cannot be read is told below.
      await this.inputs.clusterPropertiesFactory.create(entry).catch(() => {});
    }
    const runs = await this.findRuns(entries);
    return (await Promise.all(runs.map(this.group))).flat();
  }

  /** Entries that can share a layer as far as the configuration tells. */
  private async findRuns(entries: readonly LegendEntryModelBase[]): Promise<Member[][]> {
    const properties = await Promise.all(entries.map(this.readProperties));
    const runs: Member[][] = [[]];
    entries.forEach((entry, index) => {
      const own = properties[index]!;
      const run = runs.at(-1)!;
      if (run.length === 0 || sharesLayer(run[0]!.properties, own)) run.push({ entry, properties: own });
      else runs.push([{ entry, properties: own }]);
    });
    return runs.filter((run) => run.length > 0);
  }

  /** A layer that cannot be read, say because its dataset is missing, stands alone and tells why. */
  private readonly readProperties = async (entry: LegendEntryModelBase): Promise<Member['properties']> => {
    try {
      return await this.inputs.clusterPropertiesFactory.create(entry);
    } catch (error) {
      logger.error(`The layer ${entry.getId()} cannot be read`, error);
      return { ...unknownProperties, fault: errorText(error) };
    }
  };

  /** One cluster, unless the service cannot draw all of the layers in this coordinate system. */
  private readonly group = async (run: readonly Member[]): Promise<Clusters> => {
    const { serviceAsset } = run[0]!.properties;
    const [error, ...support] = await Promise.all([
      serviceAsset && this.isFailing(serviceAsset),
      ...run.map(({ properties }) => this.supportsCrs(properties)),
    ]);
    const alike: { readonly facts: LayerFacts; readonly entries: LegendEntryModelBase[] }[] = [];
    run.forEach(({ entry, properties }, index) => {
      const supportsCrs = support[index]!;
      const last = alike.at(-1);
      if (last?.facts.supportsCrs === supportsCrs) last.entries.push(entry);
      else alike.push({ facts: { ...properties, supportsCrs, error }, entries: [entry] });
    });
    return alike.map(({ facts, entries }) => new CrsAwareCluster(this.crs, facts, entries));
  };

  /** Asked once: a service that was found failing counts as failing from then on. */
  private async isFailing(service: ServiceRecord): Promise<boolean> {
    if (silentServices.includes(service.type)) return false;
    return this.failingServices.get(keyOfService(service), async () => {
      const error = await this.findServiceError(service);
      if (isAbsent(error)) return false;
      logger.warn(`The service ${service.id} does not work`, error);
      return true;
    });
  }

  private async findServiceError(service: ServiceRecord): Promise<unknown> {
    const detection = await this.detect(service).catch((error) => {
      logger.warn(`The service ${service.id} cannot be asked what it can do`, error);
    });
    try {
      const metadata = await detection?.detector.getServiceMetadata(detection.model);
      return (metadata as { readonly error?: unknown } | undefined)?.error;
    } catch (error) {
      return error;
    }
  }

  private async supportsCrs({ fsdAsset, serviceAsset }: ClusterProperties): Promise<boolean | null> {
    if (serviceAsset === null) return null;
    const isSupported = knownCrsSupport[serviceAsset.type];
    if (isSupported !== undefined) return isSupported(this.crs);
    try {
      return await this.crsSupport.get(`${keyOfService(serviceAsset)} ${keyOfLayer(fsdAsset)}`, async () => {
        const { detector, model } = await this.detect(serviceAsset);
        return detector.verifyIfLayerSupportsCrs(model, fsdAsset, this.crs);
      });
    } catch (error) {
      logger.warn(`A layer of the service ${serviceAsset.id} may not support ${this.crs.getCode()}`, error);
      return false;
    }
  }

  private detect(service: ServiceRecord): Promise<Detection> {
    return this.detections.get(keyOfService(service), async () => {
      const model = await this.inputs.modelManager.getModel('service', service);
      return { detector: this.inputs.capabilitiesDetectorFactory.create(service), model };
    });
  }
}
