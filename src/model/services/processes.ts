import { nullThenObject } from '../argument-checks';
import { field, id, recordKind, requiredReference, storedType } from '../kit';

/** A model on the geoprocessing server, which converts between an image and the ground. */
export const GeoprocessingProcess = recordKind(
  'GeoprocessingProcess',
  { type: 'geoprocessingServiceProcess', checks: nullThenObject() },
  {
    id,
    model: field<string>(),
    provides: field<'imageToGround' | 'groundToImage'>(),
    type: storedType,
    service: requiredReference('service'),
  },
);
