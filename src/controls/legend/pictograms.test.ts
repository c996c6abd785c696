/*
 * Checks the order in which a layer's picture is chosen. Each case builds a legend entry through
 * the fixture's model manager, from a list of sources and an icon image, and compares the address
 * that comes back.
 */
import { expect, it } from 'vitest';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import { storedMetadata } from '../../services/capabilities/stored-metadata';
import { modelManager } from '../../workspace/legend.fixture';
import { createLegendPictogramProvider } from './pictograms';

const { getPictogram } = createLegendPictogramProvider({
  wmsLocalCapabilitiesDetector: storedMetadata,
  wmtsLocalCapabilitiesDetector: storedMetadata,
});

const drawn = (name: string) => ({ name, style: { legendUrl: { onlineResource: `${name}.png` } } });
/**
 * 'roads' lies directly below the root, while 'lakes' is one level deeper, inside a 'water' that
 * has no graphic itself.
 */
const serviceMetadata = {
  type: 'wmsServiceMetadata',
  operationsMetadata: {},
  rootLayer: { layers: [drawn('roads'), { name: 'water', layers: [drawn('lakes')] }] },
};
/**
 * Spread last, so that passing {} gives a service without metadata.
 */
const wms = (layerName: string, service: object = { serviceMetadata }) => [
  {
    type: 'wmsLayer',
    layerName,
    service: { id: 'maps', type: 'wmsService', url: 'https://maps.example', ...service },
  },
];
const pictogramOf = async (sources: object[], image?: string) =>
  getPictogram(
    (await modelManager.getModel('legendEntry', {
      dataset: { sources },
      pictogramStyle: { icon: { image } },
    })) as LegendEntryModelBase,
  );

// The icon is empty wherever a shipped picture is expected, since an icon would win.
it.each([
  ["the service's graphic first", wms('roads'), 'own.png', 'roads.png'],
  ["the entry's icon next", wms('water'), 'own.png', 'own.png'],
  [
    'the shipped picture for a layer deep in its service',
    wms('lakes'),
    '',
    'resources/wmsLayerPictogram.svg',
  ],
  ['the picture of its kind', [{ type: 'slippyMapLayer' }], '', 'resources/osmLayerPictogram.svg'],
  ['the plain picture without a source', [], '', 'resources/defaultPictogram.svg'],
])('takes %s', async (_case, sources, icon, picture) => {
  expect(await pictogramOf(sources, icon)).toBe(picture);
});

// The icon doesn't help here: the metadata is asked for first, and its failure ends the search.
it('has no picture for a service without stored metadata', async () => {
  await expect(pictogramOf(wms('roads', {}), 'own.png')).rejects.toThrow('serviceMetadataModel');
});
