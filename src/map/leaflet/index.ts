/*
 * Puts together the 2D map of one configuration load. The height limits are read first, then come
 * the feature layers, the Leaflet widget and at last the adapter, which joins the widget to the
 * workspace's handles, the layer creators and the gestures' event dispatcher. That order is
 * forced: the widget takes the limits and a function of the feature layers, and the adapter takes
 * the widget. One lifetime is shared by widget, adapter and network listener. Loading the module
 * also builds the translators and sets Leaflet's icon path.
 */
import L from 'leaflet';
import './map.css';
import type { FactoryPattern } from '../../kernel/factories';
import {
  MapConfigurationModel,
  MapConfigurationModelProvider,
} from '../../model/application/client-configuration';
import { StringValueAttributionModel } from '../../workspace/attributions';
import type { Workspace } from '../../workspace/compose';
import { ClusterPropertiesFactory, type LayerSource } from '../display/cluster-properties';
import { LegendClusterer } from '../display/legend-clusterer';
import type { LayerCreatorRow } from '../display/legend-display';
import { Map2DAdapter, type Map2DAdapterInputs } from '../map-2d-adapter';
import { createFeatureLayers, type FeatureLayerInputs, featureLayerRows } from './features';
import { GeoJsonMap2DFactory, widgetLayerTranslators } from './features/widget-layers';
import { createLayerCreators, type LayerInputs } from './layers/layer-creators';
import { LeafletMap } from './leaflet-map';

/**
 * Built from the input types of the layer creators and the feature layers, so that the whole
 * object can be handed on to them unchanged.
 */
export interface MapInputs
  extends LayerInputs,
    FeatureLayerInputs,
    Pick<Map2DAdapterInputs<L.Layer>, 'mapViewportHandle'> {
  readonly workspace: Workspace;
  readonly container: HTMLElement;
  /** Rows that stand ahead of the built-in ones. */
  readonly extendedLayerCreatorFactoryPatterns?: readonly LayerCreatorRow<L.Layer>[];
  readonly extendedClusteringPreprocessorsFactoryPatterns?: readonly FactoryPattern<LayerSource>[];
}

/**
 * One object for the module: every adapter made here gets the same attribution.
 */
const attribution = new StringValueAttributionModel(
  '<a href="https://leafletjs.com" target="_blank" rel="noopener">Leaflet</a>',
);
/** Metres between which the camera moves where the configuration sets no limits. */
const defaultMapConfiguration = new MapConfigurationModel(800, 300_000_000);

/** The 2D map of one configuration load. It draws as soon as a workspace is opened. */
export async function createMapAdapter(inputs: MapInputs) {
  const { models, services, workspace, gestures, container, lifetime } = inputs;
  // Rows left out become an empty list, so they can be spread or passed on below with no check for
  // undefined.
  const { extendedLayerCreatorFactoryPatterns = [], extendedClusteringPreprocessorsFactoryPatterns = [] } =
    inputs;
  const { modelManager, crsManager, coordinatesTransformer, boundingBoxConverter } = models;
  const { capabilitiesDetectorFactory } = services;
  const mapConfiguration = await new MapConfigurationModelProvider(
    modelManager,
    defaultMapConfiguration,
  ).getModel();
  // Both limits are awaited here because the widget takes them as plain numbers, not as promises.
  const [minHeight, maxHeight] = await Promise.all([
    mapConfiguration.getMinHeight(),
    mapConfiguration.getMaxHeight(),
  ]);
  // Must precede the widget, which needs `claimPointer` from here. The same `featureLayers` go to
  // the adapter twice, as rows and by themselves.
  const { featureLayers, featuresProvider, claimPointer } = createFeatureLayers(inputs);
  const widget = new LeafletMap({
    container,
    minHeight: minHeight!,
    maxHeight: maxHeight!,
    claimPointer,
    lifetime,
  });
  const clusterPropertiesFactory = new ClusterPropertiesFactory(
    extendedClusteringPreprocessorsFactoryPatterns,
  );
  const clustering = { capabilitiesDetectorFactory, modelManager, clusterPropertiesFactory };
  const mapadapter = new Map2DAdapter<L.Layer>({
    crsManager,
    coordinatesTransformer,
    boundingBoxConverter,
    mapCompositionChangeController: workspace.mapCompositionChangeController,
    eventDispatcher: gestures.extendedMapEventDispatcher,
    activeLegendHandle: workspace.activeLegendHandleMain,
    activeCameraPositionHandle: workspace.activeCameraPositionHandleMain,
    // Called with a CRS for each clusterer wanted, while the services in `clustering` are shared
    // among them all.
    createLegendClusterer: (crs) => new LegendClusterer(crs, clustering),
    widget,
    layerCreators: [
      ...createLayerCreators(inputs, extendedLayerCreatorFactoryPatterns),
      ...featureLayerRows(featureLayers, inputs),
    ],
    featureLayers,
    attribution,
    mapViewportHandle: inputs.mapViewportHandle,
    lifetime,
  });
  // What failed while the network was away is asked for again once the browser reports it back.
  lifetime.on(inputs.network, 'online', mapadapter.retryFailures);
  return { mapadapter, featuresProvider, minHeight: minHeight!, widget };
}

/**
 * Derived from the return value, so a part added there appears here without a second edit.
 */
export type Map2DContext = Awaited<ReturnType<typeof createMapAdapter>>;

/** Translators whose output is layers of the widget. */
export const map2dTranslators = widgetLayerTranslators(new GeoJsonMap2DFactory(L as never));

// Deployments may replace the pictures of pins.
L.Icon.Default.imagePath = './resources/';
