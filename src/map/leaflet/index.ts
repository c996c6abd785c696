import L from 'leaflet';
import './map.css';
import type { FactoryPattern } from '../../kernel/factories';
import { MapConfigurationModel, MapConfigurationModelProvider } from '../../model/client-configuration';
import type { Models } from '../../model/models';
import { StringValueAttributionModel } from '../../workspace/attributions';
import type { Workspace } from '../../workspace/compose';
import { ClusterPropertiesFactory, type LayerSource } from '../cluster-properties';
import { LegendClusterer } from '../legend-clusterer';
import type { LayerCreatorRow } from '../legend-display';
import { Map2DAdapter, type Map2DAdapterInputs } from '../map-2d-adapter';
import { createLayerCreators, type LayerInputs } from './layer-creators';
import { LeafletMap } from './leaflet-map';

export type { SearchRecordsetProvider } from './search-layer';

export interface MapInputs
  extends LayerInputs,
    Pick<Models, 'coordinatesTransformer'>,
    Pick<
      Workspace,
      'activeLegendHandleMain' | 'activeCameraPositionHandleMain' | 'mapCompositionChangeController'
    >,
    Pick<Map2DAdapterInputs<L.Layer>, 'eventDispatcher' | 'featureLayers' | 'lifetime'> {
  readonly container: HTMLElement;
  /** Rows that stand ahead of the built-in ones. */
  readonly extendedLayerCreatorFactoryPatterns?: readonly LayerCreatorRow<L.Layer>[];
  readonly extendedClusteringPreprocessorsFactoryPatterns?: readonly FactoryPattern<LayerSource>[];
}

const attribution = new StringValueAttributionModel(
  '<a href="https://leafletjs.com" target="_blank" rel="noopener">Leaflet</a>',
);
/** Metres between which the camera moves where the configuration sets no limits. */
const defaultMapConfiguration = new MapConfigurationModel(800, 300_000_000);

/** The 2D map of one configuration load. It draws as soon as a workspace is opened. */
export async function createMapAdapter({
  container,
  extendedLayerCreatorFactoryPatterns = [],
  extendedClusteringPreprocessorsFactoryPatterns = [],
  ...inputs
}: MapInputs) {
  const { modelManager, capabilitiesDetectorFactory, lifetime } = inputs;
  const mapConfiguration = await new MapConfigurationModelProvider(
    modelManager,
    defaultMapConfiguration,
  ).getModel();
  const [minHeight, maxHeight] = await Promise.all([
    mapConfiguration.getMinHeight(),
    mapConfiguration.getMaxHeight(),
  ]);
  const widget = new LeafletMap({ container, minHeight: minHeight!, maxHeight: maxHeight!, lifetime });
  const clusterPropertiesFactory = new ClusterPropertiesFactory(
    extendedClusteringPreprocessorsFactoryPatterns,
  );
  const clustering = { capabilitiesDetectorFactory, modelManager, clusterPropertiesFactory };
  const mapadapter = new Map2DAdapter<L.Layer>({
    ...inputs,
    activeLegendHandle: inputs.activeLegendHandleMain,
    activeCameraPositionHandle: inputs.activeCameraPositionHandleMain,
    createLegendClusterer: (crs) => new LegendClusterer(crs, clustering),
    widget,
    layerCreators: createLayerCreators(inputs, extendedLayerCreatorFactoryPatterns),
    attribution,
  });
  return { mapadapter, widget };
}

// Deployments may replace the pictures of pins.
L.Icon.Default.imagePath = './resources/';
