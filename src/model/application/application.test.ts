/*
 * Loads small documents through a real model manager and reads the resulting models back. It
 * follows configured values as they override defaults, references as they turn into models, and
 * invalid input as it turns into errors.
 */
import { describe, expect, it } from 'vitest';
import type { PlainObject } from '../../kernel/checks';
import { SCHEMA_V10 } from '../document/schema-versions';
import { modelsOf } from '../models.fixture';
import {
  CameraDeviceModel,
  CameraDeviceModelProvider,
  MapConfigurationModel,
  MapConfigurationModelProvider,
} from './client-configuration';
import { DisplayDescriptionModelBuilder } from './display';

const managerOf = (document: PlainObject = {}) => modelsOf({ schema: SCHEMA_V10, ...document }).modelManager;

describe('the client configuration', () => {
  // Runs both providers with built-in values of 8, 9 and 25, so a result shows at once whether it
  // came from the document. The one camera device has quality 0 to prove that a falsy value still
  // counts as configured.
  async function limitsOf(clientConfiguration: PlainObject) {
    const manager = managerOf({ clientConfiguration, cameraDevices: [{ id: 'thrifty', quality: 0 }] });
    const map = await new MapConfigurationModelProvider(manager, new MapConfigurationModel(8, 9)).getModel();
    const camera = await new CameraDeviceModelProvider(manager, new CameraDeviceModel(25)).getModel();
    return Promise.all([map.getMinHeight(), map.getMaxHeight(), camera.getQuality()]);
  }

  it('takes the place of the built-in heights and quality, where it has its own', async () => {
    expect(await limitsOf({})).toEqual([8, 9, 25]);
    const own = { mapConfiguration: { minHeight: 1, maxHeight: 2 }, cameraDevice: 'thrifty' };
    expect(await limitsOf(own)).toEqual([1, 2, 0]);
  });

  // Heights must be numbers above 0, and the upper one must exceed the lower, so 2 and 2 are
  // refused. A wrong configuration fails instead of falling back to the built-in values.
  it.each([
    [{ mapConfiguration: { minHeight: 0, maxHeight: 2 } }, 'Invalid minHeight provided'],
    [{ mapConfiguration: { minHeight: 1, maxHeight: '2' } }, 'Invalid maxHeight provided'],
    [{ mapConfiguration: { minHeight: 2, maxHeight: 2 } }, 'maxHeight must be greater then minHeight'],
    [{ cameraDevice: 'nowhere' }, 'Asset with provided id was not found (nowhere).'],
  ])('fails for %j', async (configuration, message) => {
    await expect(limitsOf(configuration)).rejects.toThrow(message);
  });

  // One key of the nested terrain record is replaced while its neighbours, such as maxlevel, keep
  // their defaults. The number of workers comes out under another name.
  it("lays the globe's settings over their defaults, one by one", async () => {
    const gorvoConfiguration = { numberOfWorkers: 2, defaultTerrainHeightMap: { 'generate-skirt': false } };
    const configuration = await managerOf().getModel('configuration', { gorvoConfiguration });
    expect(configuration.getgorvoConfiguration()).toMatchObject({
      emscriptenWorkerCount: 2,
      httpNumberOfThreads: 8,
      defaultTerrainHeightMap: { 'generate-skirt': false, maxlevel: 99 },
    });
  });
});

it('a copy of a display description keeps the defaults, and a refused value changes nothing', async () => {
  const builder = new DisplayDescriptionModelBuilder(await managerOf().getModel('displayDescription', {}));
  await builder.setDisplayCrsMode('FILE');
  // The refused unit must leave the builder as it was: the model built afterwards still has
  // metres.
  await expect(builder.setHorizontalUnit(5 as never)).rejects.toThrow('Invalid horizontalUnit provided.');
  expect(await (await builder.getModel()).toAsset()).toMatchObject({
    format: 'DMS',
    displayCrsMode: 'FILE',
    horizontalUnit: { abbreviation: 'm' },
  });
});

it('a workspace finds the processes and the models of any category that it names', async () => {
  const manager = managerOf({
    processes: [{ id: 'p', type: 'geoprocessingServiceProcess' }],
    elevations: [{ id: 'e', file: 'dem.tif' }],
  });
  // The elevation is named by its id, whereas the display description is given in place together
  // with its category.
  const workspace = await manager.getModel('workspace', {
    processes: { toImage: 'p' },
    activeElevations: { main: 'e' },
    activeModels: { display: { category: 'displayDescription', asset: { format: 'DD' } } },
  });
  // The asset holds the records themselves where the workspace had a reference.
  expect(await workspace.toAsset()).toMatchObject({
    activeElevations: { main: { file: 'dem.tif' } },
    activeModels: { display: { format: 'DD' } },
  });
  expect((await workspace.getProcess('toImage')).getId()).toBe('p');
  // "toString" exists on every plain object by inheritance, so this shows that only registered
  // names count. The error is thrown at once, not through a promise.
  expect(() => workspace.getProcess('toString')).toThrow('Process with the specified name is not registered');
});
