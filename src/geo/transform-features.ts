import { getLogger } from '../kernel/logging';
import type { CoordinatesTransformer } from './coordinates-transformer';
import type { CrsBase } from './crs';
import { type Feature, FeatureCollection } from './feature';
import { EmptyGeometry } from './geometry';

const logger = getLogger('CoordinatesTransformer');

/** Features of one CRS, all at once; when that fails, one by one, so that a place outside the CRS costs only itself. */
export async function transformFeatures(
  features: readonly Feature[],
  crs: CrsBase,
  { transformGeometry }: Pick<CoordinatesTransformer, 'transformGeometry'>,
): Promise<Feature[]> {
  if (features.length === 0) return [];
  const transformOne = (feature: Feature): Promise<Feature> =>
    transformGeometry(feature, crs).catch((error) => {
      logger.warn(`The feature ${feature.getId()} has no place in ${crs.getCode()}`, error);
      return feature.copyWith(EmptyGeometry, feature.getProperties(), feature.getId());
    });
  return transformGeometry(new FeatureCollection(features), crs).then(
    (collection) => [...collection.getFeatures()],
    () => Promise.all(features.map(transformOne)),
  );
}
