/*
 * Wires the coordinate services together from one set of inputs. The CRS manager comes first
 * because the other services are built on it, directly or through the transformer. A second call
 * makes a separate set that shares no service objects with the first.
 */
import { createAsyncGeometryFactory } from './builders';
import { BoundingBoxConverter, CoordinatesTransformer } from './coordinates-transformer';
import { type CrsManagerInputs, createCrsManager } from './crs-manager';
import { createImageTransformers, type ProcessHandles } from './images/image-transformers';
import { UtmQuobe } from './utm';

export type GeoInputs = CrsManagerInputs & ProcessHandles;

/** What finds coordinate systems and moves data between them, for one configuration load. */
export function createGeo(inputs: GeoInputs) {
  const crsManager = createCrsManager(inputs);
  // The box converter and the helper below receive this same instance, so the image conversions
  // set up here apply to them too.
  const coordinatesTransformer = new CoordinatesTransformer(createImageTransformers(crsManager, inputs));
  const boundingBoxConverter = new BoundingBoxConverter(coordinatesTransformer);
  const asyncGeometryFactory = createAsyncGeometryFactory(crsManager);
  const utmHelper = new UtmQuobe(crsManager, coordinatesTransformer);
  return { utmHelper, crsManager, coordinatesTransformer, boundingBoxConverter, asyncGeometryFactory };
}
