/*
 * Checks that models read raw records, fill in defaults and write records that can be read again.
 * Models mostly come from `modelsOf`, which takes documents in place of a backend, and are then
 * asked for through the model manager by category and id or record. The checks go from all
 * categories in general to the sample configuration, and then to single kinds with rules of their
 * own. Models are built anew for the separate checks, but module state, such as the id of empty
 * styles, outlives them.
 */
import { describe, expect, it, vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import { CameraPositionModel } from './application/camera-positions';
import type { WorkspaceModel } from './application/workspaces';
import { createModelFactories } from './categories';
import { SCHEMA_V10 } from './document/schema-versions';
import type { Serialisable } from './kit';
import {
  flattenLegendEntries,
  isLegendGroup,
  type LegendEntryModelBase,
  StowbinEntry,
} from './legends/legends';
import { modelsOf } from './models.fixture';
import { sampleConfiguration } from './sample';

/**
 * A function and not a constant, so that each test gets its own repository and manager and sees
 * nothing that another one loaded.
 */
const sample = () => modelsOf(sampleConfiguration('https://maps.example') as unknown as PlainObject);

describe('every category', () => {
  // The least that a category needs besides an id; a category not listed here is read from the id
  // alone. `legendEntry` is given `entries`, which makes it a group and spares it the dataset that
  // a layer requires.
  const needs: Record<string, PlainObject> = {
    constraint: { type: 'minLength' },
    attributeMetadata: { type: 'text' },
    service: { type: 'osmService', url: 'u' },
    featureSourceDescription: { type: 'inMemoryStore', name: 'n' },
    serviceMetadata: { type: 'dbServiceMetadata' },
    mapConfiguration: { minHeight: 1, maxHeight: 2 },
    mapCompositionsConfiguration: {
      enableAdvancedMapCompositionSwitch: true,
      shouldPreserveCameraPosition: false,
      shouldDisplayMapCompositionsInfo: false,
    },
    process: { type: 'geoprocessingServiceProcess', service: { type: 'geoprocessingService' } },
    legend: { entries: [] },
    legendEntry: { entries: [] },
    dataset: { sources: [] },
    joinSource: { source: { type: 'inMemoryStore', name: 'n' } },
    dbTileLayer: { service: { type: 'db', id: 'd' } },
    attributeBasedVectorStyleEntry: { filter: { operator: 'and', operands: [] }, style: {} },
    filter: { operator: 'or', operands: [{ operator: 'literal', value: 'v' }] },
    operand: { operator: 'literal', value: { of: [1] } },
    includePropertyValueStyleEntry: { styleValueReference: 'radius', propertyName: 'p' },
  };
  // These are read through other models, or answer plain values.
  const unwritten = [
    'configuration',
    'cameraPosition',
    'mapComposition',
    'workspace',
    'search',
    'searchable',
  ];
  // Taken from the factories themselves, so a new category is tested without being listed here. It
  // needs a row in `needs` if an id isn't enough for it. Only the keys are read, which is why a
  // stub will do as geometry factory.
  const categories = Object.keys(createModelFactories({ asyncGeometryFactory: { create: vi.fn() } })).filter(
    (category) => !unwritten.includes(category),
  );

  it.each(categories)('%s gives a record that gives the same record again', async (category) => {
    const { modelManager } = modelsOf({});
    const read = async (asset: object) =>
      ((await modelManager.getModel(category, asset)) as Serialisable).toAsset();
    // The first record is not compared with the input, because models add defaults and a type.
    // What must hold is that writing settles after one pass: reading the written record changes
    // nothing more.
    const form = await read({ id: 'x', ...needs[category] });
    // A model may keep what it worked out in the record that it was given.
    expect(await read({ ...form })).toEqual(form);
  });
});

describe('the sample configuration', () => {
  it('leads from the starting workspace to the services of its layers', async () => {
    const { assetsRepository, modelManager } = sample();
    const { startingWorkspaceId } = await assetsRepository.getRawAsset();
    const workspace = (await modelManager.getModel(
      'workspace',
      startingWorkspaceId as string,
    )) as WorkspaceModel;
    // Without a main legend the list is empty, so the comparison below fails with a readable
    // difference instead of an error on undefined.
    const { main } = await workspace.getActiveLegends();
    const entries = await flattenLegendEntries((await main?.getLegendEntries()) ?? []);
    const layers = await Promise.all(
      entries.map(async (entry) => {
        // Only the first source of each dataset is looked at; a dataset without sources would make
        // this step throw.
        const sources = await (await entry.getDataset()).getSources();
        const { service, layerName } = await sources[0]!.toAsset();
        return [entry.getId(), service?.type, layerName];
      }),
    );
    // The order counts too: flattening keeps the order of the legend, and `Promise.all` keeps it
    // however long each entry takes.
    expect(layers).toEqual([
      ['world-base-map', 'osmService', null],
      ['world-land', 'wmsService', 'land'],
      ['world-borders', 'wmsService', 'borders'],
      ['world-places', 'wmsService', 'places'],
    ]);
    const position = (await workspace.getActiveCameraPositions()).main;
    expect(await position?.toAsset()).toMatchObject({ displayCRS: 'EPSG:3857', animationTime: 800 });
  });

  it('is read whole: every workspace can be written back', async () => {
    // Keeps warnings raised while the sample is read out of the test output.
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { assetsRepository, modelManager } = sample();
    // The records of a category are keyed by id, so the keys are what `getModel` needs.
    for (const id of Object.keys(await assetsRepository.getAsset('workspace'))) {
      const workspace = await modelManager.getModel('workspace', id);
      const { legends } = await workspace.toAsset();
      // The id is the message of the assertion and tells which workspace failed. An empty legend
      // would pass the write without proving that entries were read.
      expect(legends[0]?.entries.length, id).toBeGreaterThan(0);
    }
  });
});

describe('a legend entry', () => {
  // The document holds dataset `d`, so entries can name it by id. Each call builds models of its
  // own, so two entries never come from the same manager.
  const entryOf = async (asset: PlainObject) =>
    (await modelsOf({ schema: SCHEMA_V10, datasets: [{ id: 'd', sources: [] }] }).modelManager.getModel(
      'legendEntry',
      asset,
    )) as LegendEntryModelBase;

  it('has its defaults, and keeps what is false or nought', async () => {
    // 0 and false are the values that a default applied with `||` would replace by 1 and true.
    const entry = await entryOf({ id: 'a', dataset: 'd', opacity: 0, visible: false });
    expect(await entry.toAsset()).toMatchObject({
      type: 'legendEntry',
      opacity: 0,
      visible: false,
      locatable: true,
      style: { display: '', image: { format: 'image/png', transparent: true } },
    });
    // Without a record of height bounds the entry answers the shared empty model, so callers get
    // an object with null bounds and needn't check for a missing one.
    expect(await (await entry.getHeightBounds()).getLowerBound()).toBeNull();
  });

  it('of an imported item has the same defaults, and a type of its own', async () => {
    const item = { id: 'a', name: 'Scene', itemType: 'image', thumbnail: 'scene.jpg' };
    // Created directly from its kind with the dataset inline, so no document has to hold either.
    // The thumbnail is a synchronous member and is read without awaiting.
    const entry = StowbinEntry.create({ ...item, dataset: { sources: [] } }, modelsOf({}).modelManager);
    expect(entry.getThumbnail()).toBe('scene.jpg');
    expect(await entry.toAsset()).toMatchObject({ ...item, type: 'LegendEntry', visible: true, opacity: 1 });
  });

  it('is a group as soon as it has entries, whatever they are', async () => {
    // The key alone decides: even `entries: null` makes a group, and no dataset is asked for.
    expect(isLegendGroup(await entryOf({ id: 'g', entries: null }))).toBe(true);
    expect(isLegendGroup(await entryOf({ id: 'e', dataset: 'd' }))).toBe(false);
  });

  // The second and third rows are one pair in both orders, so a bound missing on either side is
  // noticed. The fourth differs in length only. In the last, no list at all becomes null, which
  // means all scales, and that differs from an empty list.
  it.each([
    [{ entries: [{ lowerBound: 1 }] }, { entries: [{ lowerBound: 1, upperBound: null }] }, true],
    [{ entries: [{ lowerBound: 1, upperBound: 5 }] }, { entries: [{ lowerBound: 1 }] }, false],
    [{ entries: [{ lowerBound: 1 }] }, { entries: [{ lowerBound: 1, upperBound: 5 }] }, false],
    [{ entries: [{ lowerBound: 1 }, {}] }, { entries: [{ lowerBound: 1 }] }, false],
    [{}, {}, true],
    [{}, { entries: [] }, false],
  ])('compares scale bounds in both directions: %j and %j', async (a, b, areEqual) => {
    // These entries have neither id nor dataset, which works because only their scale bounds are
    // read.
    const [first, second] = await Promise.all(
      [a, b].map(async (scaleBoundsEntries) =>
        (await entryOf({ scaleBoundsEntries })).getScaleBoundsEntries(),
      ),
    );
    expect(await first?.equals(second as Serialisable)).toBe(areEqual);
  });
});

it('a vector style without a style of its own kind is static, and empty ones share their id', async () => {
  const { modelManager } = modelsOf({});
  // Read as a feature style, `{ radius: 5 }` is wrapped as the primary style, and the absent
  // selection becomes an empty static style.
  const read = async (asset: object) => (await modelManager.getModel('featureStyle', asset)) as Serialisable;
  const { primary, selection } = (await (await read({ radius: 5 })).toAsset()) as Record<string, PlainObject>;
  expect(primary).toMatchObject({
    type: 'staticVectorStyle',
    radius: 5,
    fill: {},
    icon: {},
    stroke: {},
    textStyle: { type: 'textVectorStyle', style: { type: 'textStyle' } },
  });
  // Here the primary style is the empty one. It comes from a second feature style, so the equal
  // ids show that sharing goes beyond a single record.
  const other = (await (await read({})).toAsset()) as Record<string, PlainObject>;
  expect(other.primary?.id).toBe(selection?.id);
  expect(primary?.id).not.toBe(selection?.id);
});

it("a platform service's metadata need a title, and keep what they say of the layers", async () => {
  const read = (asset: object) => modelsOf({}).modelManager.getModel('serviceMetadata', asset);
  const metadata = { id: 'm', type: 'zentroServiceMetadata', layersInfo: { wells: { title: 'Wells' } } };
  const titled = { ...metadata, serviceTitle: 'Water' };
  // Full equality and not a partial match: `layersInfo` must come back, and nothing may be added.
  expect(await (await read(titled)).toAsset()).toEqual(titled);
  // The title is missed when the model is asked for, before anything is read from it.
  await expect(read(metadata)).rejects.toThrow('asset.serviceTitle must be provided');
});

it("the language is the device's", async () => {
  const provider = await modelsOf({}).languageProvider.getModel();
  expect(provider?.getLanguage()).toBe(navigator.language);
});

it('a camera position refuses values of the wrong kind and answers copies of its CRS', async () => {
  // The cast gets a string past the compiler, since the check at run time is what is tested.
  expect(() => new CameraPositionModel('x', 'EPSG:3857', null, null, '5' as never)).toThrow(
    'InvalidArgument: Invalid height provided.',
  );
  const position = new CameraPositionModel(null, { base: 'EPSG:4326', fixedAxes: 'enu' });
  const { displayCRS } = await position.toAsset();
  // Both ways out are tried, the getter and the written record. Changing either result must leave
  // the position's own CRS as it was.
  for (const crs of [await position.getDisplayCRS(), displayCRS]) (crs as { base: string }).base = 'changed';
  expect(await position.getDisplayCRS()).toEqual({ base: 'EPSG:4326', fixedAxes: 'enu' });
});
