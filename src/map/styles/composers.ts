import type { Feature } from '../../geo';
import { checkThat, isPlainObject, type PlainObject } from '../../kernel/checks';
import { objectsMerger, ownMember } from '../../kernel/objects';
import type { FilterNode } from '../../model/filters/filter-tree';
import type { OperandModel } from '../../model/filters/operands';
import {
  AttributeBasedVectorStyle,
  IncludePropertyValueStyle,
  StaticVectorStyle,
  type VectorStyleModel,
} from '../../model/legends/vector-styles';
import { isColor } from './colors';
import { createPredicate } from './predicates';

/**
 * The one static style of each feature. All that must be waited for is read when a layer is made, so that composing is
 * a plain call. Styles are never changed, and features that look alike get the very same one: whoever works something
 * out from a style keeps it by the style's identity.
 */

type Members<Name extends string> = { readonly [Key in Name]?: unknown };

/** The values may come from a feature's properties and be anything. Whoever draws checks them. */
export type StaticStyle = {
  readonly fill?: Members<'color' | 'opacity'>;
  readonly stroke?: Members<'color' | 'opacity' | 'width' | 'pattern'>;
  readonly icon?: Members<'image' | 'size' | 'anchor' | 'opacity' | 'rotationAngle' | 'rotationOrigin'>;
  readonly radius?: unknown;
  readonly textStyle?: Members<'value' | 'propertyName'> & {
    readonly style?: Members<'font' | 'offsetX' | 'offsetY' | 'color' | 'backgroundColor' | 'opacity'>;
  };
};

export type StyleComposer = (feature: Feature) => StaticStyle;

/** Answers the same for the same style, as long as somebody holds that style. */
function keptByStyle<T extends object>(make: (style: StaticStyle) => T): (style: StaticStyle) => T {
  const kept = new WeakMap<StaticStyle, T>();
  return (style) => {
    const known = kept.get(style);
    if (known !== undefined) return known;
    const made = make(style);
    kept.set(style, made);
    return made;
  };
}

/** `over(base)(style)`: what the style sets wins, member by member. */
const over = keptByStyle((base) => keptByStyle((style): StaticStyle => objectsMerger(base, style)));
const noStyle: StaticStyle = {};

/** For a part that only some features need: its failure shall cost only those. */
const failingLater = (composer: Promise<StyleComposer>): Promise<StyleComposer> =>
  composer.catch((error) => () => {
    throw error;
  });

const readStyle = (model: VectorStyleModel): Promise<StaticStyle> =>
  StaticVectorStyle.expect(model).toAsset();

async function createStaticComposer(model: VectorStyleModel): Promise<StyleComposer> {
  const style = await readStyle(model);
  return () => style;
}

/** From the models, since their records leave null out. A leaf always has a value, so one that answers none holds null. */
async function readFilter(model: OperandModel): Promise<FilterNode> {
  const operator = await model.getOperator();
  const content =
    'getOperands' in model
      ? { operands: await Promise.all((await model.getOperands()).map(readFilter)) }
      : { value: (await model.getValue()) ?? null };
  return { operator, ...content } as FilterNode;
}

/** Every rule that a feature satisfies applies, later ones over earlier ones. */
async function createAttributeBasedComposer(model: VectorStyleModel): Promise<StyleComposer> {
  const entries = await AttributeBasedVectorStyle.expect(model).getEntries();
  const rules = await Promise.all(
    entries.map(async (entry) => ({
      isSatisfiedBy: createPredicate(await readFilter(await entry.getFilter())),
      compose: await failingLater(createComposer(await entry.getStyle(), ruleStyleKinds)),
    })),
  );
  return (feature) => {
    let style = noStyle;
    for (const rule of rules) if (rule.isSatisfiedBy(feature)) style = over(style)(rule.compose(feature));
    return style;
  };
}

const prototypeKeys = ['__proto__', 'constructor', 'prototype'];
/** Where each feature has a value of its own, a day of panning must not fill the memory. */
const mostVariants = 2000;

/** A copy with the value at the path. Null takes the member out, so that the default style shows through. */
function withValue(record: unknown, [key, ...deeper]: readonly string[], value: unknown): unknown {
  if (key === undefined) return value ?? undefined;
  const changed = withValue(ownMember(record, key), deeper, value);
  if (Array.isArray(record)) return Object.assign([...record], { [key]: changed });
  return { ...(isPlainObject(record) && record), [key]: changed };
}

/** A column of colours is often left empty, or holds a word that is none: such a value counts as absent. */
const isUsable = (path: readonly string[], value: unknown): boolean =>
  /color$/i.test(path.at(-1)!) ? value === null || isColor(value) : value !== undefined;

/** A base style, some of whose values are those of the feature's properties, as they are. */
async function createPropertyDrivenComposer(model: VectorStyleModel): Promise<StyleComposer> {
  const driven = IncludePropertyValueStyle.expect(model);
  const base = await readStyle(await driven.getStyle());
  const entries = (await driven.getEntries()).map((entry) => {
    const reference = entry.getStyleValueReference()!;
    const path = reference.split('/');
    checkThat(
      !path.some((key) => prototypeKeys.includes(key)),
      `styleValueReference ${reference} is no part of a style`,
    );
    return { path, propertyName: entry.getPropertyName()! };
  });
  const variants = new Map<string, StaticStyle>();
  return (feature) => {
    const values = entries.map(({ propertyName }) => ownMember(feature.getProperties(), propertyName));
    // As a record, where an absent value differs from null.
    const key = JSON.stringify({ ...values });
    let style = variants.get(key);
    if (style === undefined) {
      style = entries.reduce(
        (changed, { path }, at) =>
          isUsable(path, values[at]) ? (withValue(changed, path, values[at]) as StaticStyle) : changed,
        base,
      );
      if (variants.size >= mostVariants) variants.clear();
      variants.set(key, style);
    }
    return style;
  };
}

type StyleKinds = Readonly<Record<string, (model: VectorStyleModel) => Promise<StyleComposer>>>;

const ruleStyleKinds: StyleKinds = {
  staticVectorStyle: createStaticComposer,
  includePropertyValueStyle: createPropertyDrivenComposer,
};
const styleKinds: StyleKinds = { ...ruleStyleKinds, attributeBasedVectorStyle: createAttributeBasedComposer };

async function createComposer(model: VectorStyleModel, kinds: StyleKinds): Promise<StyleComposer> {
  const create = kinds[await model.getType()];
  if (create === undefined) throw new Error('No match was made and no wildcard was present.');
  return create(model);
}

function checkOpacity(opacity: unknown): asserts opacity is number {
  checkThat(
    typeof opacity === 'number' && Number.isFinite(opacity),
    'opacity is not a finite primitive number',
  );
  checkThat(opacity >= 0 && opacity <= 1, 'opacity is out of range [0..1]');
}

/** Labels keep their own opacity. */
function faded(style: StaticStyle, factor: number): StaticStyle {
  const fade = (part: Members<'opacity'> = {}): PlainObject => {
    const opacity = part.opacity ?? 1;
    checkOpacity(opacity);
    return { ...part, opacity: opacity * factor };
  };
  return { ...style, fill: fade(style.fill), stroke: fade(style.stroke), icon: fade(style.icon) };
}

function finished(compose: StyleComposer, defaultStyle: StaticStyle, opacity: number): StyleComposer {
  const finish = keptByStyle((style) => faded(over(defaultStyle)(style), opacity));
  return (feature) => finish(compose(feature));
}

/** The feature that is being edited is drawn by the editor, and fades out of its own layer. */
export type FeatureState = 'primary' | 'selection' | 'editing';

export type LayerStyles = Readonly<Record<FeatureState, StyleComposer>>;

export interface LayerStyleInputs {
  readonly primaryStyleModel: VectorStyleModel;
  readonly selectionStyleModel: VectorStyleModel;
  readonly opacity: number;
  readonly modelManager: {
    getModelByAlias(category: 'vectorStyle', alias: string): Promise<VectorStyleModel>;
  };
}

/** Fails when no feature could be drawn at all. */
export async function createLayerStyles(inputs: LayerStyleInputs): Promise<LayerStyles> {
  const { primaryStyleModel, selectionStyleModel, opacity, modelManager } = inputs;
  checkOpacity(opacity);
  const readDefault = async (alias: string): Promise<StaticStyle> =>
    readStyle(await modelManager.getModelByAlias('vectorStyle', alias));
  const [defaultStyle, defaultSelectionStyle, primary, selection] = await Promise.all([
    readDefault('defaultStyle'),
    readDefault('defaultSelectionStyle'),
    createComposer(primaryStyleModel, styleKinds),
    failingLater(createComposer(selectionStyleModel, styleKinds)),
  ]);
  return {
    primary: finished(primary, defaultStyle, opacity),
    selection: finished(selection, defaultSelectionStyle, opacity),
    editing: finished(selection, defaultSelectionStyle, 0),
  };
}
