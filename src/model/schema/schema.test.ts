/*
 * Holds the project's own check against an independent JSON Schema validator. Each case changes a
 * sample document and expects the exact fault texts from the one and the matching verdict from the
 * other. Two further tests check the shipped development file against a narrower schema, and a
 * document that is absent.
 */
import { Validator } from '@cfworker/json-schema';
import { expect, test } from 'vitest';
import { SCHEMA_V01 } from '../document/schema-versions';
import { sampleConfiguration } from '../sample';
import { open } from './authoring';
import { configurationSchema, createCheck, validateConfiguration } from './index';

// biome-ignore lint/suspicious/noExplicitAny: the changes break the document's form on purpose.
type Loose = any;

/**
 * The fault text that several cases below end in.
 */
const text = 'must be of type string';
/**
 * The copy keeps the shared schema out of reach of whatever the validator does to its input. Draft
 * 4 has to be named because exclusiveMinimum is a flag beside minimum there, which is also how
 * createCheck reads it.
 */
const standard = new Validator(structuredClone(configurationSchema) as Loose, '4');

// A change works on the document in place and its result is ignored, so a bare assignment will do.
// Faults are compared in order: missing members come first, then those found while walking the
// members as they stand in the document. An empty list marks a change that must stay valid.
test.each<[what: string, change: (document: Loose) => void, faults: string[]]>([
  ['an unknown top-level member', (it) => (it.modes = []), ['modes is no known member']],
  [
    'what is wrong within settings of its own',
    (it) => Object.assign(it, { activeMode: 'map', editingStyle: 'red', defaultStyle: { radius: 0 } }),
    ['defaultStyle/radius must be more than 0'],
  ],
  ['a missing top-level member', (it) => delete it.legends, ['legends is missing']],
  [
    'two faults of one service, of its own kind only',
    ({ services }) => Object.assign(services[1], { url: 1, nonTiled: true }),
    [`services/1/url ${text}`, 'services/1/nonTiled is no known member'],
  ],
  [
    'a service of an unknown type',
    ({ services }) => (services[0].type = 'ftp'),
    ['services/0 is of no kind that may stand here'],
  ],
  [
    'an active legend under another name',
    ({ workspaces }) => (workspaces[0].activeLegends.second = 'world'),
    ['workspaces/0/activeLegends/second is no known member'],
  ],
  [
    'a position of three numbers',
    ({ cameraPositions }) => cameraPositions[0].geoPosition.coords.push(3),
    ['cameraPositions/0/geoPosition/coords must have a length of 2 or less'],
  ],
  [
    'a wrong member deep in a group',
    ({ legends }) => (legends[0].entries[1].entries[0].opacity = 2),
    ['legends/0/entries/1/entries/0/opacity must be 1 or less'],
  ],
  [
    'a circle of no size',
    ({ staticVectorStyles }) => (staticVectorStyles[0].radius = 0),
    ['staticVectorStyles/0/radius must be more than 0'],
  ],
  ['a good dash pattern', ({ staticVectorStyles }) => (staticVectorStyles[0].stroke.pattern = '4, 2.5'), []],
  [
    'a dash pattern that ends in a comma',
    ({ staticVectorStyles }) => (staticVectorStyles[0].stroke.pattern = '4,'),
    [expect.stringMatching(/^staticVectorStyles\/0\/stroke\/pattern must match /)],
  ],
  [
    'a style that may be two things',
    ({ legends }) => (legends[0].entries[0].style = { vector: {} }),
    ['legends/0/entries/0/style/vector fits more than one kind that may stand here'],
  ],
  [
    'a filter over a number',
    ({ filters }) => (filters[0].operands[0].operands[1].value = 3),
    [`filters/0/operands/0/operands/1/value ${text}`],
  ],
  ['photos of the worst quality', ({ configurations }) => (configurations[0].cameraDevice.quality = 0), []],
])('finds %s', (_, change, faults) => {
  // Requested within each case, since the change writes into it.
  const document = sampleConfiguration('https://demo.example');
  change(document);
  expect(validateConfiguration(document)).toEqual(faults);
  // Wording is not compared, just the verdict: the validator must accept exactly those documents
  // for which no fault is expected.
  expect(standard.validate(document).valid).toBe(faults.length === 0);
});

test('the shipped development file holds what the map needs of it', async () => {
  // The path has no host, so the test has to run where a page origin serves the shipped data.
  const file = await (await fetch('/data/dev_config.json')).json();
  const { staticVectorStyle, attributeBasedVectorStyle } = configurationSchema.definitions;
  // Narrower than the document's schema: the styles must stand in place rather than be texts, and
  // activeMode must be the id of one of the file's own modes.
  const properties = {
    schema: { enum: [SCHEMA_V01] },
    activeMode: { enum: file.modes.map(({ id }: Loose) => id) },
    defaultStyle: staticVectorStyle,
    defaultSelectionStyle: staticVectorStyle,
    measurementStyle: staticVectorStyle,
    positionIndicatorStyle: attributeBasedVectorStyle,
    editingStyle: attributeBasedVectorStyle,
  };
  // Open, because the file holds other members too, such as modes. The definitions must come
  // along, since references inside the styles are looked up at the root, and one that is not found
  // there makes the check throw.
  const check = createCheck({ ...open(properties), definitions: configurationSchema.definitions });
  // A vertex says with a flag whether it is active; in documents all literals are texts.
  expect(check(file)).toEqual([`editingStyle/entries/2/filter/operands/1/value ${text}`]);
});

// At the root the path is empty, so the fault speaks of "the value" instead.
test('refuses a missing document without failing', () => {
  expect(validateConfiguration(undefined)).toEqual(['the value must be of type object']);
});
