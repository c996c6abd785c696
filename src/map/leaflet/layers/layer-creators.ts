import type L from 'leaflet';
import type { Data } from '../../../data';
import type { NetworkConnectionStatusEmitter } from '../../../device/network';
import type { Lifetime } from '../../../kernel/lifetime';
import type { Models } from '../../../model/models';
import type { Services } from '../../../services';
import { answeringTaps } from '../../feature-info-preparators';
import type { LayerCreatorRow } from '../../legend-display';
import { bingMapsLayerCreator } from './bing-maps-layer';
import { createHereLayer, createOsmLayer, simpleImageLayerCreator } from './tile-layers';
import { wmsLayerCreator, zentroPlatformWmsLayerCreator } from './wms-layers';

export interface LayerInputs {
  readonly models: Models;
  readonly services: Services;
  readonly data: Data;
  /** Tells when the network is back. */
  readonly network: NetworkConnectionStatusEmitter;
  readonly lifetime: Lifetime;
}

/** Which layer shows which kind of service, those of others first. Kinds without a row are not shown. */
export function createLayerCreators(
  { models, services }: LayerInputs,
  extendedLayerCreatorFactoryPatterns: readonly LayerCreatorRow<L.Layer>[],
): LayerCreatorRow<L.Layer>[] {
  const { crsManager, modelManager } = models;
  const { capabilitiesDetectorFactory } = services;
  const createWmsLayer = answeringTaps(
    'wms',
    wmsLayerCreator({ crsManager, modelManager, capabilitiesDetectorFactory }),
    { models, services },
  );
  return [
    ...extendedLayerCreatorFactoryPatterns,
    [{ service: { type: 'osmService' } }, createOsmLayer],
    [{ service: { type: 'bingMapsService' } }, bingMapsLayerCreator()],
    [{ service: { type: 'wmsService' } }, createWmsLayer],
    [{ service: { type: 'zentroPlatformService' } }, createWmsLayer],
    [{ service: { type: 'hereService' } }, createHereLayer],
    [{ service: { type: 'simpleImageFileService' } }, simpleImageLayerCreator(models)],
    [{ service: { type: 'zentroPlatformWmsService' } }, zentroPlatformWmsLayerCreator(models)],
  ];
}
