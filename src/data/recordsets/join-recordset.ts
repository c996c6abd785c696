/*
 * Joins two WFS feature types on the client so that each left feature yields exactly one joined
 * feature, with or without a partner. One subscription to getRecords reads the whole left side,
 * sends its distinct join values to the right side in chunks, and pairs the answers in memory by
 * value. The creator supplies the reading function, which turns a query into one complete array
 * through the plain WFS recordset. Nothing is emitted until the left read and all right reads have
 * ended, and an error in one of them fails the stream.
 */
import { defaultIfEmpty, defer, forkJoin, mergeAll, mergeMap, type Observable, toArray } from 'rxjs';
import { Feature, type Properties } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { objectsMerger } from '../../kernel/objects';
import { Turns } from '../../kernel/turns';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { DescriptionAsset, FilterConverter, QueryOptions } from '../../services';
import { idOf } from '../changes/base-set';
import { ChangeRelay } from './change-emitters';
import { aliasOf, asJoinValue, findJoin, type JoinSide, joinWfsIdParser, rightIdStub } from './join';
import type { ChangeEmitter, Recordset, RecordsetCreator } from './recordset';

const logger = getLogger('WfsJoinRecordset');

/** Bounds the filter of one request. */
const valuesPerRequest = 100;

type ReadAll = (query: DescriptionAsset, options: QueryOptions) => Observable<Feature[]>;
type Comparisons = Pick<FilterConverter, 'createPropertyIsEqualToFilter'>;

/** Services are not asked to join: the left features are read, then the right ones that their values name. */
export class WfsJoinRecordset extends ChangeRelay implements Recordset {
  private readonly left: JoinSide;
  private readonly right: JoinSide;
  private readonly leftQuery: DescriptionAsset;

  constructor(
    description: DescriptionAsset,
    private readonly filterConverter: Comparisons,
    private readonly readAll: ReadAll,
    private readonly options: QueryOptions,
    changeEmitters: readonly ChangeEmitter[] = [],
  ) {
    super(changeEmitters);
    // A description without a join, or with a side that lacks its source or joinAttribute, throws
    // here, so the recordset is never built half configured.
    ({ left: this.left, right: this.right } = findJoin(description));
    this.leftQuery = leftQueryOf(description);
  }

  /** In the order of the left features, once all partners are there. */
  readonly getRecords = (): Observable<Feature> =>
    this.readAll(this.leftQuery, this.options).pipe(
      mergeMap((lefts) =>
        this.readPartners(lefts).pipe(mergeMap((rights) => this.join(lefts, rights.flat()))),
      ),
      mergeAll(),
    );

  private readPartners(lefts: readonly Feature[]): Observable<Feature[][]> {
    // Features without a usable value add nothing, and the Set keeps one copy of each key: land 48
    // and land '48' both become '48' and are asked for once.
    const values = [...new Set(lefts.flatMap((feature) => joinValueOf(feature, this.left) ?? []))];
    // 250 values make ceil(250 / 100) = 3 reads, of 100, 100 and 50 values; no values make no read
    // at all.
    const reads = Array.from({ length: Math.ceil(values.length / valuesPerRequest) }, (_, index) => {
      const chunk = values.slice(index * valuesPerRequest, (index + 1) * valuesPerRequest);
      return this.readAll(this.rightQueryOf(chunk), rightOptionsOf(this.options, index));
    });
    // forkJoin completes without emitting when it is given no reads. The default empty list keeps
    // the stream going, so left features without values still reach join. Otherwise it waits for
    // all reads and keeps their order, which decides who counts as the first partner.
    return forkJoin(reads).pipe(defaultIfEmpty([]));
  }

  private rightQueryOf(values: readonly string[]): DescriptionAsset {
    const { id, source, joinAttribute: valueReference } = this.right;
    const comparisons = values.map((literal) =>
      this.filterConverter.createPropertyIsEqualToFilter({ valueReference, literal }),
    );
    return { type: 'query', id, source, filter: combined('or', comparisons) };
  }

  private async join(lefts: readonly Feature[], rights: readonly Feature[]): Promise<Feature[]> {
    const partners = partnersByValue(rights, this.right);
    const joined: Feature[] = [];
    const turns = new Turns();
    for (const feature of lefts) {
      // A left feature without a value looks up undefined, which partnersByValue never stores, so
      // it gets no partner.
      const partner = partners.get(joinValueOf(feature, this.left));
      if (partner?.hasRivals)
        logger.warn('IllegalState: Join feature parent cannot have more than one child');
      const own = renamedProperties(feature, this.left);
      const id = joinWfsIdParser.create(idOf(feature), partner?.id ?? rightIdStub);
      // The feature's own properties win over a partner's of the same name after renaming: size 1
      // on the left hides size 2 on the right.
      joined.push(
        new Feature(feature.getGeometry(), partner ? objectsMerger(partner.properties, own) : own, id),
      );
      if (turns.isOver()) await turns.next();
    }
    return joined;
  }
}

const joinValueOf = (feature: Feature, side: JoinSide): string | undefined =>
  asJoinValue(feature.getProperties()[side.joinAttribute]);

/**
 * A name without an alias stays as it is. If two attributes end up with one name, the later entry
 * replaces the earlier.
 */
const renamedProperties = (feature: Feature, side: JoinSide): Properties =>
  Object.fromEntries(
    Object.entries(feature.getProperties()).map(([name, value]) => [aliasOf(side, name), value]),
  );

interface Partner {
  readonly id: string;
  readonly properties: Properties;
  /** Later records have the same value. */
  hasRivals: boolean;
}

function partnersByValue(rights: readonly Feature[], side: JoinSide): Map<string | undefined, Partner> {
  const partners = new Map<string | undefined, Partner>();
  for (const feature of rights) {
    const value = joinValueOf(feature, side);
    if (value === undefined) continue;
    const id = idOf(feature);
    const first = partners.get(value);
    // The first record with a value stays its partner. Meeting the same id again is no rivalry;
    // only a different id sets the flag, and it then stays set.
    if (first) first.hasRivals ||= first.id !== id;
    else partners.set(value, { id, properties: renamedProperties(feature, side), hasRivals: false });
  }
  return partners;
}

const combined = (operator: 'and' | 'or', operands: readonly FilterAsset[]): FilterAsset =>
  operands.length === 1 ? operands[0]! : { operator, operands };

/** The left feature type under the filters of all queries on the way to it. */
function leftQueryOf(description: DescriptionAsset): DescriptionAsset {
  // The walk goes from the outside in, through source or, at the join itself, through leftSource.
  // A query 'view' over a join whose left side is a query 'left' gives the filters [view, left],
  // and the last level reached becomes the source.
  const filters: FilterAsset[] = [];
  let source = description;
  for (
    let level: DescriptionAsset | undefined = description;
    level;
    level = level.source ?? level.leftSource
  ) {
    if (level.filter) filters.push(level.filter);
    source = level;
  }
  return { type: 'query', id: description.id, source, filter: combined('and', filters) };
}

/** Reads with one client id would supersede each other, and a limit would cut partners off. Their places aren't used. */
const rightOptionsOf = (
  { clientId, wfs: _limit, ...options }: QueryOptions,
  index: number,
): QueryOptions => ({
  ...options,
  omitGeometryTransformation: true,
  clientId: clientId && `${clientId}/right/${index}`,
});

export const WfsJoinRecordsetCreator =
  (wfsRecordsetCreator: RecordsetCreator, filterConverter: Comparisons): RecordsetCreator =>
  (description, factory, options, changeEmitters) => {
    checkThat(isObject(options), 'Options are not an object');
    // Creation waits for the subscription, and the async function turns a throwing creator into an
    // error of the stream. toArray emits one array even for no features, which forkJoin needs to
    // emit at all.
    const readAll: ReadAll = (query, queryOptions) =>
      defer(async () => wfsRecordsetCreator(query, factory, queryOptions, changeEmitters)).pipe(
        mergeMap((recordset) => recordset.getRecords()),
        toArray(),
      );
    return new WfsJoinRecordset(description, filterConverter, readAll, options, changeEmitters);
  };
