/*
 * Checks how coordinate systems are looked up by code, alias or request object, and how the
 * configuration, static files and backend take turns in providing them. Fake clients stand in for
 * these sources, and the number of calls they receive shows what is remembered and what is asked
 * again. Promises that never settle play the slow sources. A last test resolves the display system
 * through a camera position.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { crsFactory, type ImageSpaceCRS } from './crs';
import { crsAssets } from './crs.fixture';
import { CRSManager, CurrentCrsProvider, createCrsManager } from './crs-manager';
import type { CrsProvider } from './crs-providers';

beforeEach(() => {
  // Keeps warnings out of the test output and clears calls recorded by an earlier test.
  vi.spyOn(console, 'warn')
    .mockReset()
    .mockImplementation(() => {});
});

/**
 * A store that ignores the category and applies the predicate to its records. The spy lets tests
 * count lookups.
 */
const storeOf = (assets: readonly object[]) => ({
  findAssets: vi.fn(async (_category: string, predicate: (asset: never) => unknown) =>
    assets.filter((asset) => predicate(asset as never)),
  ),
});
/**
 * Further clients are optional; without them the manager has the store as its one configured
 * source of records.
 */
const managerOf = (assets: readonly object[] = crsAssets, clients = {}) =>
  createCrsManager({ assetsRepository: storeOf(assets) as never, ...clients });
const notFound = 'CRSNotFound: Given crs was not provided by any of configured providers';

describe('getCRS', () => {
  // Both aliases lead to the code EPSG:4326 but bring east-first axes with them. Axes named in the
  // request win over those of the alias, as the last row shows, while an undefined value counts as
  // none.
  test.each([
    ['EPSG:4326', 'neu'],
    ['CRS:84', 'enu'],
    [{ base: 'WGS:84', fixedAxes: undefined }, 'enu'],
    [{ base: 'WGS:84', fixedAxes: 'neu' }, 'neu'],
  ] as const)('%j has the axes %s', async (request, axes) => {
    const crs = await managerOf().getCRS(request);
    expect([crs.getCode(), crs.getAxes()]).toEqual(['EPSG:4326', axes]);
  });

  test('asks the providers once for one system, however and whenever it is asked for', async () => {
    const assetsRepository = storeOf(crsAssets);
    const manager = createCrsManager({ assetsRepository: assetsRepository as never });
    // The same system is asked for as a string and as an object within one call, so the second
    // request arrives before the first has been answered.
    const [first, second] = await manager.getCRSes(['EPSG:4326', { base: 'EPSG:4326' }]);
    expect(second).toBe(first);
    // The keys are in another order and the axes are spelled out although they are the default;
    // neither may lead to a second object.
    expect(await manager.getCRS({ fixedAxes: 'neu', base: 'EPSG:4326' })).toBe(first);
    expect(await manager.getCRS({ base: 'EPSG:4326', fixedAxes: 'enu' })).not.toBe(first);
    // Even the variant with other axes, a separate object, is built from the record that was
    // already found.
    expect(assetsRepository.findAssets).toHaveBeenCalledOnce();
  });

  test('names a code that nobody provides, once, and keeps no other waiting for one that is slow', async () => {
    const error = vi
      .spyOn(console, 'error')
      .mockReset()
      .mockImplementation(() => {});
    // One code waits forever and any other gets an answer without crsInfo, which counts as not
    // found.
    const backendClient = (code: string) => (code === 'EPSG:1' ? new Promise(() => {}) : Promise.resolve({}));
    const manager = managerOf(crsAssets, { backendClient });
    // Deliberately not awaited: this lookup never ends, and the ones below have to finish beside
    // it.
    manager.getCRS('EPSG:1');
    for (const _time of [1, 2]) await expect(manager.getCRS('EPSG:2180')).rejects.toThrow(notFound);
    // Two failed lookups of the same code leave a single error message, and the pending code is
    // not reported.
    expect(error.mock.calls).toEqual([[expect.anything(), expect.stringContaining('EPSG:2180')]]);
  });

  test('asks each provider in turn for an unknown code, and again the next time', async () => {
    // One provider rejects and the other resolves to nothing. Either way the search has to go on,
    // and the caller sees the common message instead of 'offline'.
    const failing: CrsProvider = vi.fn(async () => Promise.reject(new Error('offline')));
    const ignorant: CrsProvider = vi.fn(async () => undefined);
    const manager = new CRSManager(crsFactory, [failing, ignorant]);
    await expect(manager.getCRS('EPSG:1')).rejects.toThrow(notFound);
    await expect(manager.getCRS('EPSG:1')).rejects.toThrow(notFound);
    // A miss is not remembered, so each of the two requests reaches both providers.
    expect(failing).toHaveBeenCalledTimes(2);
    expect(ignorant).toHaveBeenCalledTimes(2);
  });

  test('answers known systems while a provider keeps another lookup waiting', async () => {
    const manager = managerOf(crsAssets, { backendClient: () => new Promise(() => {}) });
    const known = await manager.getCRS('EPSG:4326');
    // Left pending on purpose, so that the next request for the known system is made while a
    // lookup is still open.
    manager.getCRS('EPSG:1');
    expect(await manager.getCRS('EPSG:4326')).toBe(known);
  });

  test('refuses what is no request', async () => {
    await expect(managerOf().getCRS(null as never)).rejects.toThrow('crsCodeDefinition must be provided');
    await expect(managerOf().getCRSes('EPSG:4326' as never)).rejects.toThrow('crsCodes must be an array');
    // Registering an alias throws directly instead of rejecting, hence the wrapping function.
    // CRS:84 is already an alias, so it cannot be given another meaning.
    expect(() => managerOf().registerAlias('CRS:84', 'EPSG:4326')).toThrow('cannot remap an alias');
  });
});

describe('the providers', () => {
  const [wgs84] = crsAssets;

  test('go on to files and backend when the configuration has a code twice', async () => {
    // The file answers with an object that has no crsInfo, which sends the search on to the
    // backend.
    const staticFilesClient = vi.fn(async () => '{}');
    const backendClient = vi.fn(async () => ({ crsInfo: wgs84 }));
    // Two records with one code leave no single match, so the configuration does not answer
    // although both records are the same.
    const manager = managerOf([wgs84!, wgs84!], { staticFilesClient, backendClient });
    expect((await manager.getCRS('EPSG:4326')).getName()).toBe('WGS 84');
    // The file name is the code without its colon, whereas the backend receives the code
    // unchanged.
    expect(staticFilesClient).toHaveBeenCalledWith('EPSG4326.json');
    expect(backendClient).toHaveBeenCalledWith('EPSG:4326');
  });

  test.each([{}, { crsInfo: null }])('take the backend answer %j for none, and ask again', async (answer) => {
    // The first call gets the empty answer and the second a real record, so the later success
    // proves that the failure was not kept.
    const backendClient = vi.fn().mockResolvedValueOnce(answer).mockResolvedValueOnce({ crsInfo: wgs84 });
    const manager = managerOf([], { backendClient });
    await expect(manager.getCRS('EPSG:4326')).rejects.toThrow(notFound);
    expect((await manager.getCRS('EPSG:4326')).getCode()).toBe('EPSG:4326');
  });

  test.each(['../../users', 'EPSG:a/b', '..'])('read no file for the code %s', async (code) => {
    // This client would answer with a usable record, so the lookup fails because the file is not
    // requested at all.
    const staticFilesClient = vi.fn(async () => ({ crsInfo: wgs84 }));
    await expect(managerOf([], { staticFilesClient }).getCRS(code)).rejects.toThrow(notFound);
    expect(staticFilesClient).not.toHaveBeenCalled();
  });

  test('make the pixel grid of a named image, and of none without a name', async () => {
    // The system is made from the request itself, with the image file as part of it. A bare CRS:1
    // names no image and is therefore not found.
    const request = { base: 'CRS:1', imageFileUri: 'plan.tif', elevationFileUri: null };
    const grid = (await managerOf().getCRS(request)) as ImageSpaceCRS;
    expect([grid.getAxes(), grid.getImageFileUri()]).toEqual(['esu', 'plan.tif']);
    await expect(managerOf().getCRS('CRS:1')).rejects.toThrow(notFound);
  });
});

test('the display CRS is that of the active camera position', async () => {
  // The position gives its display system as a code, so the provider still has to look it up
  // through the manager to return a system.
  const cameraPositionHandle = {
    getCameraPosition: async () => ({ getDisplayCRS: async () => 'EPSG:3857' }),
  };
  const provider = new CurrentCrsProvider(cameraPositionHandle, managerOf());
  expect((await provider.getCurrentDisplayCrs()).getCode()).toBe('EPSG:3857');
});
