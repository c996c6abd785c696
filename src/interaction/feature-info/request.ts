import { defer, mergeMap, toArray } from 'rxjs';
import type { Recordset } from '../../data';
import type { Feature, Point } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';
import type { FeatureInfoHelperData, FeatureMetadata, MapAdapter } from '../../map';
import type { DatasetModelBase } from '../../model/sources/composed-sources';
import { monikerOf, quoteMoniker } from '../../model/sources/source-kit';
import type { FoundFeatures } from './completion';
import { askedKindOf, type PreparatorInputs, prepareRecordset } from './recordset-preparators';

/** The query of one layer's source for one tap. */
export interface PreparedSource {
  readonly dataset: DatasetModelBase;
  readonly moniker: string;
  readonly recordset: Recordset;
}

/** What one source has answered. A failed one has no features. */
export interface FeatureInfoResult extends FoundFeatures {
  readonly success: boolean;
  readonly error?: unknown;
}

/** In the order of the layers. */
export type FeatureInfoResultsCollection = readonly FeatureInfoResult[];

const logger = getLogger('FeatureInfoRequest');

export class FeatureInfoRecordsetsProvider {
  constructor(
    private readonly map: { getMapAdapter(): Promise<Pick<MapAdapter, 'getFeatureInfoHelperDataAtPoint'>> },
    private readonly inputs: PreparatorInputs,
  ) {}

  /** The position may be in any CRS. A query that cannot be prepared fails when it is read, and no other with it. */
  readonly getFeatureInfoRecordsets = async (
    feature: Feature,
    position: Point,
    metadata?: FeatureMetadata,
  ): Promise<PreparedSource[]> => {
    checkThat(isObject(feature), 'feature has to be an object');
    checkThat(isObject(position), 'position has to be an object');
    const adapter = await this.map.getMapAdapter();
    const helperData = await adapter.getFeatureInfoHelperDataAtPoint(position, feature, metadata);
    const sources = helperData.map((data) =>
      this.prepare(data).catch(logFailure(logger, "Reading a layer's source")),
    );
    return (await Promise.all(sources)).flatMap((source) => source ?? []);
  };

  private async prepare(helperData: FeatureInfoHelperData): Promise<PreparedSource | undefined> {
    const kind = await askedKindOf(helperData.source);
    if (kind === null) return undefined;
    const getRecords = () =>
      defer(() => prepareRecordset(kind, helperData, this.inputs)).pipe(
        mergeMap((query) => query.getRecords()),
      );
    const moniker = await monikerOf(helperData.source);
    return { dataset: helperData.clusterDataset, moniker, recordset: { getRecords } };
  }
}

/** Milliseconds that silent sources get after the last answer, and in all. */
const grace = 5000;
const longestWait = 30_000;

/** Reads all sources side by side. Those that keep the others waiting count as failed, and their reading ends. */
export function readSources(
  sources: readonly PreparedSource[],
  lifetime: Lifetime,
): Promise<FeatureInfoResultsCollection> {
  return new Promise((resolve) => {
    const reading = lifetime.child();
    const results = new Map<PreparedSource, FeatureInfoResult>();
    const failure = ({ moniker, dataset }: PreparedSource, error: unknown): FeatureInfoResult => {
      logger.warn(`${quoteMoniker(moniker)} gives no feature information`, error);
      return { moniker, dataset, features: [], error, success: false };
    };
    const finish = () => {
      reading.end();
      const silence = () => new Error('ConnectionError: The service did not answer in time');
      resolve(sources.map((source) => results.get(source) ?? failure(source, silence())));
    };

    let cancelGrace = () => {};
    const settle = (source: PreparedSource, result: FeatureInfoResult) => {
      results.set(source, result);
      cancelGrace();
      const silent = sources.length - results.size;
      // While nothing has been found, several slow sources keep nobody from anything.
      const isAnyFound = [...results.values()].some(({ features }) => features.length > 0);
      if (silent === 0) finish();
      else if (silent === 1 || isAnyFound) cancelGrace = reading.timeout(finish, grace);
    };

    reading.timeout(finish, longestWait);
    for (const source of sources) {
      const { moniker, dataset, recordset } = source;
      const subscription = defer(() => recordset.getRecords())
        .pipe(toArray())
        .subscribe({
          next: (features) => settle(source, { moniker, dataset, features, success: true }),
          error: (error) => settle(source, failure(source, error)),
        });
      reading.add(() => subscription.unsubscribe());
    }
    if (sources.length === 0) finish();
  });
}
