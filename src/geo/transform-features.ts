import { getLogger } from '../kernel/logging';
import { Turns } from '../kernel/turns';
import type { CoordinatesTransformer } from './coordinates-transformer';
import type { CrsBase } from './crs';
import { type Feature, FeatureCollection } from './feature';
import { EmptyGeometry } from './geometry';

const logger = getLogger('CoordinatesTransformer');
/** Features between two looks at the clock. */
const stepSize = 100;

/** Features of one CRS, all at once; when that fails, one by one, so that a place outside the CRS costs only itself. */
export async function transformFeatures(
  features: readonly Feature[],
  crs: CrsBase,
  { transformGeometry }: Pick<CoordinatesTransformer, 'transformGeometry'>,
  turns = new Turns(),
): Promise<Feature[]> {
  if (features.length === 0) return [];
  const transformOne = (feature: Feature): Promise<Feature> =>
    transformGeometry(feature, crs).catch((error) => {
      logger.warn(`The feature ${feature.getId()} has no place in ${crs.getCode()}`, error);
      return feature.copyWith(EmptyGeometry, feature.getProperties(), feature.getId());
    });
  try {
    return [...(await transformGeometry(new FeatureCollection(features), crs, turns)).getFeatures()];
  } catch (error) {
    if (!turns.isWanted()) throw error;
  }
  const moved: Feature[] = [];
  for (let start = 0; start < features.length; start += stepSize) {
    moved.push(...(await Promise.all(features.slice(start, start + stepSize).map(transformOne))));
    if (turns.isOver()) await turns.next();
  }
  return moved;
}
