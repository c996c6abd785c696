/*
 * Builds the vector layers of one map and links them to the pointer, the labels and the legend. A
 * legend entry becomes a layer in several awaited steps: its source, styles, CRS and reader are
 * fetched first, then the layer is made and tied to its source's changes under a lifetime of its
 * own. All layers share one layer manager, whose stack decides which feature a pointer event means
 * and which labels are placed first. The rows at the end offer the same layers to the legend
 * display, by type of service.
 */
import type L from 'leaflet';
import { defer, switchMap } from 'rxjs';
import { type Data, RecordsetByFilterFactory } from '../../../data';
import type { Feature, Wgs84Box } from '../../../geo';
import { latLngDefinition, reorderBox } from '../../../geo';
import { checkThat } from '../../../kernel/checks';
import type { FactoryPattern } from '../../../kernel/factories';
import { IdGen } from '../../../kernel/ids';
import type { Lifetime } from '../../../kernel/lifetime';
import { getLogger, logFailure } from '../../../kernel/logging';
import { TransitorySetManager } from '../../../kernel/transitory-sets';
import { kept } from '../../../model/kit';
import type { LegendEntryModelBase } from '../../../model/legends/legends';
import type { Models } from '../../../model/models';
import { type FeatureSourceModel, monikerOf } from '../../../model/sources/source-kit';
import type { Services } from '../../../services';
import type { LayerCreator, LayerCreatorRow } from '../../display/legend-display';
import { answeringTaps } from '../../feature-info-preparators';
import { appendingStrategyFor } from '../../features/appending-strategies';
import { Map2DFeaturesProvider } from '../../features/features-provider';
import { Map2DWfsLayerManager } from '../../features/layer-registry';
import type { MapGesture, MapGestures } from '../../gestures';
import type { FeatureLayers } from '../../map-2d-adapter';
import { createLayerStyles } from '../../styles/composers';
import { type FeatureLayerContext, Map2DFeatureLayer } from './feature-layer';
import {
  type FeaturePreprocessor,
  Map2DInstantPopupFeaturePreprocessor,
  type PopupContentResolver,
} from './instant-popups';
import { LabelPlacer } from './labels';
import { Map2DStyleHelper } from './looks';
import { pick } from './picking';
import { type FeaturesReader, Map2DReadWriteFeatureLayer } from './read-write-feature-layer';

/**
 * The lifetime is the parent of each layer's own. Once it has ended, gestures that are still
 * queued are dropped as well. Extended preprocessors run before the one for instant popups.
 */
export interface FeatureLayerInputs {
  readonly models: Models;
  readonly services: Services;
  readonly data: Data;
  readonly gestures: MapGestures;
  readonly lifetime: Lifetime;
  readonly extendedFeaturePreprocessors?: readonly FeaturePreprocessor[];
  readonly extendedPopupContentResolverFactoryPatterns?: readonly FactoryPattern<PopupContentResolver>[];
}

const logger = getLogger('FeatureLayers');

/** What each pointer event on a feature is called, for a mouse and for a finger. */
const pointerGestures: Readonly<Record<string, readonly MapGesture[]>> = {
  click: ['click', 'tap'],
  dblclick: ['dblclick', 'dbltap'],
  contextmenu: ['hold'],
};

/** Not its id, which an entry may lack or share. */
const keyOf = kept((_entry: LegendEntryModelBase) => IdGen());

/** The vector layers of one map: of the legend and temporary ones. */
export function createFeatureLayers(inputs: FeatureLayerInputs) {
  const { models, services, data, gestures, lifetime } = inputs;
  const { extendedFeaturePreprocessors = [], extendedPopupContentResolverFactoryPatterns = [] } = inputs;
  const layerManager = new Map2DWfsLayerManager<Map2DFeatureLayer>(data, lifetime);
  // The CRS is left out because it has to be awaited; it is added for each layer as it is created.
  // A layer runs the preprocessors in this order, each one waiting for the one before, so the
  // popup step comes after all extended ones.
  const shared: Omit<FeatureLayerContext, 'crs'> = {
    coordinatesTransformer: models.coordinatesTransformer,
    layerManager,
    styleHelper: new Map2DStyleHelper(services.imageProvider),
    featurePreprocessors: [
      ...extendedFeaturePreprocessors,
      Map2DInstantPopupFeaturePreprocessor(extendedPopupContentResolverFactoryPatterns),
    ],
    eventDispatcherManager: gestures.eventDispatcherManager,
    placeLabels: createLabelKeeper(layerManager),
    lifetime,
  };

  async function createReader(source: FeatureSourceModel): Promise<FeaturesReader> {
    const crs = await models.crsManager.getCRS('EPSG:4326');
    // The layer converts only the features that are new to it.
    const options = { format: 'internal', crs, omitGeometryTransformation: true };
    const recordsets = new RecordsetByFilterFactory(source, data.recordsetManager, options);
    // The box is put together with the east value first and then brought into the axis order of
    // the CRS. With the latitude first, west 5, south 50, east 6, north 51 becomes 50, 5, 51, 6.
    // Without this, the filter would ask for a place with latitude and longitude swapped.
    const filterFor = ({ south, west, north, east }: Wgs84Box) =>
      services.filterConverter.createBBOXFilter(
        reorderBox([west, south, east, north], 'enu', crs.getAxes()),
        crs.getCode(),
      );
    // Nothing is asked for until someone subscribes, and each subscription creates a recordset
    // anew. A failure to create it reaches the subscriber as an error of the stream.
    return (box) =>
      defer(() => recordsets.create(filterFor(box))).pipe(switchMap((recordset) => recordset.getRecords()));
  }

  // The opacity goes in as the value it has at this moment, not as something the styles could ask
  // for again.
  async function readStyles(entry: LegendEntryModelBase) {
    const featureStyle = await (await entry.getStyle()).getVectorStyle();
    return createLayerStyles({
      primaryStyleModel: await featureStyle.getPrimary(),
      selectionStyleModel: await featureStyle.getSelection(),
      opacity: await entry.getOpacity(),
      modelManager: models.modelManager,
    });
  }

  // Filled when a layer is created and emptied when it is disposed of, so that one layer can end
  // without the others.
  const layerLifetimes = new Map<L.Layer, Lifetime>();

  async function create(entry: LegendEntryModelBase): Promise<Map2DReadWriteFeatureLayer> {
    // Further sources of the dataset are passed over. Without a first one, the check below rejects
    // the creation.
    const [source] = await (await entry.getDataset()).getSources();
    checkThat(source !== undefined, 'dataset must have a source');
    // These do not depend on each other, so they are fetched side by side. When one fails, the
    // creation fails before a layer or a lifetime exists, and there is no entry in the map to tidy
    // up.
    const [moniker, type, styles, crs, reader, changeHandle] = await Promise.all([
      monikerOf(source),
      source.getType(),
      readStyles(entry),
      models.crsManager.getCRS(latLngDefinition),
      createReader(source),
      data.changeHandleTransitorySetManager.getItem(source),
    ]);
    const layer = new Map2DReadWriteFeatureLayer(moniker, styles, { ...shared, crs }, reader);
    const layerLifetime = lifetime.child();
    layerLifetimes.set(layer, layerLifetime);
    // The strategy gets the layer's own lifetime, not that of the whole map, so that disposing of
    // this layer ends it for this layer alone.
    appendingStrategyFor(type)(layer, changeHandle, layerLifetime);
    return layer;
  }

  // A layer that is unknown or already disposed of is passed over, so a second call does nothing.
  function dispose(layer: L.Layer): void {
    layerLifetimes.get(layer)?.end();
    layerLifetimes.delete(layer);
  }

  /** Answers whether a feature was meant. The bare map hears nothing then. */
  function claimPointer({ type, latlng, originalEvent, target }: L.LeafletMouseEvent): boolean {
    const names = pointerGestures[type];
    if (names === undefined) return false;
    // Both the stack and the targets of a layer run from the lowest up, so the last target in the
    // list is the topmost one.
    const targets = layerManager.getStack().flatMap((layer) => [...layer.getTargets()]);
    const hit = pick(targets, target as L.Map, originalEvent);
    // For what a preprocessor has bound to the shape.
    hit?.shape.fire(type, { latlng, originalEvent });
    // A click is told as "click" and then "tap". Listeners hear of them in later tasks, so the
    // answer below is given before any of them has run. For a point, they get the point's own
    // position instead of the pointer's.
    hit?.layer.fireGestures(names, hit, latlng);
    return hit !== undefined;
  }

  const featureLayers: FeatureLayers<L.Layer> = new TransitorySetManager<
    L.Layer,
    LegendEntryModelBase,
    unknown[]
  >({ create, dispose }, { extractKey: keyOf });
  return { featureLayers, featuresProvider: new Map2DFeaturesProvider(layerManager), claimPointer };
}

/** Answers what places the labels of all layers, upper layers first; once for all calls of one step. */
function createLabelKeeper(layerManager: Map2DWfsLayerManager<Map2DFeatureLayer>): () => void {
  const placer = new LabelPlacer();
  let isDue = false;
  const place = (): void => {
    // Cleared before the work: if placing fails, the next call still brings a new attempt, and a
    // call made while placing is not lost.
    isDue = false;
    const layers = layerManager.getStack().reverse();
    placer.place(
      layers[0]?.getMap(),
      layers.map((layer) => layer.getLabels()),
    );
  };
  return () => {
    // The work waits for a microtask, so when three layers change in one step, the labels are
    // placed once, with the final state of all three.
    if (!isDue) Promise.resolve().then(place).catch(logFailure(logger, 'Placing the labels'));
    isDue = true;
  };
}

/** Shows the one legend entry of a cluster as its vector layer. */
const Map2DWfsLayerCreator =
  (featureLayers: FeatureLayers<L.Layer>): LayerCreator<L.Layer> =>
  async (cluster) => {
    const [legendEntryModel, ...others] = cluster.getLegendEntries();
    if (legendEntryModel === undefined) {
      throw new Error('ArgumentError: The provided cluser does not contain any legend entries');
    }
    // Only the first entry would be shown, so a cluster of two is refused rather than shown in
    // part.
    if (others.length > 0) throw new Error('ArgumentError: The cluster contains more than one lengend entry');
    return {
      displayed: true,
      layer: await featureLayers.getItem(legendEntryModel),
      type: 'wfs',
      legendEntryModel,
    };
  };

/** They stand behind the rows of pictures: a database is shown as features unless it holds tiles. */
export function featureLayerRows(
  featureLayers: FeatureLayers<L.Layer>,
  inputs: FeatureLayerInputs,
): LayerCreatorRow<L.Layer>[] {
  const createLayer = Map2DWfsLayerCreator(featureLayers);
  // This compares objects, not ids: it holds only for the very feature that the layer handed out
  // with a gesture or from its list, not for a copy of it.
  const holds = (layer: L.Layer, feature: Feature): boolean =>
    layer instanceof Map2DFeatureLayer && layer.holds(feature);
  const createWfsLayer = answeringTaps('wfs', createLayer, inputs, holds);
  return [
    [{ service: { type: 'wfsService' } }, createWfsLayer],
    [{ service: { type: 'kvsService' } }, createWfsLayer],
    [{ service: { type: 'db' } }, answeringTaps('db', createLayer, inputs)],
  ];
}
