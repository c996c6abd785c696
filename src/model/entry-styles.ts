/*
 * Declares the style records of legend entries: image, feature info, pictogram and vector styles,
 * and labels. Each kind pairs its members with a check of the arguments, and for some kinds a
 * second class is derived that takes plain values in a listed order. Small subclasses fill in
 * defaults for values left out, and those of composite styles create default parts from the
 * simpler classes. A pattern list at the end chooses between the two label kinds.
 */
import { checkIfIsObject, checkIfIsObjectWithMethods, isObject } from '../kernel/checks';
import { type FactoryPattern, NewModelCreator } from '../kernel/factories';
import { nullThenObject, objectOnly } from './argument-checks';
import {
  field,
  id,
  type KindModel,
  recordKind,
  referenceOrEmpty,
  type Serialisable,
  type,
  valueModel,
} from './kit';
import { FeatureStyleModel, type FeatureStyleModelBase } from './vector-styles';

/** How a legend entry's layer is shown on the map and pictured in the legend. */

const checks = nullThenObject();

/**
 * The member singleTile bears the name under which the step to format version 1.0 writes a
 * service's nonTiled into the style.image of a legend entry.
 */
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
export type ImageStyleModel = KindModel<typeof LegendEntryImageStyle>;

/**
 * The order of these names is the order of the constructor's arguments, so the subclass below has
 * to change with it.
 */
const ImageStyleOfValues = valueModel('LegendEntryImageStyleModel', LegendEntryImageStyle, [
  'format',
  'transparent',
  'singleTile',
  'styleName',
  'styleParameters',
]);

export class LegendEntryImageStyleModel extends ImageStyleOfValues {
  constructor(...[format, transparent, ...others]: ConstructorParameters<typeof ImageStyleOfValues>) {
    // Only null and undefined give way to the defaults, so a transparent of false is kept. The
    // defaults repeat those of the fields above and have to stay equal to them.
    super(format ?? 'image/png', transparent ?? true, ...others);
  }
}

export const LegendEntryFeatureInfoStyle = recordKind(
  'LegendEntryFeatureInfoStyle',
  {
    // Unlike the image style with its shared check, this one also names the method getModel that
    // the model manager needs.
    checks: (asset, modelManager) => {
      checkIfIsObject('asset', asset);
      checkIfIsObjectWithMethods('modelManager', modelManager, ['getModel']);
    },
  },
  { format: field<string>(), id },
);
export type FeatureInfoStyleModel = KindModel<typeof LegendEntryFeatureInfoStyle>;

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
    featureInfo: referenceOrEmpty<FeatureInfoStyleModel>('featureInfoStyle').kept().as('getFeatureInfoStyle'),
    id,
    image: referenceOrEmpty<ImageStyleModel>('imageStyle').kept().as('getImageStyle'),
    vector: referenceOrEmpty<FeatureStyleModelBase>('featureStyle').kept().as('getVectorStyle'),
  },
);
export type LegendEntryStyleModelBase = KindModel<typeof LegendEntryStyle>;

/**
 * The arguments follow this list and not the member order of the kind, where featureInfo comes
 * before image.
 */
const EntryStyleOfValues = valueModel('LegendEntryStyleModel', LegendEntryStyle, [
  'display',
  'image',
  'vector',
  'featureInfo',
]);

export class LegendEntryStyleModel extends EntryStyleOfValues {
  constructor(...[display, image, vector, featureInfo]: ConstructorParameters<typeof EntryStyleOfValues>) {
    // Default parts are created anew for each style, so two styles built without arguments do not
    // share an image or a vector style. Calling it with just 'pins' gives that display and three
    // default parts.
    super(
      display ?? '',
      image ?? new LegendEntryImageStyleModel(),
      vector ?? new FeatureStyleModel(),
      featureInfo ?? new LegendEntryFeatureInfoStyleModel(),
    );
  }
}

export const LegendEntryPictogramStyleIcon = recordKind(
  'LegendEntryPictogramStyleIcon',
  { checks },
  { id, image: field('') },
);
type PictogramIconModel = KindModel<typeof LegendEntryPictogramStyleIcon>;

const IconOfValues = valueModel('LegendEntryPictogramStyleIconModel', LegendEntryPictogramStyleIcon, [
  'image',
]);

export class LegendEntryPictogramStyleIconModel extends IconOfValues {
  constructor(...[image]: ConstructorParameters<typeof IconOfValues>) {
    super(image ?? '');
  }
}

export const LegendEntryPictogramStyle = recordKind(
  'LegendEntryPictogramStyle',
  { checks },
  { id, icon: referenceOrEmpty<PictogramIconModel>('icon').kept() },
);
export type PictogramStyleModel = KindModel<typeof LegendEntryPictogramStyle>;

const PictogramOfValues = valueModel('LegendEntryPictogramStyleModel', LegendEntryPictogramStyle, ['icon']);

export class LegendEntryPictogramStyleModel extends PictogramOfValues {
  constructor(...[icon]: ConstructorParameters<typeof PictogramOfValues>) {
    // Without an icon the pictogram gets one whose image is the empty text, so the icon itself is
    // there either way.
    super(icon ?? new LegendEntryPictogramStyleIconModel());
  }
}

/**
 * One definition serves the fill, icon, stroke and text styles, so a change here reaches all four.
 * It names no default.
 */
const opacity = field<number>();

export const LegendEntryVectorFillStyle = recordKind(
  'LegendEntryVectorFillStyle',
  { checks },
  { id, color: field<string>(), opacity },
);

export const LegendEntryVectorIconStyle = recordKind(
  'LegendEntryVectorIconStyle',
  {
    // Only the asset is checked here, and the model manager is not looked at. The error is a plain
    // Error that carries InvalidArgument in its text, so it cannot be told by its class.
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
 * Both label kinds use this same reference to a TextStyle and differ only in where their text
 * comes from: a fixed value or the name of a property.
 */
const labelStyle = referenceOrEmpty<KindModel<typeof TextStyle>>('textStyle').kept();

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
 * An asset with a propertyName, such as { propertyName: 'name' }, is built as the label of a
 * property. The entry without a pattern sets no condition and stands behind it as the fallback,
 * for example for { value: 'A1' }.
 */
export const vectorTextStylePatterns: FactoryPattern<Serialisable>[] = [
  {
    pattern: ['propertyName'],
    creator: NewModelCreator(PropertyNameTextVectorStyle.ModelAssetBased),
  },
  { creator: NewModelCreator(TextVectorStyle.ModelAssetBased) },
];
