import type { PlainObject } from '../kernel/checks';
import type { ModelFactories } from '../model/document/model-manager';

/** Documents may use what this edition does not offer: such records are carried along, so that the map opens. */
const carriedRecord = {
  create: (asset: object) => ({
    getId: () => (asset as PlainObject).id,
    toAsset: async () => asset,
  }),
};

export const unreadCategories: ModelFactories = { process: carriedRecord };
