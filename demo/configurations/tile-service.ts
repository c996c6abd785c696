/*
 * Turns the lists of layers and tile matrix sets that the tile service works with into the
 * metadata of a configuration document.
 */
import type { ConfigurationDocument } from '../../src/model/schema';
import { rootLayer } from '../map/layers';
import { tileMatrixSets, wmtsFormat, wmtsLayers } from '../wmts';

type ServiceMetadata = NonNullable<ConfigurationDocument['servicesMetadata']>[number];

/** What the capabilities of the web map tile service say, so that a client need not ask. */
export function describeTileService(address: string): ServiceMetadata {
  const endpoints = { get: `${address}/wmts?` };
  // Every layer is linked to every matrix set, so a set added to the list applies to all layers at
  // once.
  const layers = wmtsLayers.map(({ name, title }) => ({
    name,
    title,
    crs: tileMatrixSets.map(({ supportedCRS }) => supportedCRS),
    formats: [wmtsFormat],
    styles: ['default'],
    tileMatrixSetLinks: tileMatrixSets.map(({ id, supportedCRS }) => ({ tileMatrixSetId: id, supportedCRS })),
  }));
  // The id is the one that the service 'wmts' in createMap names as its metadata, so both have to
  // change together.
  return {
    id: 'wmtsMetadata',
    type: 'wmtsServiceMetadata',
    version: '1.0.0',
    serviceTitle: rootLayer.title,
    operationsMetadata: {
      getCapabilities: { endpoints },
      getTile: { endpoints, parameters: { formats: [wmtsFormat] } },
    },
    rootLayer: { layers },
    tileMatrixSets,
  };
}
