/*
 * Describes the styles of a legend entry as kinds read from records, some paired with a class that
 * code fills with values. A style that contains others resolves them through the model manager on
 * the first call of the getter and keeps the result. An absent nested record is read as an empty
 * one, so callers get a model with defaults instead of null. The value classes reach the same
 * result by making default child models in their constructors.
 */
import { checkIfIsObject, checkIfIsObjectWithMethods, isObject } from '../../kernel/checks';
import type { FactoryPattern } from '../../kernel/factories';
import { nullThenObject, objectOnly } from '../argument-checks';
import { field, id, type KindModel, recordKind, referenceOrEmpty, type, valueModel } from '../kit';
import { FeatureStyleModel } from './vector-styles';

/** How a legend entry's layer is shown on the map and pictured in the legend. */

const checks = nullThenObject();

export const LegendEntryImageStyle = recordKind(
  'LegendEntryImageStyle',
  { checks },
  {
    id,
    format: field('image/png'),
    transparent: field(true),
    singleTile: field<boolean>(),
    styleName: field<string>(),
    styleParameters: field<object>(),
    backgroundColor: field<string>(),
  },
);

/**
 * The defaults are repeated because a model built from values bypasses those of the fields above.
 * As backgroundColor is not among the arguments, its index is -1 and getBackgroundColor resolves
 * to undefined.
 */
export const LegendEntryImageStyleModel = valueModel(
  'LegendEntryImageStyleModel',
  LegendEntryImageStyle,
  ['format', 'transparent', 'singleTile', 'styleName', 'styleParameters'],
  { defaults: { format: () => 'image/png', transparent: () => true } },
);

export const LegendEntryFeatureInfoStyle = recordKind(
  'LegendEntryFeatureInfoStyle',
  {
    // The model manager is required at construction, although neither member resolves a reference.
    checks: (asset, modelManager) => {
      checkIfIsObject('asset', asset);
      checkIfIsObjectWithMethods('modelManager', modelManager, ['getModel']);
    },
  },
  { format: field<string>(), id },
);

/**
 * The checks of the record class do not run here, so no model manager is needed; without an
 * argument getFormat resolves to undefined.
 */
export const LegendEntryFeatureInfoStyleModel = valueModel(
  'LegendEntryFeatureInfoStyleModel',
  LegendEntryFeatureInfoStyle,
  ['format'],
);

export const LegendEntryStyle = recordKind(
  'LegendEntryStyle',
  { checks },
  {
    /** "pins" shows search results as markers; any other text is an ordinary layer. */
    display: field(''),
    featureInfo: referenceOrEmpty('featureInfoStyle').kept().as('getFeatureInfoStyle'),
    id,
    image: referenceOrEmpty('imageStyle').kept().as('getImageStyle'),
    vector: referenceOrEmpty('featureStyle').kept().as('getVectorStyle'),
  },
);
export type LegendEntryStyleModelBase = KindModel<typeof LegendEntryStyle>;

/**
 * The names are record keys, not getter names, and their order is that of the constructor's
 * arguments. It is independent of the member order above, which decides the order in the written
 * record.
 */
export const LegendEntryStyleModel = valueModel(
  'LegendEntryStyleModel',
  LegendEntryStyle,
  ['display', 'image', 'vector', 'featureInfo'],
  {
    defaults: {
      display: () => '',
      // Made by a function, so each entry style gets a child of its own with its own id.
      image: () => new LegendEntryImageStyleModel(),
      vector: () => new FeatureStyleModel(),
      featureInfo: () => new LegendEntryFeatureInfoStyleModel(),
    },
  },
);

export const LegendEntryPictogramStyleIcon = recordKind(
  'LegendEntryPictogramStyleIcon',
  { checks },
  { id, image: field('') },
);

export const LegendEntryPictogramStyleIconModel = valueModel(
  'LegendEntryPictogramStyleIconModel',
  LegendEntryPictogramStyleIcon,
  ['image'],
  { defaults: { image: () => '' } },
);

export const LegendEntryPictogramStyle = recordKind(
  'LegendEntryPictogramStyle',
  { checks },
  { id, icon: referenceOrEmpty('icon').kept() },
);
export type PictogramStyleModel = KindModel<typeof LegendEntryPictogramStyle>;

export const LegendEntryPictogramStyleModel = valueModel(
  'LegendEntryPictogramStyleModel',
  LegendEntryPictogramStyle,
  ['icon'],
  { defaults: { icon: () => new LegendEntryPictogramStyleIconModel() } },
);

/**
 * One member can serve several kinds because it holds no state of a model. It has no default: an
 * absent opacity reads as undefined, not as 1.
 */
const opacity = field<number>();

export const LegendEntryVectorFillStyle = recordKind(
  'LegendEntryVectorFillStyle',
  { checks },
  { id, color: field<string>(), opacity },
);

/**
 * The pairs anchor and size are handed out as the record's own arrays, so changing one in place
 * changes the record.
 */
export const LegendEntryVectorIconStyle = recordKind(
  'LegendEntryVectorIconStyle',
  {
    checks: (asset) => {
      if (!isObject(asset)) throw new Error('InvalidArgument: Invalid asset provided');
    },
  },
  {
    id,
    anchor: field<[x: number, y: number]>(),
    image: field<string>(),
    opacity,
    rotationAngle: field<number>(),
    rotationOrigin: field<string>(),
    size: field<[width: number, height: number]>(),
  },
);

export const LegendEntryVectorStrokeStyle = recordKind(
  'LegendEntryVectorStrokeStyle',
  { checks: nullThenObject('') },
  { id, color: field<string>(), opacity, pattern: field<string>(), width: field<number>() },
);

export const TextStyle = recordKind(
  'TextStyle',
  { type: 'textStyle', checks: objectOnly() },
  {
    id,
    type,
    font: field<string>(),
    offsetX: field<number>(),
    offsetY: field<number>(),
    color: field<string>(),
    backgroundColor: field<string>(),
    opacity,
  },
);

/**
 * Sharing this kept member is harmless: recordKind creates the store of kept answers separately
 * for each kind and keys it by model.
 */
const labelStyle = referenceOrEmpty('textStyle').kept();

export const TextVectorStyle = recordKind(
  'TextVectorStyle',
  { type: 'textVectorStyle', checks: objectOnly() },
  { id, type, value: field<string>(), style: labelStyle },
);

/** A label that shows the value of a feature's property. */
export const PropertyNameTextVectorStyle = recordKind(
  'PropertyNameTextVectorStyle',
  { type: 'propertyNameTextVectorStyle', checks: objectOnly() },
  { id, type, propertyName: field<string>(), style: labelStyle },
);

/**
 * Without telling the two apart, callers can use only what both offer, such as getStyle; the
 * kind's is() narrows the type.
 */
export type LabelStyleModel = KindModel<typeof TextVectorStyle | typeof PropertyNameTextVectorStyle>;

/**
 * The key decides, not the type text: { propertyName: 'name' } gives a property label, while {
 * value: 'A' } falls to the entry without a pattern and gives a fixed text.
 */
export const vectorTextStylePatterns: FactoryPattern<LabelStyleModel>[] = [
  { pattern: ['propertyName'], creator: PropertyNameTextVectorStyle.create },
  { creator: TextVectorStyle.create },
];
