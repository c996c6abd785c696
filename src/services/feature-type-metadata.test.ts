/*
 * Checks how the attribute metadata and edit permissions of a feature source are worked out from
 * all that it is built of. The read helper makes a source model from a plain asset, asks the
 * provider for its metadata and returns the attributes together with the sorted names of what is
 * permitted. The cases go from nested sources and joins to sources without metadata, single
 * features and attributes that cannot be understood.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import { createContext } from './services.fixture';

const { modelManager, featureTypeMetadataProvider: provider } = createContext();

const all = { isCreatePermitted: true, isUpdatePermitted: true, isDeletePermitted: true };
const wfs = (attributesMetadata: PlainObject, crudPermissions: PlainObject = all) => ({
  type: 'wfsFeatureType',
  typeName: { namespace: 'n', localName: 'l' },
  service: { id: 's', type: 'wfsService' },
  featureTypeMetadata: { attributesMetadata, crudPermissions },
});
const text = (title: string, more: PlainObject = {}) => ({ type: 'text', title, ...more });

const read = async (asset: PlainObject) => {
  const source = await modelManager.getModel('featureSourceDescription', asset);
  const metadata = await provider.getFeatureTypeMetadataForSource(source);
  const { attributesMetadata } = await metadata.toAsset();
  const permissions: PlainObject = await (await metadata.getCrudPermissions()).toAsset();
  // Only a strict true counts, and the names are sorted so that the tests do not depend on the
  // order of the merged record.
  const permitted = Object.keys(permissions).filter((name) => permissions[name] === true);
  return { attributesMetadata, permitted: permitted.sort() };
};

it('the outer source goes first member by member, and both must permit an edit', async () => {
  const constraints = [
    { type: 'minLength', minLength: 1 },
    { type: 'maxLength', maxLength: 9 },
  ];
  const blob = {
    type: 'blob',
    name: 'files',
    source: wfs({ a: text('Inner', { isReadOnly: true, constraints }), b: text('B') }),
    featureTypeMetadata: {
      attributesMetadata: { a: text('Outer', { constraints: [{ type: 'minLength', minLength: 2 }] }) },
      crudPermissions: {
        isCreatePermitted: true,
        isAttributeUpdatePermitted: false,
        isUpdatePermitted: true,
      },
    },
  };
  // The query is unwrapped first. The blob and the source within it then form two levels, put in
  // order from inner to outer, so that the outer one is merged last and wins.
  const { attributesMetadata, permitted } = await read({ type: 'query', filter: {}, source: blob });
  expect(attributesMetadata.b).toMatchObject({ title: 'B' });
  // The merge reaches into lists by position: the outer minLength 2 replaces the inner 1, while
  // maxLength 9 at the second place stays. The outer record is silent about isReadOnly, so the
  // inner true remains.
  expect(attributesMetadata.a).toMatchObject({
    title: 'Outer',
    isReadOnly: true,
    constraints: [{ minLength: 2 }, { maxLength: 9 }],
  });
  // The inner source permits everything. The outer one refuses attribute updates and does not
  // mention deleting, which counts as a refusal.
  expect(permitted).toEqual(['isCreatePermitted', 'isGeometryUpdatePermitted']);
});

it('a join shows both sides under its own names, the right one first', async () => {
  const side = (source: PlainObject, aliases?: PlainObject) => ({ source, joinAttribute: 'id', aliases });
  const { attributesMetadata, permitted } = await read({
    type: 'query',
    filter: {},
    source: {
      type: 'join',
      leftSource: side(wfs({ a: text('Left', { isReadOnly: true }), constructor: text('C') }), {
        a: 'shared',
      }),
      rightSource: side(wfs({ shared: text('Right') }, { isCreatePermitted: true })),
    },
  });
  // Aliases are looked up as own members only; otherwise an attribute called constructor would get
  // the function inherited from Object.prototype as its name.
  expect(Object.keys(attributesMetadata).sort()).toEqual(['constructor', 'shared']);
  // The left attribute is renamed from a to shared before the merge, so the two meet: the title
  // comes from the right, the read-only mark survives from the left.
  expect(attributesMetadata.shared).toMatchObject({ title: 'Right', isReadOnly: true });
  expect(permitted).toEqual(['isCreatePermitted']);
});

it('a source that says nothing has no attributes, and nothing may be done to it', async () => {
  const store = { type: 'inMemoryStore', name: 'pins' };
  expect(await read(store)).toEqual({ attributesMetadata: {}, permitted: [] });
  const wms = { type: 'wmsLayer', service: { id: 's', type: 'wmsService' } };
  const featureTypeMetadata = { attributesMetadata: { a: text('A') } };
  // Attributes without permissions permit nothing. As every() is true for an empty list,
  // mergeMetadata also asks for at least one record of permissions.
  expect(await read({ ...wms, featureTypeMetadata })).toMatchObject({
    attributesMetadata: { a: { title: 'A' } },
    permitted: [],
  });
  // An empty list of sources leaves the first one undefined, and that is refused instead of being
  // read as a source without metadata.
  await expect(provider.getFeatureTypeMetadataForDataset({ getSources: async () => [] })).rejects.toThrow(
    'InvalidArgument: source must be provided',
  );
});

it('the properties of a single feature are texts to read', async () => {
  const feature = { getProperties: () => ({ height: 3 }) };
  const metadata = await provider.getFeatureTypeMetadataForFeature(feature);
  expect(await metadata.toAsset()).toMatchObject({
    attributesMetadata: { height: { type: 'text', title: 'height', isReadOnly: true, isRequired: false } },
  });
});

it.for<[string, unknown, PlainObject]>([
  ['an unknown kind', { type: 'integer', title: 'Floors', index: 2 }, { title: 'Floors', index: 2 }],
  ['an unknown constraint', text('Floors', { constraints: [{ type: 'odd' }] }), { title: 'Floors' }],
  ['no item list', { type: 'enumeration', isRequired: true }, { title: 'floors', isRequired: false }],
  ['no record', 'nowhere', { title: 'floors' }],
])(
  'an attribute with %s stands as a read-only text, and is named in the log once',
  async ([, floors, expected]) => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
    onTestFinished(() => warn.mockRestore());
    const description = wfs({ floors, built: { type: 'date' } });
    // The same description is read twice, to show that the second reading does not repeat the
    // warning.
    await read(description);
    const { attributesMetadata } = await read(description);
    expect(attributesMetadata).toMatchObject({
      floors: { type: 'text', isReadOnly: true, constraints: [], ...expected },
      built: { type: 'date' },
    });
    // Only calls that name this attribute are counted, so other warnings cannot disturb the
    // result.
    expect(warn.mock.calls.filter((call) => call.join().includes('"floors"'))).toHaveLength(1);
  },
);
