/*
 * Pairs patterns of legend clusters with the functions that make Leaflet layers for them. Creators
 * that need managers or a provider are given them here, once per call, and the others go in as
 * they are. The order of the rows is part of the result.
 */
import type L from 'leaflet';
import type { Models } from '../../model/models';
import type { Services } from '../../services';
import type { LayerCreatorRow } from '../legend-display';
import { bingMapsLayerCreator } from './bing-maps-layer';
import { type SearchRecordsetProvider, searchLayerCreator } from './search-layer';
import { createHereLayer, createOsmLayer, simpleImageLayerCreator } from './tile-layers';
import { wmsLayerCreator, zentroPlatformWmsLayerCreator } from './wms-layers';

export type LayerInputs = Pick<Models, 'crsManager' | 'boundingBoxConverter' | 'modelManager'> &
  Pick<Services, 'capabilitiesDetectorFactory'> & {
    /** Without it, search results are not shown on the map. */
    readonly searchRecordsetProvider?: SearchRecordsetProvider | undefined;
  };

/** Which layer shows which kind of service, those of others first. Kinds without a row are not shown. */
export function createLayerCreators(
  inputs: LayerInputs,
  extendedLayerCreatorFactoryPatterns: readonly LayerCreatorRow<L.Layer>[],
): LayerCreatorRow<L.Layer>[] {
  // Decides whether there is a search row at all; with no provider the spread below adds nothing.
  const { searchRecordsetProvider } = inputs;
  // Made once, as two kinds of service share it.
  const createWmsLayer = wmsLayerCreator(inputs);
  // The search row stands ahead even of the extended ones, and those ahead of the built-in ones,
  // so moving a spread changes precedence.
  return [
    ...(searchRecordsetProvider === undefined
      ? []
      : [[{ searchable: true }, searchLayerCreator(searchRecordsetProvider)] as const]),
    ...extendedLayerCreatorFactoryPatterns,
    [{ service: { type: 'osmService' } }, createOsmLayer],
    [{ service: { type: 'bingMapsService' } }, bingMapsLayerCreator()],
    [{ service: { type: 'wmsService' } }, createWmsLayer],
    [{ service: { type: 'zentroPlatformService' } }, createWmsLayer],
    [{ service: { type: 'hereService' } }, createHereLayer],
    [{ service: { type: 'simpleImageFileService' } }, simpleImageLayerCreator(inputs)],
    [{ service: { type: 'zentroPlatformWmsService' } }, zentroPlatformWmsLayerCreator(inputs)],
  ];
}
