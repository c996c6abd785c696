import { createAsyncGeometryFactory } from './builders';
import {
  BoundingBoxConverter,
  CoordinatesTransformer,
  type ImageTransformers,
} from './coordinates-transformer';
import { type CrsManagerInputs, createCrsManager } from './crs-manager';
import { UtmQuobe } from './utm';

export interface GeoInputs extends CrsManagerInputs {
  readonly imageTransformers?: ImageTransformers | undefined;
}

/** What finds coordinate systems and moves data between them, for one configuration load. */
export function createGeo({ imageTransformers, ...crsInputs }: GeoInputs) {
  const crsManager = createCrsManager(crsInputs);
  const coordinatesTransformer = new CoordinatesTransformer(imageTransformers);
  const boundingBoxConverter = new BoundingBoxConverter(coordinatesTransformer);
  const asyncGeometryFactory = createAsyncGeometryFactory(crsManager);
  const utmHelper = new UtmQuobe(crsManager, coordinatesTransformer);
  return { utmHelper, crsManager, coordinatesTransformer, boundingBoxConverter, asyncGeometryFactory };
}
