import type { CrsBase } from '../geo';
import { isAbsent, type PlainObject } from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import { PromiseMemo } from '../kernel/memoizator';
import type { ModelProvider } from '../kernel/model-manager';
import type { LegendEntryModelBase } from '../model/legends';
import type { ServiceModel } from '../model/services';
import type { CapabilitiesDetectorBase } from '../services';
import type { ClusterPropertiesFactory, ServiceRecord } from './cluster-properties';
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

const logger = getLogger('LegendClusterer');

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
  private readonly failingServices = new PromiseMemo<string | undefined, boolean>();
  private readonly crsSupport = new PromiseMemo<string, boolean>();

  constructor(
    private readonly crs: CrsBase,
    private readonly inputs: ClusteringInputs,
  ) {}

  /**
   * The clusters of the legend, in its order. Former ones whose entries still stand together are kept as they are; only
   * the stretches between them are grouped.
   */
  readonly calculateClusters = async (
    legendEntries: readonly LegendEntryModelBase[],
    former: readonly CrsAwareCluster[] = [],
  ): Promise<CrsAwareCluster[]> => {
    const own = former.filter(({ crs }) => crs === this.crs);
    const byFirstEntry = new Map(own.map((cluster) => [cluster.getLegendEntries()[0], cluster]));
    const parts: (readonly CrsAwareCluster[] | Promise<readonly CrsAwareCluster[]>)[] = [];
    let stretch: LegendEntryModelBase[] = [];
    const endStretch = (): void => {
      if (stretch.length > 0) parts.push(this.group(stretch));
      stretch = [];
    };
    for (let index = 0; index < legendEntries.length; ) {
      const cluster = byFirstEntry.get(legendEntries[index]);
      const members = cluster?.getLegendEntries() ?? [];
      if (cluster !== undefined && members.every((entry, at) => entry === legendEntries[index + at])) {
        endStretch();
        parts.push([cluster]);
        index += members.length;
      } else {
        stretch.push(legendEntries[index++]!);
      }
    }
    endStretch();
    return (await Promise.all(parts)).flat();
  };

  private async group(legendEntries: readonly LegendEntryModelBase[]): Promise<CrsAwareCluster[]> {
    const facts = await Promise.all(legendEntries.map(this.findFacts));
    const runs: { readonly first: LayerFacts; readonly entries: LegendEntryModelBase[] }[] = [];
    legendEntries.forEach((entry, index) => {
      const last = runs.at(-1);
      if (last !== undefined && sharesLayer(last.first, facts[index]!)) last.entries.push(entry);
      else runs.push({ first: facts[index]!, entries: [entry] });
    });
    return runs.map(({ first, entries }) => new CrsAwareCluster(this.crs, first, entries));
  }

  private readonly findFacts = async (entry: LegendEntryModelBase): Promise<LayerFacts> => {
    const properties = await this.inputs.clusterPropertiesFactory.create(entry);
    const { fsdAsset, serviceAsset } = properties;
    if (serviceAsset === null) return { ...properties, supportsCrs: null, error: null };
    const [supportsCrs, error] = await Promise.all([
      this.supportsCrs(fsdAsset, serviceAsset),
      this.isFailing(serviceAsset),
    ]);
    return { ...properties, supportsCrs, error };
  };

  /** Asked once: a service that was found failing counts as failing from then on. */
  private async isFailing(service: ServiceRecord): Promise<boolean> {
    if (silentServices.includes(service.type)) return false;
    return this.failingServices.get(service.id, async () => {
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

  private async supportsCrs(fsdAsset: PlainObject, service: ServiceRecord): Promise<boolean> {
    const isSupported = knownCrsSupport[service.type];
    if (isSupported !== undefined) return isSupported(this.crs);
    try {
      return await this.crsSupport.get(`${service.id} ${keyOfLayer(fsdAsset)}`, async () => {
        const { detector, model } = await this.detect(service);
        return detector.verifyIfLayerSupportsCrs(model, fsdAsset, this.crs);
      });
    } catch (error) {
      logger.warn(`A layer of the service ${service.id} may not support ${this.crs.getCode()}`, error);
      return false;
    }
  }

  private async detect(
    service: ServiceRecord,
  ): Promise<{ detector: CapabilitiesSource; model: ServiceModel }> {
    const model = (await this.inputs.modelManager.getModel('service', service)) as ServiceModel;
    return { detector: this.inputs.capabilitiesDetectorFactory.create(service), model };
  }
}
