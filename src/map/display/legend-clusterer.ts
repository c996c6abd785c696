import type { CrsBase } from '../../geo';
import { isAbsent, type PlainObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import { PromiseMemo } from '../../kernel/memoizator';
import { keepPending, waitAtMost } from '../../kernel/promises';
import { Turns } from '../../kernel/turns';
import type { ModelProvider } from '../../model/document/model-manager';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import type { ServiceModel } from '../../model/services/services';
import type { CapabilitiesDetectorBase } from '../../services';
import type { ClusterProperties, ClusterPropertiesFactory, ServiceRecord } from './cluster-properties';
import { CrsAwareCluster, type LayerFacts, sharesLayer } from './clusters';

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

/** Whether a layer can be drawn in the coordinate system. Null without a service. */
type CrsAnswer = boolean | null | 'unanswered';

type Clusters = readonly CrsAwareCluster[];

/** Clusters of neighbours in the legend: known ones, or such that wait for what a service can do. */
type Stretch = Clusters | Promise<Clusters>;

const logger = getLogger('LegendClusterer');
/** Milliseconds that a changed legend waits for services before the map shows what is known. */
const patience = 300;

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

/** Services that stand inline may have no id, or that of another. */
const keyOfService = (service: ServiceRecord): string =>
  isAbsent(service.id) ? JSON.stringify(service) : `${service.id} ${service.type} ${service.url}`;

/** What tells the layers of one service apart. */
const keyOfLayer = (fsdAsset: PlainObject): string =>
  JSON.stringify(fsdAsset, (key, value) =>
    key === 'service' || key === 'featureTypeMetadata' ? undefined : value,
  );

/**
 * Groups legend entries into what one layer can show, for one coordinate system. What a service has answered holds as
 * long as the clusterer lasts; a failure is no answer.
 */
export class LegendClusterer {
  private readonly detections = new PromiseMemo<string, Detection>();
  private readonly serviceChecks = new PromiseMemo<string, void>();
  private readonly crsSupport = new PromiseMemo<string, boolean>();
  /** Clusters whose service left a question open, with their members. */
  private readonly unanswered = new WeakMap<CrsAwareCluster, readonly Member[]>();
  /** Those of them whose service has answered since. */
  private readonly outdated = new WeakSet<CrsAwareCluster>();
  private readonly warnings = new Set<string>();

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

  /** Whether a service that left a question about the cluster open answers now. The next calculation replaces it then. */
  async askAgain(cluster: CrsAwareCluster): Promise<boolean> {
    const members = this.unanswered.get(cluster);
    if (members === undefined) return false;
    const clusters = await this.group(members);
    if (clusters.every((other) => this.unanswered.has(other))) return false;
    this.outdated.add(cluster);
    return true;
  }

  private async findStretches(
    legendEntries: readonly LegendEntryModelBase[],
    former: Clusters,
    isWhole: boolean,
  ): Promise<Stretch[]> {
    const isVisible = await Promise.all(legendEntries.map((entry) => entry.isVisible()));
    const own = former.filter((cluster) => cluster.crs === this.crs && !this.outdated.has(cluster));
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
    const turns = new Turns();
    await turns.next();
    for (const entry of entries) {
      if (turns.isOver()) await turns.next();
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
    const alike: { readonly answer: CrsAnswer; readonly members: Member[] }[] = [];
    run.forEach((member, index) => {
      const answer = support[index]!;
      const last = alike.at(-1);
      if (last?.answer === answer) last.members.push(member);
      else alike.push({ answer, members: [member] });
    });
    return alike.map(({ answer, members }) => {
      // A service that is down must not be told to the user as one that lacks the coordinate system.
      const supportsCrs = answer === 'unanswered' ? (error ? null : false) : answer;
      const entries = members.map(({ entry }) => entry);
      const cluster = new CrsAwareCluster(
        this.crs,
        { ...members[0]!.properties, supportsCrs, error },
        entries,
      );
      if (error || answer === 'unanswered') this.unanswered.set(cluster, members);
      return cluster;
    });
  };

  private async isFailing(service: ServiceRecord): Promise<boolean> {
    if (silentServices.includes(service.type)) return false;
    try {
      await this.serviceChecks.get(keyOfService(service), () => this.check(service));
      return false;
    } catch (error) {
      this.warnOnce(`The service ${service.id} does not work`, error);
      return true;
    }
  }

  private async check(service: ServiceRecord): Promise<void> {
    const detection = await this.detect(service).catch((error) => {
      this.warnOnce(`The service ${service.id} cannot be asked what it can do`, error);
    });
    const metadata = await detection?.detector.getServiceMetadata(detection.model);
    const error = (metadata as { readonly error?: unknown } | undefined)?.error;
    if (!isAbsent(error)) throw error;
  }

  private async supportsCrs({ fsdAsset, serviceAsset }: ClusterProperties): Promise<CrsAnswer> {
    if (serviceAsset === null) return null;
    const isSupported = knownCrsSupport[serviceAsset.type];
    if (isSupported !== undefined) return isSupported(this.crs);
    try {
      return await this.crsSupport.get(`${keyOfService(serviceAsset)} ${keyOfLayer(fsdAsset)}`, async () => {
        const { detector, model } = await this.detect(serviceAsset);
        return detector.verifyIfLayerSupportsCrs(model, fsdAsset, this.crs);
      });
    } catch (error) {
      this.warnOnce(`A layer of the service ${serviceAsset.id} may not support ${this.crs.getCode()}`, error);
      return 'unanswered';
    }
  }

  /** Failed questions are asked again and again. */
  private warnOnce(message: string, error: unknown): void {
    if (!this.warnings.has(message)) logger.warn(message, error);
    this.warnings.add(message);
  }

  private detect(service: ServiceRecord): Promise<Detection> {
    return this.detections.get(keyOfService(service), async () => {
      const model = await this.inputs.modelManager.getModel('service', service);
      return { detector: this.inputs.capabilitiesDetectorFactory.create(service), model };
    });
  }
}
