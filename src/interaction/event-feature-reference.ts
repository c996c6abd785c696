import { FeatureReference } from '../data';
import { checkIfIsObject, checkIfIsObjectWithMethods } from '../kernel/checks';
import type { FeatureEvent } from '../map';

export const EventBasedFeatureReferenceFactory = {
  /** Names the feature under the finger. Fails for the bare map, and for a feature without an id. */
  create(event: FeatureEvent): FeatureReference {
    checkIfIsObject('event', event);
    checkIfIsObjectWithMethods('feature', event.feature, ['getId']);
    checkIfIsObjectWithMethods('metadata', event.metadata, ['getFeatureClassId']);
    return new FeatureReference(event.feature.getId()!, event.metadata!.getFeatureClassId());
  },
};
