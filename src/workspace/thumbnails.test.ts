/*
 * Checks the thumbnail address and the picker with stubs for the footprint detector, the legend
 * and the dataset. The one source is made while the module loads and serves both tests: its layer
 * name and service go into the address, its local file info into the path.
 */
import { expect, it } from 'vitest';
import { modelManager } from './legend.fixture';
import { ActiveLoadedImagePicker, StowbinHelper } from './thumbnails';

/**
 * In the layer name, the slash and the colon must come out unchanged, while the `&` must be
 * escaped.
 */
const source = await modelManager.getModel('featureSourceDescription', {
  type: 'wmsQuobeLayer',
  layerName: 'a/b:c&d',
  service: { id: 'images', type: 'wmsService', url: 'https://i.example/wms' },
  localFileInfo: { fullName: '/photos/scene.jp2' },
});
const dataset = { getSources: async () => [source] };

// The frame is 223 by 144, so 2230 by 2000 gives a scale of 10 and loses (2000 - 1440) / 2 = 280
// at either end, while 2230 by 1440 fits exactly.
it.each([
  [2230, 2000, '0,280,2230,1720'],
  [4460, 1440, '1115,0,3345,1440'],
  [2230, 1440, '0,0,2230,1440'],
  [1000, 1000, '0,177.13004484304935,1000,822.8699551569507'],
])('a thumbnail shows the middle of a picture of %i by %i pixels', async (maxx, maxy, box) => {
  const bbox = { minx: 0, miny: 0, maxx, maxy };
  const helper = new StowbinHelper({ getLayerFootprint: async (_layer, srs) => ({ srs, bbox }) });
  expect(await helper.getThumbnailUrl(dataset)).toBe(
    `https://i.example/wms?SERVICE=WMS&VERSION=1.3.0&REQUEST=GetMap&FORMAT=image%2Fjpeg&TRANSPARENT=true&LAYERS=a/b:c%26d&WIDTH=223&HEIGHT=144&CRS=CRS:1&STYLES=&BBOX=${box}`,
  );
});

it('the opened picture is the first entry of the legend', async () => {
  const pickFrom = (...entries: unknown[]) =>
    new ActiveLoadedImagePicker({ getFlattenedLegendEntries: async () => entries as never });
  const picker = pickFrom({ getDataset: async () => dataset }, {});
  expect(await picker.getActiveLoadedImagePath()).toBe('/photos/scene.jp2');
  await expect(pickFrom().getActiveLoadedImagePath()).rejects.toThrow('InvalidState: Empty legend');
});
