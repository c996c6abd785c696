import {
  AxisOrderMapperCreator,
  type CoordinatesTransformer,
  type CRSManager,
  type Feature,
  type Point,
  type Position,
  reorderBox,
} from '../geo';
import { checkIfIsNonEmptyString } from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import type { ModelProvider } from '../model/document/model-manager';
import type { LegendEntryModelBase } from '../model/legends/legends';
import { QaptLayerFsd } from '../model/sources/raster-sources';
import type { LayerRecord } from '../services/capabilities/capabilities';
import type { CrsAwareCluster } from './display/clusters';
import type { CapabilitiesSource } from './display/legend-clusterer';
import type { LayerCreator } from './display/legend-display';
import type { AskedAroundPoint, AskedInCrs, FeatureInfoHelperData } from './feature-info-helper-data';
import type { FeatureMetadata } from './gestures';
import type { EastNorthBox, FeatureInfoHelperDataPreparator, MapAdapter, ScreenPoint } from './map-adapter';

export interface PreparatorInputs {
  readonly models: {
    readonly crsManager: Pick<CRSManager, 'getCRS'>;
    readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometry'>;
    readonly modelManager: ModelProvider;
  };
  readonly services: {
    readonly capabilitiesDetectorFactory: { create(service: object): CapabilitiesSource };
  };
}

/** One tap, as one legend entry is asked about it. */
interface Question {
  readonly adapter: MapAdapter;
  readonly position: Point;
  readonly feature: Feature;
  /** Whether the feature is a shape of this very layer. */
  readonly isHit: boolean;
  readonly metadata: FeatureMetadata | undefined;
  readonly cluster: CrsAwareCluster;
  readonly entry: LegendEntryModelBase;
  readonly asked: AskedInCrs;
}

/** Answers nothing for an entry that has nothing to say. */
type EntryPreparator = (
  question: Question,
  inputs: PreparatorInputs,
) => Promise<FeatureInfoHelperData | undefined>;

const maxFeaturesCount = 25;
/** Pixels to each side of a tap. */
const tolerance = 5;
const logger = getLogger('FeatureInfoHelperDataPreparator');

const preparators = {
  async wms({ adapter, position, cluster, entry, asked }, { models, services }) {
    const layerName = await asked.source.getLayerName?.();
    if (layerName === undefined) return undefined;
    const service = await models.modelManager.getModel('service', cluster.service!);
    const detector = services.capabilitiesDetectorFactory.create(cluster.service!);
    const { rootLayer } = await detector.getServiceMetadata(service);
    const layer = findLayer(rootLayer ? [rootLayer] : [], layerName);
    if (layer === undefined) logger.warn(`Couldn't find layer named ${layerName} in serviceMetadata`);
    if (!layer?.isQueryable) return undefined;
    const [view, mapSize, pixel, style] = await Promise.all([
      adapter.getBoundingBox(),
      adapter.getSize(),
      adapter.getScreenCoordinatesForPosition(position),
      (await entry.getStyle()).toAsset(),
    ]);
    const { box, screenCoordinates } = pictureAround(pixel, view, mapSize);
    return {
      kind: 'wms',
      ...asked,
      boundingBox: reorderBox(box, 'enu', asked.currentDisplayCrs.getAxes()),
      layerNames: [layerName],
      mapSize,
      maxFeatures: maxFeaturesCount,
      screenCoordinates,
      style,
    };
  },

  async wfs(question, { models }) {
    const { feature, isHit, asked } = question;
    const hitFeature = isHit
      ? await models.coordinatesTransformer.transformGeometry(feature, asked.currentDisplayCrs)
      : undefined;
    return { kind: 'wfs', ...(await askAroundPoint(question)), hitFeature };
  },

  async qapt(question) {
    const sources = await question.asked.clusterDataset.getSources();
    const entries = await Promise.all(
      sources.filter(QaptLayerFsd.is).map((source) => source.getLegendEntries()),
    );
    const qaptLegendEntries = entries.flatMap((own) => own ?? []);
    return { kind: 'qapt', ...(await askAroundPoint(question)), qaptLegendEntries };
  },

  async db({ feature, metadata, asked }) {
    if (metadata === undefined) return undefined;
    const featureMoniker = metadata.getFeatureClassId();
    checkIfIsNonEmptyString('featureMoniker', featureMoniker);
    return { kind: 'db', ...asked, feature, featureMoniker };
  },
} satisfies Record<string, EntryPreparator>;

export type PreparatorKind = keyof typeof preparators;

/**
 * The view, moved sideways by whole widths until it holds the pixel. Past the date line the map shows a copy of the
 * world: the tapped place itself lies far off the screen, and services refuse a pixel outside their picture.
 */
function pictureAround({ x, y }: ScreenPoint, [west, south, east, north]: EastNorthBox, size: ScreenPoint) {
  const widths = Math.floor(x / size.x);
  const shift = widths * (east - west);
  const box: EastNorthBox = [west + shift, south, east + shift, north];
  return { box, screenCoordinates: { x: x - widths * size.x, y } };
}

/** Level by level: a layer near the root wins over a deeper one of the same name. */
function findLayer(level: readonly LayerRecord[], name: string): LayerRecord | undefined {
  if (level.length === 0) return undefined;
  const below = (): LayerRecord[] => level.flatMap(({ layers }) => layers ?? []);
  return level.find((layer) => layer.name === name) ?? findLayer(below(), name);
}

async function askAroundPoint({ adapter, position, entry, asked }: Question): Promise<AskedAroundPoint> {
  const { currentDisplayCrs } = asked;
  const [[west, south, east, north], size, { x, y }] = await Promise.all([
    adapter.getBoundingBox(),
    adapter.getSize(),
    adapter.getScreenCoordinatesForPosition(position),
  ]);
  const toOwnAxes = AxisOrderMapperCreator('enu', currentDisplayCrs.getAxes());
  // On the plane: on a way over degrees, a corner past the date line would land at the other end of the world.
  const cornerAt = (right: number, down: number): Position =>
    toOwnAxes([
      west + ((x + right * tolerance) * (east - west)) / size.x,
      north - ((y + down * tolerance) * (north - south)) / size.y,
    ]);
  const ring = [cornerAt(-1, 1), cornerAt(1, 1), cornerAt(1, -1), cornerAt(-1, -1)] as const;
  return {
    ...asked,
    polygonGeometryAroundPoint: {
      type: 'Polygon',
      coordinates: [[...ring, ring[0]]],
      crsCode: currentDisplayCrs.getCode(),
    },
    style: await (await (await entry.getStyle()).getFeatureInfoStyle()).toAsset(),
  };
}

function createPreparator(
  kind: PreparatorKind,
  cluster: CrsAwareCluster,
  holds: (feature: Feature) => boolean,
  inputs: PreparatorInputs,
): FeatureInfoHelperDataPreparator {
  const prepareEntry: EntryPreparator = preparators[kind];
  return {
    async prepare(adapter, position, feature, metadata) {
      const tap = { adapter, position, feature, isHit: holds(feature), metadata, cluster };
      const answers = cluster.getLegendEntries().map(async (entry) => {
        const clusterDataset = await entry.getDataset();
        const [source] = await clusterDataset.getSources();
        if (source === undefined || (await entry.isLocatable()) === false) return undefined;
        try {
          // The map may be shown with other axes than those of its code; filters and services know only these.
          const currentDisplayCrs = await inputs.models.crsManager.getCRS(cluster.crs.getCode());
          const asked = { clusterDataset, source, currentDisplayCrs };
          return await prepareEntry({ ...tap, entry, asked }, inputs);
        } catch (error) {
          return { kind: 'failed', clusterDataset, source, error } as const;
        }
      });
      return (await Promise.all(answers)).filter((answer) => answer !== undefined);
    },
  };
}

/** The same layers, answering taps with helper data of one kind. Layers of shapes tell which features they hold. */
export const answeringTaps =
  <L>(
    kind: PreparatorKind,
    createLayer: LayerCreator<L>,
    inputs: PreparatorInputs,
    holds: (layer: L, feature: Feature) => boolean = () => false,
  ): LayerCreator<L> =>
  async (cluster, ...more) => {
    const state = await createLayer(cluster, ...more);
    if (!state.displayed) return state;
    const preparator = createPreparator(kind, cluster, (feature) => holds(state.layer, feature), inputs);
    return { ...state, featureInfoHelperDataPreparator: preparator };
  };
