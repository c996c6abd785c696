/*
 * Answers scripts that search features, change the selection or switch the way of selecting. Each
 * call is declared as an operation whose `check` throws on a bad configuration and whose `run`
 * counts on that check having passed. What a search finds goes through the GeoJSON output that the
 * caller hands in. Calls that read or change the selection share one queue, so they take effect in
 * the order in which they were made.
 */
import { FeatureReference } from '../../data';
import type { Feature } from '../../geo';
import { checkThat, isObject, isPlainObject } from '../../kernel/checks';
import { ownAtPath } from '../../kernel/objects';
import { SerialQueue } from '../../kernel/queues';
import type { FeaturePredicate } from '../../map';
import type {
  FeatureClassConfig,
  FeatureFilterConfig,
  FeatureIdsConfig,
  FeaturesApi,
  SelectedFeaturesApi,
  SelectionApi,
} from '../contract/features';
import type { GeoJsonOutput } from '../geojson-output';
import type { ApiRooms, ApiSharedParts } from '../inputs';
import { createMember } from '../members';
import { atOnce, createOperations } from '../operations';
import { checkFormOfFeatureClassId } from './feature-class-id';

type Filter = FeatureFilterConfig['filter'];

/**
 * Inherited names do not count, while an own name with the value undefined does. `isObject` goes
 * first because `Object.hasOwn` throws on null and undefined.
 */
const hasOwn = (value: unknown, ...names: string[]): boolean =>
  isObject(value) && names.every((name) => Object.hasOwn(value, name));

/** @param other what the configuration must have beside the feature class */
function checkConfig(config: FeatureClassConfig, other?: 'filter' | 'featureIds'): void {
  checkThat(
    isPlainObject(config) && hasOwn(config, 'featureClassId', ...(other ? [other] : [])),
    `config has to be an object with featureClassId ${other ? `and ${other} properties` : 'property'}`,
  );
  checkThat(typeof config.featureClassId === 'string', 'featureClassId has to be a string');
}

/**
 * Stricter than `checkConfig`, which the searches of the map use: 'houses' passes there but fails
 * here for want of a {namespace}. The empty string is refused before the form is tested, so it
 * gets a message of its own.
 */
function checkSelectionConfig(config: FeatureClassConfig, other?: 'filter' | 'featureIds'): void {
  checkConfig(config, other);
  checkThat(config.featureClassId !== '', 'featureClassId has to be a string');
  checkFormOfFeatureClassId(config.featureClassId);
}

function checkIdsConfig(config: FeatureIdsConfig): void {
  checkSelectionConfig(config, 'featureIds');
  checkThat(Array.isArray(config.featureIds), 'featureIds has to be an array');
  // Must follow the array check, since `every` is called on the value. An empty list passes.
  checkThat(
    config.featureIds.every((id) => typeof id === 'string'),
    'featureIds has to be an array with string elements',
  );
}

const filterRule = 'filter must be an object with operator and operands properties';

/**
 * The first operand of a kind counts and later ones are ignored. Null entries are skipped, and
 * with no match the answer is undefined, which the type checks of `checkComparison` then refuse.
 */
const operandOf = ({ operands }: Filter, kind: 'valueReference' | 'literal') =>
  operands.find((operand) => operand?.operator === kind)?.value;

function checkComparison(filter: Filter, operandsRule: string): void {
  checkThat(filter.operator === 'propertyIsEqualTo', 'filter must have propertyIsEqualTo operator');
  // Has to come before the two checks below, because `operandOf` calls `find` on the operands.
  checkThat(Array.isArray(filter.operands), operandsRule);
  checkThat(
    typeof operandOf(filter, 'valueReference') === 'string',
    'filter operands must have operator valueReference',
  );
  checkThat(
    ['string', 'number'].includes(typeof operandOf(filter, 'literal')),
    'filter operands must have operator literal',
  );
}

/**
 * Both operands are read once, before the search, so a script that changes its filter later does
 * not alter a search under way. The comparison is strict: 5 does not match '5'.
 */
function toPredicate(filter: Filter): FeaturePredicate {
  const name = operandOf(filter, 'valueReference') as string;
  const literal = operandOf(filter, 'literal');
  // Brackets become dots and a leading dot is dropped: 'owner.phones[0]' gives 'owner.phones.0',
  // and '["owner"].phones.0' gives the same. A quote after the opening bracket has to be closed by
  // the same quote.
  const path = name.replace(/\[(["']?)(.*?)\1\]/g, '.$2').replace(/^\./, '');
  return (feature) => {
    const properties = feature.getProperties();
    // A property whose key is the whole name wins over the path: with { 'a.b': 2, a: { b: 1 } }
    // the name 'a.b' compares 2. The path is tried only where there is no such key.
    return (Object.hasOwn(properties, name) ? properties[name] : ownAtPath(properties, path)) === literal;
  };
}

type Finder = (featureClassId: string, predicate?: FeaturePredicate) => Promise<Feature[]>;

/**
 * Chains a search and its conversion. If either fails, the promise of the answer is rejected.
 */
const answering =
  (find: Finder, toGeoJson: GeoJsonOutput) =>
  async (...question: Parameters<Finder>) => ({ features: await toGeoJson(await find(...question)) });

export function createFeaturesApi(
  { map, lifetime }: Pick<ApiRooms, 'map' | 'lifetime'>,
  toGeoJson: GeoJsonOutput,
): FeaturesApi {
  const operation = createOperations('Features', lifetime, atOnce);
  // The context is asked for at each search, not once when the API is created.
  const find = answering(
    async (...question) => (await map.getContext()).featuresProvider.filterFeaturesByPredicate(...question),
    toGeoJson,
  );

  return createMember('Features', {
    findAll: operation({
      takes: 1,
      check: (config) => checkConfig(config),
      run: ({ featureClassId }: FeatureClassConfig) => find(featureClassId),
    }),

    findByFilter: operation({
      takes: 1,
      check(config) {
        checkConfig(config, 'filter');
        checkThat(isObject(config.filter), filterRule);
        checkComparison(config.filter, 'filter operands property must be an array');
      },
      run: ({ featureClassId, filter }: FeatureFilterConfig) => find(featureClassId, toPredicate(filter)),
    }),
  });
}

/**
 * Keeps the order of the ids, and an id given twice gives two references.
 */
const toReferences = ({ featureClassId, featureIds }: FeatureIdsConfig): FeatureReference[] =>
  featureIds.map((id) => new FeatureReference(id, featureClassId));

export function createSelectedFeaturesApi(
  { lifetime }: Pick<ApiRooms, 'lifetime'>,
  { featureSelectionController }: Pick<ApiSharedParts, 'featureSelectionController'>,
  toGeoJson: GeoJsonOutput,
): SelectedFeaturesApi {
  const operation = createOperations('SelectedFeatures', lifetime, atOnce);
  // These are called without the controller in front of them, so they must not depend on `this`.
  const { select, unselect, clear, getFeatures } = featureSelectionController;
  /** Selecting takes more steps than unselecting, which would overtake it. None of them waits for a service. */
  const turns = new SerialQueue();
  // Only the reading of the selection takes a turn. The conversion to GeoJSON runs after it and
  // does not hold up later changes.
  const find = answering((...question) => turns.run(() => getFeatures(...question)), toGeoJson);
  const changing = (change: typeof select) =>
    operation({
      takes: 1,
      check: checkIdsConfig,
      checkByThrowing: toReferences,
      run(config: FeatureIdsConfig) {
        // Made before the wait in the queue, so a script that changes its list of ids meanwhile
        // does not change what this call does.
        const references = toReferences(config);
        return turns.run(() => change(references));
      },
    });

  return createMember('SelectedFeatures', {
    add: changing(select),
    remove: changing(unselect),
    clear: operation({ takes: 0, run: () => turns.run(clear) }),

    findAll: operation({
      takes: 1,
      check: (config) => checkSelectionConfig(config),
      run: ({ featureClassId }: FeatureClassConfig) => find(featureClassId),
    }),

    findByFilter: operation({
      takes: 1,
      check(config) {
        checkSelectionConfig(config, 'filter');
        checkThat(hasOwn(config.filter, 'operator', 'operands'), filterRule);
        checkComparison(config.filter, 'operands property must be an array');
      },
      run: ({ featureClassId, filter }: FeatureFilterConfig) => find(featureClassId, toPredicate(filter)),
    }),
  });
}

/**
 * Starting and ending switch the mode of the application, while `setType` reaches only the
 * controller of the selection mode. Setting a type therefore does not itself ask for the
 * application's 'selection' mode.
 */
export function createSelectionApi({ modes, lifetime }: Pick<ApiRooms, 'modes' | 'lifetime'>): SelectionApi {
  const operation = createOperations('Selection', lifetime, atOnce);
  const { applicationModeController, selectionModeController } = modes;

  return createMember('Selection', {
    start: operation({ takes: 0, run: () => applicationModeController.setMode('selection') }),
    end: operation({ takes: 0, run: () => applicationModeController.setMode('map') }),

    setType: operation({
      takes: 1,
      check(config) {
        // From here each check relies on the ones before it, so the first broken rule decides the
        // message: an empty type is reported as empty, not as unsupported.
        checkThat(isPlainObject(config), 'config has to be an object');
        checkThat(hasOwn(config, 'type'), 'config has to be an object with type property');
        checkThat(typeof config.type === 'string', 'type has to be a string');
        checkThat(config.type !== '', 'type has to be a non-empty string');
        checkThat(['point', 'polygon'].includes(config.type), 'Only point and polygon types are supported');
      },
      run: ({ type }: { type: string }) => selectionModeController.setMode(type),
    }),
  });
}
