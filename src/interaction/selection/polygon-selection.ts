import { FeatureReference } from '../../data';
import {
  type CrsBase,
  converterBetween,
  type Feature,
  type GeoData,
  GeometryHelper,
  type MapSpaceCRS,
  type Point,
  type Position,
} from '../../geo';
import { linesOfItem } from '../../geo/coordinate-extractors';
import type { Translator } from '../../kernel/contracts';
import { getLogger, logFailure } from '../../kernel/logging';
import { Turns } from '../../kernel/turns';
import type { FeaturesProvider } from '../../map';
import type { Drawing, DrawingScenarioBuilder } from '../drawing';
import type { SelectedFeaturesHandle } from './feature-selection';

export interface PolygonSelectionInputs {
  readonly drawingScenarioBuilderFactory: Drawing['drawingScenarioBuilderFactory'];
  readonly featuresProvider: Pick<FeaturesProvider, 'filterFeaturesAndMetadataByPredicate'>;
  readonly selectedFeaturesHandle: SelectedFeaturesHandle;
  readonly currentCrsProvider: { getCurrentDisplayCrs(): Promise<CrsBase> };
  readonly i18n: Translator;
}

const logger = getLogger('PolygonSelectionController');

/** Lets the user draw one polygon after the other. Each toggles the drawn features that lie wholly inside it. */
export class PolygonSelectionController {
  private builder: DrawingScenarioBuilder | undefined;
  private loop: Promise<void> | undefined;

  constructor(private readonly inputs: PolygonSelectionInputs) {}

  /** Done as soon as the drawing listens. */
  readonly startSelection = async (): Promise<void> => {
    const { drawingScenarioBuilderFactory, i18n } = this.inputs;
    const saying = (text: string) => ({ message: i18n.getTranslation('Drawing', text) });
    this.builder = (await drawingScenarioBuilderFactory.create()).addOperation('polygon', {}, (polygon) =>
      polygon
        .acquirePoint(saying('Place first point'))
        .acquirePoint(saying('Place next point'))
        .acquirePoint(saying('Place next point'))
        .acquireMultiPoint(saying('Place next point (hold to complete)')),
    );
    this.loop = this.selectWith(this.builder);
    this.loop.catch(logFailure(logger, 'Selecting by a polygon'));
  };

  /** Removes the drawing. Fails afterwards if the selection had failed. */
  readonly endSelection = async (): Promise<void> => {
    const { builder, loop } = this;
    this.builder = undefined;
    this.loop = undefined;
    await builder?.clear().finally(builder.dispose);
    await loop;
  };

  private async selectWith(builder: DrawingScenarioBuilder): Promise<void> {
    while (this.builder === builder) {
      const corners = await builder.execute();
      if (corners === undefined) return;
      await this.toggleInside(corners);
      if (this.builder === builder) await builder.clear();
    }
  }

  private async toggleInside(corners: readonly Point[]): Promise<void> {
    const { selectedFeaturesHandle } = this.inputs;
    const references = await this.findInside(corners);
    if (references.length === 0) return logger.warn('There is no features inside drawn polygon');
    const selected = new Set((await selectedFeaturesHandle.getModel()).map((each) => each.getId()));
    await Promise.all([
      selectedFeaturesHandle.add(references.filter((each) => !selected.has(each.getId()))),
      selectedFeaturesHandle.remove(references.filter((each) => selected.has(each.getId()))),
    ]);
  }

  private async findInside(corners: readonly Point[]): Promise<FeatureReference[]> {
    const { featuresProvider, currentCrsProvider } = this.inputs;
    const isInside = insideTest(corners, await currentCrsProvider.getCurrentDisplayCrs());
    const references: FeatureReference[] = [];
    const turns = new Turns();
    for (const { feature, metadata } of await featuresProvider.filterFeaturesAndMetadataByPredicate()) {
      if (isInside(feature)) references.push(new FeatureReference(feature.getId()!, metadata.featureClassId));
      if (turns.isOver()) await turns.next();
    }
    return references;
  }
}

/** Metres from the equator. */
const mercatorEdge = 20_037_508;

/** Tests in the plane of the map, where the polygon's edges are straight. In degrees they would run elsewhere. */
function insideTest(corners: readonly Point[], displayCrs: CrsBase): (feature: Feature) => boolean {
  const plane = (displayCrs as MapSpaceCRS).withAxes('enu');
  const converterFor = (data: GeoData) => {
    const degrees = data.getCRS() as MapSpaceCRS;
    const convert = converterBetween(degrees, plane);
    if (plane.getCode() !== 'EPSG:3857') return convert;
    // Mercator only stretches latitudes. Past the date line its map goes on, where a conversion would begin anew; at the
    // poles it ends, and shows all that lies further at its edge.
    const longitude = degrees.getAxes().startsWith('e') ? 0 : 1;
    return (position: Position): Position => {
      const [, y] = convert(position);
      return [position[longitude], Math.max(-mercatorEdge, Math.min(y, mercatorEdge))];
    };
  };
  const ring = corners.map((corner) => converterFor(corner)(corner.getCoords()));
  return (feature) => {
    const toPlane = converterFor(feature);
    const isInside = (vertex: Position) => GeometryHelper.isPointInsidePolygon(toPlane(vertex), ring);
    try {
      return linesOfItem(feature).every((line) => line.every(isInside));
    } catch {
      // A position at "no data" has no place on the map.
      return false;
    }
  };
}
