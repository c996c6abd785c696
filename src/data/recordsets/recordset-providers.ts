/*
 * Wraps the recordset manager for callers that hold a dataset or a single source instead of a
 * finished description. The search provider resolves the source and coordinate system first, the
 * filter factory puts a new query around a fixed source, and the decorator passes the result of
 * another provider through a factory of wrappers.
 */
import type { CRSManager, CrsRequest } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import { IdGen } from '../../kernel/ids';
import { getLogger } from '../../kernel/logging';
import type { Pending } from '../../kernel/promises';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { type DatasetModelBase, QueryFsdModel } from '../../model/sources/composed-sources';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import type { QueryOptions } from '../../services';
import type { Recordset } from './recordset';
import type { RecordsetManager } from './recordset-manager';

/** Shorter ways to a recordset: for a search, and for a layer. */

const logger = getLogger('SearchRecordsetProvider');

/** Reads the first source of a dataset that a search or a query has made. */
export class SearchRecordsetProvider {
  constructor(
    private readonly crsManager: Pick<CRSManager, 'getCRS'>,
    private readonly recordsetManager: Pick<RecordsetManager, 'getRecordset'>,
  ) {}

  readonly getRecordset = async (
    dataset: Pending<Pick<DatasetModelBase, 'getSources'>>,
    format: string,
    maxFeatures?: number,
    crsCode?: CrsRequest,
  ): Promise<Recordset> => {
    // Further sources of the dataset are ignored, and a dataset without one is rejected.
    const [source] = await (await dataset).getSources();
    checkThat(source !== undefined, 'dataset must have a source');
    if (crsCode === undefined) logger.warn('crsCode not defined. Default WGS:84 will be used');
    const crs = await this.crsManager.getCRS(crsCode ?? 'WGS:84');
    // The limit is given twice, as a general option and among those for WFS; both are undefined
    // when the caller sets none.
    return this.recordsetManager.getRecordset(source, { format, crs, maxFeatures, wfs: { maxFeatures } });
  };
}

/** Reads one source through any filter. All its reads have one client id, so a newer one supersedes an older one. */
export class RecordsetByFilterFactory {
  private readonly options: QueryOptions;

  constructor(
    private readonly fsd: FeatureSourceModel,
    private readonly recordsetManager: Pick<RecordsetManager, 'getRecordset'>,
    options: QueryOptions = {},
  ) {
    checkThat(isObject(fsd), 'fsd must be provided');
    // Placed after the spread, the new id replaces a client id given by the caller. Two factories
    // over the same source therefore don't supersede each other's reads.
    this.options = { ...options, clientId: IdGen() };
  }

  readonly create = async (filter: FilterAsset): Promise<Recordset> => {
    checkThat(isObject(filter), 'filter must be provided');
    // The source itself stays unchanged; each call wraps it in a new query, so filters of earlier
    // calls don't add up.
    return this.recordsetManager.getRecordset(new QueryFsdModel(this.fsd, filter), this.options);
  };
}

export interface RecordsetDecoratorFactory {
  create(recordset: Recordset): Recordset;
}

/**
 * Args carries over the parameters of the wrapped provider, so the decorated one is called in the
 * same way.
 */
export class RecordsetProviderDecorator<Args extends unknown[]> {
  constructor(
    private readonly recordsetProvider: { getRecordset(...args: Args): Promise<Recordset> },
    private readonly recordsetDecoratorFactory: RecordsetDecoratorFactory,
  ) {}

  readonly getRecordset = async (...args: Args): Promise<Recordset> =>
    this.recordsetDecoratorFactory.create(await this.recordsetProvider.getRecordset(...args));
}
