import type { Platform } from '../device/platform';
import { EntrySetHandle } from '../kernel/handles';
import type { Lifetime } from '../kernel/lifetime';
import type { Models } from '../model/models';
import type { Services } from '../services';
import type { Workspace } from '../workspace';
import type { FeatureReference } from './feature-reference';

export interface DataInputs {
  readonly models: Models;
  readonly services: Services;
  readonly workspace: Workspace;
  readonly platform: Platform;
  readonly lifetime: Lifetime;
}

/** Where the features of one configuration load come from, and what is done to them. */
export function createData(_inputs: DataInputs) {
  return {
    selectedFeaturesHandle: new EntrySetHandle<FeatureReference>({ extractKey: (entry) => entry.getId() }),
  };
}

export type Data = ReturnType<typeof createData>;
