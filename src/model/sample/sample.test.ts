/*
 * Checks that the sample passes the schema, that it exercises the schema's definitions, and that
 * the ids and codes it mentions exist. To the schema a reference is mere text, so the last check
 * flattens the sample into paths with their texts and compares those that match a pattern with the
 * known ids. One sample, built once, serves all the tests, which only read it.
 */
import { expect, test } from 'vitest';
import { configurationSchema, createCheck, validateConfiguration } from '../schema';
import { sampleConfiguration } from './index';

const sample = sampleConfiguration('https://demo.example');

test('passes the schema', () => {
  expect(validateConfiguration(sample)).toEqual([]);
});

// Spoils one definition at a time and validates again. If the sample still passes, nothing in it
// relied on that definition. A new definition therefore fails this test until the sample uses it
// or the list below names it.
test('uses every kind of record', () => {
  const { definitions } = configurationSchema;
  const unused = Object.keys(definitions).filter((name) => {
    // An empty enum admits no value at all.
    const nothing = { enum: [] };
    const check = createCheck({ ...configurationSchema, definitions: { ...definitions, [name]: nothing } });
    return check(sample).length === 0;
  });
  // No list admits joins, and each layer of the publishing service also passes as one of a WMS.
  expect(unused.sort()).toEqual(['joinFsd', 'joinSourceFsd', 'qaptLayersMetadata']);
});

/**
 * Strings must be caught first, since Object('a') has the entry '0' with 'a' again and the
 * recursion would never end. Numbers, booleans and null have no entries and vanish. The first
 * workspace's legend gives ['workspaces/0/legends/0', 'world'].
 */
const textsOf = (value: unknown, at = ''): [path: string, text: string][] =>
  typeof value === 'string'
    ? [[at, value]]
    : Object.entries(Object(value)).flatMap(([key, member]) => textsOf(member, at ? `${at}/${key}` : key));

const idsOf = (records: readonly { id?: string }[]) => records.map(({ id }) => id);
const codes = sample.crses.map(({ code }) => code);
const grids = sample.servicesMetadata.flatMap((service) =>
  'tileMatrixSets' in service ? idsOf(service.tileMatrixSets ?? []) : [],
);

// Patterns see only paths that end in a text. A filter written in place yields deeper paths such
// as .../filter/operator, so /filter$/ matches just the filters given by id.
test.each<[path: RegExp, known: readonly unknown[]]>([
  [/^startingWorkspaceId$/, idsOf(sample.workspaces)],
  [/^clientConfiguration$/, idsOf(sample.configurations)],
  [/^applicationApiCustomConfigurationId$/, idsOf(sample.customConfigurations)],
  [/^workspaces\/\d+\/(legends|activeLegends)\//, idsOf(sample.legends)],
  [/^workspaces\/\d+\/(cameraPositions|activeCameraPositions)\//, idsOf(sample.cameraPositions)],
  [/^workspaces\/\d+\/mapCompositions\//, idsOf(sample.mapCompositions)],
  [/^workspaces\/\d+\/(searchables|activeSearches)\//, idsOf(sample.searchables)],
  [/^mapCompositions\/\d+\/legend$/, idsOf(sample.legends)],
  [/^mapCompositions\/\d+\/cameraPosition$/, idsOf(sample.cameraPositions)],
  [/^cameraPositions\/.*\/(displayCRS|base|crs)$/, codes],
  [/^(legends|searchables)\/.*\/dataset$/, idsOf(sample.datasets)],
  [/^legends\/.*\/style\/vector$/, idsOf(sample.featureStyles)],
  [/\/(vector|primary|\d+)\/(primary|selection|style)$/, idsOf(sample.staticVectorStyles)],
  [/^featureStyles\/.*\/filter$/, idsOf(sample.filters)],
  [/^datasets\/\d+\/sources\//, idsOf(sample.featureSourceDescriptions)],
  [/^featureSourceDescriptions\/\d+\/source$/, idsOf(sample.featureSourceDescriptions)],
  [/^synchronization\/\d+\/(localFsd|remoteFsd)$/, idsOf(sample.featureSourceDescriptions)],
  [/^(featureSourceDescriptions|synchronization)\/\d+\/service$/, idsOf(sample.services)],
  [/^services\/\d+\/serviceMetadata$/, idsOf(sample.servicesMetadata)],
  [/^servicesMetadata\/\d+\/operationsMetadata\/\w+$/, idsOf(sample.operationsMetadata)],
  [/Metadata\/\d+\/(rootLayer|(rootLayer\/)?layers\/\d+)$/, idsOf(sample.layersMetadata)],
  [/\/tileMatrixSetId$/, grids],
  [/\/(supportedCRS|supportedCrses\/\d+|crs\/\d+|defaultCrs|otherCrses\/\d+)$/, codes],
])('names only what exists at %s', (path, known) => {
  const named = textsOf(sample).filter(([at]) => path.test(at));
  // Without this, a pattern that matches nothing, say after a member is renamed, would pass
  // unnoticed.
  expect(named).not.toEqual([]);
  expect(named.filter(([, text]) => !known.includes(text))).toEqual([]);
});
