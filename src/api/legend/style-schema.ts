import { createCheck } from '../../model/schema';
import { closed, nonEmptyText, oneOf, ref, refs, type Schema, text } from '../../model/schema/authoring';
import { expressionOperand, filter, terminalOperand } from '../../model/schema/filters';
import * as configured from '../../model/schema/styles';

/** A record's schema without some of its members. */
const without = (schema: Schema, ...names: string[]): Schema => ({
  ...schema,
  properties: Object.fromEntries(
    Object.entries(schema.properties!).filter(([name]) => !names.includes(name)),
  ),
});

// A query's style is the configuration's, without labels, turned icons and styles that take values from properties.
const { attributeBasedVectorStyle, attributeBasedVectorStyleEntry } = configured;
const { properties } = without(configured.staticVectorStyle, 'textStyle');
const staticVectorStyle = closed(
  {},
  { ...properties, icon: without(properties!.icon!, 'rotationAngle', 'rotationOrigin') },
);
const vectorStyle = oneOf(nonEmptyText, ...refs({ staticVectorStyle, attributeBasedVectorStyle }));
const featureStyle = closed({}, { id: text, primary: vectorStyle, selection: vectorStyle });

/** What is wrong with the style that a script gives a query. */
export const findStyleFaults = createCheck({
  ...closed({}, { vector: oneOf(ref({ staticVectorStyle }), nonEmptyText, ref({ featureStyle })) }),
  definitions: {
    staticVectorStyle,
    featureStyle,
    attributeBasedVectorStyle,
    attributeBasedVectorStyleEntry,
    filter,
    expressionOperand,
    terminalOperand,
  },
});
