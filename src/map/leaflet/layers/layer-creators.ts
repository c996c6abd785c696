/*
 * Builds the ordered table that pairs a description of a cluster with the function that makes its
 * Leaflet layer. Calling it makes no layer: creators are configured once with the models, services
 * and data they need, and the rows hold the resulting functions. Tap handling is wrapped around
 * the WMS and qapt creators here, so those modules need not deal with it themselves. The position
 * of a row matters as much as its content.
 */
import type L from 'leaflet';
import type { Data } from '../../../data';
import type { NetworkConnectionStatusEmitter } from '../../../device/network';
import type { Lifetime } from '../../../kernel/lifetime';
import type { Models } from '../../../model/models';
import type { Services } from '../../../services';
import type { LayerCreatorRow } from '../../display/legend-display';
import { answeringTaps } from '../../feature-info-preparators';
import { bingMapsLayerCreator } from './bing-maps-layer';
import { simpleImageLayerCreator } from './image-file-layer';
import { gpkgTileLayerCreator } from './package-tile-layer';
import { qaptLayerCreator } from './qapt-layers';
import { searchLayerCreator } from './search-layer';
import type { Map2DTooltipManager } from './search-tooltips';
import { createHereLayer, createOsmLayer } from './template-layers';
import { wmsLayerCreator, zentroPlatformWmsLayerCreator } from './wms-layers';
import { wmtsLayerCreator } from './wmts-layer';

export interface LayerInputs {
  readonly models: Models;
  readonly services: Services;
  readonly data: Data;
  /** Tells when the network is back. */
  readonly network: NetworkConnectionStatusEmitter;
  /** Without one, the pins of a search have no pop-ups. */
  readonly tooltipManager?: Map2DTooltipManager;
  readonly lifetime: Lifetime;
}

/** Which layer shows which kind of service: after search results, those of others first. Kinds without a row are not shown. */
export function createLayerCreators(
  { models, services, data, tooltipManager }: LayerInputs,
  extendedLayerCreatorFactoryPatterns: readonly LayerCreatorRow<L.Layer>[],
): LayerCreatorRow<L.Layer>[] {
  const { crsManager, modelManager } = models;
  const { capabilitiesDetectorFactory } = services;
  // The WMS, WMTS and GeoPackage creators share this one bundle, so a dependency added here
  // reaches the three of them.
  const capabilities = { crsManager, modelManager, capabilitiesDetectorFactory };
  // Held in a constant because two rows use the same creator. The row for zentroPlatformWmsService
  // has a different one, which is made from the models alone and has no tap handling here.
  const createWmsLayer = answeringTaps('wms', wmsLayerCreator(capabilities), { models, services });
  // With one extended row the search row has index 0, the extended one 1 and osmService 2, so a
  // caller's own row for osmService stands before the built-in one.
  return [
    [{ searchable: true }, searchLayerCreator(data.searchRecordsetProvider, tooltipManager)],
    ...extendedLayerCreatorFactoryPatterns,
    [{ service: { type: 'osmService' } }, createOsmLayer],
    [{ service: { type: 'bingMapsService' } }, bingMapsLayerCreator()],
    [{ service: { type: 'wmsService' } }, createWmsLayer],
    [{ service: { type: 'zentroPlatformService' } }, createWmsLayer],
    [{ service: { type: 'hereService' } }, createHereLayer],
    [
      { service: { type: 'qaptService' } },
      answeringTaps('qapt', qaptLayerCreator(services), { models, services }),
    ],
    [{ service: { type: 'wmtsService' } }, wmtsLayerCreator(capabilities)],
    [
      { service: { type: 'db', dbType: 'gpkg', dataType: 'tiles' } },
      gpkgTileLayerCreator(capabilities, data.dbManager),
    ],
    [{ service: { type: 'simpleImageFileService' } }, simpleImageLayerCreator(models)],
    [{ service: { type: 'zentroPlatformWmsService' } }, zentroPlatformWmsLayerCreator(models)],
  ];
}
