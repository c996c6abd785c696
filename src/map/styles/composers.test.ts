/*
 * Checks the styles that createLayerStyles composes for features, from real models read by a model
 * manager. Small helpers write the records for rules and for styles driven by properties, and each
 * test then calls the composers with features that differ only in their properties. Values that a
 * test's own style leaves open come from the two default styles set up first.
 */
import { expect, it } from 'vitest';
import { EmptyGeometry, Feature, type Properties } from '../../geo';
import type { PlainObject } from '../../kernel/checks';
import { SCHEMA_V10 } from '../../model/document/schema-versions';
import { modelsOf } from '../../model/models.fixture';
import { createLayerStyles } from './composers';

const { modelManager } = modelsOf({
  schema: SCHEMA_V10,
  defaultStyle: { id: 'd', fill: { color: 'blue', opacity: 0.7 }, stroke: { width: 4 }, radius: 15 },
  defaultSelectionStyle: { id: 's', fill: { color: 'green' } },
});

const stylesOf = async (primary: PlainObject, { selection = {}, opacity = 1 } = {}) =>
  createLayerStyles({
    primaryStyleModel: await modelManager.getModel('vectorStyle', primary),
    selectionStyleModel: await modelManager.getModel('vectorStyle', selection),
    opacity,
    modelManager,
  });
const feature = (properties: Properties = {}) => new Feature(EmptyGeometry, properties, '1');

/**
 * A rule that holds where the named property equals "yes", unless the test gives another operator
 * or value.
 */
const rule = (name: string, style: PlainObject, operator = 'propertyIsEqualTo', value: unknown = 'yes') => ({
  filter: {
    operator,
    operands: [
      { operator: 'valueReference', value: name },
      { operator: 'literal', value },
    ],
  },
  style,
});
/**
 * Maps property names to paths in the style: { paint: 'fill/color' } puts the value of "paint" in
 * place of the red.
 */
const driven = (references: Record<string, string>, style: PlainObject = { fill: { color: 'red' } }) => ({
  type: 'includePropertyValueStyle',
  style,
  entries: Object.entries(references).map(([propertyName, styleValueReference]) => ({
    propertyName,
    styleValueReference,
  })),
});

it('lays a style over the default one and fades all but the label', async () => {
  const own = { stroke: { color: 'red' }, textStyle: { value: 'A', style: { opacity: 0.8 } } };
  const { primary, selection, editing } = await stylesOf(own, { selection: own, opacity: 0.5 });
  // The default fill opacity 0.7 times 0.5 gives 0.35. Stroke and icon set none, which counts as 1
  // and gives 0.5, while the label keeps its 0.8.
  expect(primary(feature())).toMatchObject({
    fill: { color: 'blue', opacity: 0.35 },
    stroke: { color: 'red', width: 4, opacity: 0.5 },
    icon: { opacity: 0.5 },
    radius: 15,
    textStyle: own.textStyle,
  });
  expect(selection(feature()).fill).toEqual({ color: 'green', opacity: 0.5 });
  // Editing uses the selection style with the factor 0, so all but the label vanishes.
  expect(editing(feature())).toMatchObject({
    fill: { opacity: 0 },
    stroke: { opacity: 0 },
    textStyle: own.textStyle,
  });
});

it('combines all rules that hold, later ones over earlier ones', async () => {
  const { primary } = await stylesOf({
    entries: [
      rule('a', { fill: { color: 'red' }, radius: 3 }),
      rule('b', { fill: { color: 'tan' } }),
      rule('c', driven({ size: 'radius' }, {})),
    ],
  });
  // Both rules hold: the later one sets the colour, and the radius 3 of the earlier one stays
  // because the later one has none.
  expect(primary(feature({ a: 'yes', b: 'yes' }))).toMatchObject({ fill: { color: 'tan' }, radius: 3 });
  expect(primary(feature({ a: 'yes', c: 'yes', size: 9 }))).toMatchObject({
    fill: { color: 'red' },
    radius: 9,
  });
  expect(primary(feature())).toMatchObject({ fill: { color: 'blue' }, radius: 15 });
  // Identity matters, not just equality: "name" drives nothing, so both features must share one
  // style object, by which callers keep what they derive from it.
  expect(primary(feature({ c: 'yes', size: 9, name: 'A' }))).toBe(
    primary(feature({ c: 'yes', size: 9, name: 'B' })),
  );
});

it.each(['', ' ', 'mauvish', 'var(--a)', 7])(
  'takes the colour %j of a property for absent',
  async (paint) => {
    const { primary } = await stylesOf(driven({ paint: 'fill/color' }));
    expect(primary(feature({ paint })).fill!.color).toBe('red');
  },
);

it('compares with the literal null, which equals only null', async () => {
  const entries = [rule('note', { fill: { color: 'red' } }, 'propertyIsEqualTo', null)];
  const { primary } = await stylesOf({ type: 'attributeBasedVectorStyle', entries });
  // Only the property that holds null matches; a missing one and an empty text both fall through
  // to the default blue.
  const colors = [{ note: null }, {}, { note: '' }].map((each) => primary(feature(each)).fill!.color);
  expect(colors).toEqual(['red', 'blue', 'blue']);
});

it('takes values from properties: an absent one leaves the base, null the default', async () => {
  const { primary } = await stylesOf(driven({ paint: 'fill/color', ink: 'textStyle/style/color' }));
  // Null removes the colour from the base style, so the default blue shows; a missing property
  // leaves the base red.
  const colors = [{ paint: 'tan' }, {}, { paint: null }].map((each) => primary(feature(each)).fill!.color);
  expect(colors).toEqual(['tan', 'red', 'blue']);
  // The base has no textStyle, so the path creates the levels in between.
  expect(primary(feature({ ink: 'navy' })).textStyle).toMatchObject({ style: { color: 'navy' } });
});

it.each(['__proto__/polluted', 'fill/constructor/prototype/polluted'])(
  'refuses the reference %s',
  async (reference) => {
    // Paths are checked while the styles are made, so the whole creation fails before any feature
    // is composed.
    await expect(stylesOf(driven({ a: reference }))).rejects.toThrow('is no part of a style');
  },
);

it('lets what is broken cost only the features that need it', async () => {
  const { primary, selection } = await stylesOf(
    {
      entries: [
        rule('nested', { entries: [rule('a', {})] }),
        rule('driven', driven({ alpha: 'fill/opacity' })),
      ],
    },
    { selection: { entries: [rule('a', {}, 'propertyIsLike')] } },
  );
  // A feature that meets neither broken rule is still drawn, with the default radius.
  expect(primary(feature()).radius).toBe(15);
  // A rule may not hold a style that has rules itself; the error waits until a feature satisfies
  // that rule.
  expect(() => primary(feature({ nested: 'yes' }))).toThrow('No match was made');
  // The value 2 is taken over as it is and refused only when the finished style is faded.
  expect(() => primary(feature({ driven: 'yes', alpha: 2 }))).toThrow('opacity is out of range [0..1]');
  // The broken selection filter did not stop the creation; it throws once a selected feature is
  // composed.
  expect(() => selection(feature())).toThrow('No match was made');
});
