/*
 * Defines datasets and those feature sources that wrap, filter, join, merge or project other
 * sources. Most kinds come in two forms: one read from a record, whose references are turned into
 * models through the model manager, and one made in code from values, whose arguments are checked
 * at once. Where a kind has a moniker, it is built from the monikers of the sources beneath it, so
 * asking for one walks down the tree. Sources and some monikers are kept after the first answer.
 */
import { checkThat, isAbsent, isObject } from '../../kernel/checks';
import { isPromise } from '../../kernel/promises';
import { nullThenObject, objectOnly, recordWith } from '../argument-checks';
import type { FilterAsset } from '../filters/filter-tree';
import {
  field,
  id,
  type KindModel,
  kept,
  recordKind,
  references,
  requiredReference,
  requiredReferences,
  type Serialisable,
  storedType,
  type,
  valueModel,
} from '../kit';
import { type FeatureSourceModel, monikerOf } from './source-kit';

/** Datasets, and descriptions that are built from other descriptions. */

const source = requiredReference('featureSourceDescription');
/**
 * Keeping the list means that repeated questions give the very same models, so whatever those
 * models have kept themselves is not lost.
 */
const sources = requiredReferences('featureSourceDescription').kept();

/**
 * A dataset has no type in its record, so it is built by name and not found through a type lookup.
 */
export const Dataset = recordKind(
  'Dataset',
  { checks: nullThenObject(), form: 'fixed' },
  { id, description: field<string>(), sources },
);
export type DatasetModelBase = KindModel<typeof Dataset>;

/**
 * Only the outer shape is looked at. An empty array passes, and neither the elements nor the
 * outcome of a promise are examined.
 */
function checkSources(given: unknown): void {
  if (!Array.isArray(given) && !isPromise(given)) {
    throw new Error('InvalidArgument: Invalid sources provided.');
  }
}

/**
 * The listed names give the order of the constructor's arguments, and the checks receive them in
 * that same order.
 */
export const DatasetModel = valueModel('DatasetModel', Dataset, ['description', 'sources'], {
  checks: (description, given) => {
    // The description may be left out or still be on its way; an empty text is fine too.
    if (!isAbsent(description) && typeof description !== 'string' && !isPromise(description)) {
      throw new Error('InvalidArgument: Invalid description provided.');
    }
    // Null is tested first to get its own message. Undefined goes on to checkSources and is
    // reported as invalid.
    if (given === null) throw new Error('ArgumentNull: sources is null');
    checkSources(given);
  },
});

/**
 * Null and other unusable values get different messages. A promise is an object and passes, so
 * what it resolves to is not judged here.
 */
function checkGiven(name: string, value: unknown): void {
  if (value === null) throw new Error(`ArgumentNull: ${name} is null`);
  if (!isObject(value)) throw new Error(`InvalidArgument: Invalid ${name} provided.`);
}

/**
 * The little that a moniker function needs of its model, which lets several kinds use it without
 * naming their full model types.
 */
interface WithSource {
  getSource(): Promise<FeatureSourceModel>;
}

/** A source and a filter. The record holds the filter as it was given: a stored tree or a filter model. */
export const QueryFsd = recordKind(
  'QueryFsd',
  { type: 'query', checks: nullThenObject(), form: 'fixed' },
  { id, type, filter: field<FilterAsset | Serialisable<FilterAsset>>(), source },
  { getMoniker: kept(async (model: WithSource) => monikerOf(await model.getSource())) },
);

/**
 * The filter is checked before the source although it comes second, so when both are wrong the
 * error speaks of the filter.
 */
export const QueryFsdModel = valueModel('QueryFsdModel', QueryFsd, ['source', 'filter'], {
  checks: (given, filter) => {
    checkGiven('filter', filter);
    checkGiven('source', given);
  },
});

/** What a WMS draws at one pixel of a view. Its source is a query whose filter holds the view's box. */
export const WmsFeatureFsd = recordKind(
  'WmsFeatureFsd',
  { type: 'wmsFeature', checks: nullThenObject(), form: 'fixed' },
  { id, type, x: field<number>(), y: field<number>(), queryLayers: field<string[]>(), source },
);

export const WmsFeatureFsdModel = valueModel(
  'WmsFeatureFsdModel',
  WmsFeatureFsd,
  ['x', 'y', 'queryLayers', 'source'],
  {
    checks: (x, y, queryLayers, given) => {
      // Pairing each value with its name lets one loop produce a message for either coordinate.
      for (const [name, pixel] of Object.entries({ x, y })) {
        // Zero, negative and fractional numbers pass, and so does a promise; NaN is a number to
        // typeof and needs its own test.
        checkThat(
          isPromise(pixel) || (typeof pixel === 'number' && !Number.isNaN(pixel)),
          `Invalid ${name} provided`,
        );
      }
      checkThat(isPromise(queryLayers) || Array.isArray(queryLayers), 'Invalid queryLayer provided');
      checkThat(isObject(given), 'Invalid source provided');
    },
  },
);

/**
 * The moniker depends on the source alone. Two join sources over {n}a are both called
 * joinSource_{n}a, whatever their join attribute or aliases.
 */
export const JoinSource = recordKind(
  'JoinSource',
  { type: 'joinSource', checks: objectOnly('.'), keepsForm: true },
  { id, type, aliases: field<Record<string, string>>(), source, joinAttribute: field<string>() },
  { getMoniker: kept(async (model: WithSource) => `joinSource_${await monikerOf(await model.getSource())}`) },
);
export type JoinSourceModel = KindModel<typeof JoinSource>;

/**
 * Each side of a join is a join source, which brings its own attribute, and not a bare feature
 * source.
 */
const joinSource = requiredReference('joinSource');

export const JoinFsd = recordKind(
  'JoinFsd',
  { type: 'join', checks: objectOnly('.'), keepsForm: true },
  { id, type, leftSource: joinSource, rightSource: joinSource },
  {
    getMoniker: kept(
      async (model: {
        getLeftSource(): Promise<JoinSourceModel>;
        getRightSource(): Promise<JoinSourceModel>;
      }): Promise<string> => {
        // Both sides are loaded at the same time, and so are their monikers. Promise.all keeps the
        // order of its input, so left stays left.
        const sides = await Promise.all([model.getLeftSource(), model.getRightSource()]);
        const [left, right] = await Promise.all(sides.map(monikerOf));
        // The sides are not sorted, since a join with its sides swapped is another join. Over the
        // sources {n}a and {n}b this gives join_joinSource_{n}a_joinSource_{n}b.
        return `join_${left}_${right}`;
      },
    ),
  },
);

/**
 * This kind has no getMoniker at all, so callers can tell by the method's absence that a union
 * cannot be identified this way.
 */
export const UnionFsd = recordKind(
  'UnionFsd',
  { type: 'union', checks: nullThenObject(), form: 'fixed' },
  { id, type: storedType, sources },
);

export const MergeFsd = recordKind(
  'MergeFsd',
  { type: 'merge', checks: nullThenObject(), keepsForm: true },
  { id, type, sources: references('featureSourceDescription').kept() },
  {
    getMoniker: async (model: { getSources(): Promise<readonly FeatureSourceModel[]> }): Promise<string> => {
      const monikers = await Promise.all((await model.getSources()).map(monikerOf));
      // A merge of one source is the same as that source and shares its moniker.
      if (monikers.length === 1) return monikers[0]!;
      // Sorting makes the order of the sources irrelevant: b and a give merge-{{n}a}-{{n}b}, just
      // as a and b do. It reorders the fresh array of monikers, not the kept list of sources. The
      // braces mark where each moniker ends.
      const inBraces = monikers.sort().map((moniker) => `{${moniker}}`);
      // Without sources nothing follows the hyphen, and the moniker is merge- alone.
      return `merge-${inBraces.join('-')}`;
    },
  },
);

/**
 * Null has no message of its own here, unlike in DatasetModel; it is reported as invalid sources.
 */
export const MergeFsdModel = valueModel('MergeFsdModel', MergeFsd, ['sources'], { checks: checkSources });

/** A field of a source and the name under which a projection shows it. */
export interface FieldAlias {
  readonly name: string;
  readonly alias: string;
}

/**
 * The type is hidden, so written rules do not contain it. They are stored inside a projection,
 * where the reference already says what they are.
 */
export const ProjectionRulesFsd = recordKind(
  'ProjectionRulesFsd',
  { type: 'projectionRules', checks: nullThenObject(), form: 'fixed' },
  {
    id,
    /** "allAliased" keeps the aliased fields alone, anything else keeps all. */
    includeFields: field<string>().as('includeFields'),
    aliases: field<FieldAlias[]>(),
    type: type.hidden(),
  },
);

interface ProjectionRule {
  readonly includeFields?: string;
  readonly aliases?: FieldAlias[];
}

/**
 * This base takes the two members as separate arguments; the class below adapts it to a single
 * rule.
 */
const RulesOfValues = valueModel('ProjectionRulesFsdModel', ProjectionRulesFsd, ['includeFields', 'aliases']);

export class ProjectionRulesFsdModel extends RulesOfValues {
  /**
   * The rule may be a promise, in which case the model exists before the rule does.
   */
  constructor(projectionRule: ProjectionRule | Promise<ProjectionRule>) {
    checkGiven('projectionRule', projectionRule);
    // Awaiting works for a plain rule and a promised one alike, so both take the same path.
    const read = async <K extends keyof ProjectionRule>(key: K) => (await projectionRule)[key];
    // Each member becomes a promise of its own, and a rejected rule rejects both. They have to be
    // prepared before super, which needs them as arguments.
    const [includeFields, aliases] = [read('includeFields'), read('aliases')];
    // Whoever asks for a member hears of a failed rule; until then nobody does.
    Promise.allSettled([includeFields, aliases]);
    super(includeFields, aliases);
  }
}

export const SchemaProjectionFsd = recordKind(
  'SchemaProjectionFsd',
  { type: 'schemaProjection', checks: nullThenObject(), form: 'fixed' },
  {
    id,
    type,
    projectionRule: requiredReference('projectionRules').as('getProjectionRules'),
    source,
  },
);

/**
 * The messages speak of projectionRules, while the record and the argument list use
 * projectionRule.
 */
export const SchemaProjectionFsdModel = valueModel(
  'SchemaProjectionFsdModel',
  SchemaProjectionFsd,
  ['source', 'projectionRule'],
  {
    checks: (given, projectionRules) => {
      checkGiven('source', given);
      checkGiven('projectionRules', projectionRules);
    },
  },
);

/** A source whose features refer to files; the files' metadata come on top of the source's. */
export const BlobFsd = recordKind(
  'BlobFsd',
  { type: 'blob', checks: recordWith(), keepsForm: true },
  {
    id,
    type,
    featureTypeMetadata: requiredReference('readWriteFeatureTypeMetadata'),
    source,
    name: field<string>(),
  },
  {
    // The name is part of the identity, so one source wrapped under two names has two monikers.
    // With the name files over {n}a the result is files-{n}a.
    getMoniker: async (model: WithSource & { getName(): Promise<string | undefined> }): Promise<string> => {
      const moniker = await monikerOf(await model.getSource());
      return `${await model.getName()}-${moniker}`;
    },
  },
);
