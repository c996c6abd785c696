import type { ChangeEvents } from '../../data';
import type { Feature } from '../../geo';
import type { Listenable } from '../../kernel/contracts';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';

/** How the edits of a feature source reach a layer that shows it, without a new read. */

/** Carries its changes out in the order in which they were asked for. */
export interface WritableFeatureLayer {
  insertFeatures(features: readonly Feature[]): Promise<void>;
  updateFeatures(features: readonly Feature[]): Promise<void>;
  deleteFeaturesByIds(featureIds: readonly string[]): Promise<unknown>;
}

export type AppendingStrategy = (
  featureLayer: WritableFeatureLayer,
  changeHandle: Listenable<ChangeEvents>,
  lifetime: Lifetime,
) => void;

const logger = getLogger('FeatureLayerAppendingStrategy');

/** An edit does not wait for the map, nor fail with it. */
const show = (change: Promise<unknown>): void => void change.catch(logFailure(logger, 'Showing an edit'));

/** Every change shows at once. */
export const LiveFeatureLayerAppendingStrategy: AppendingStrategy = (layer, changeHandle, lifetime) => {
  lifetime.on(changeHandle, 'features-created', (_event, features) => show(layer.insertFeatures(features)));
  lifetime.on(changeHandle, 'features-updated', (_event, { features }) =>
    show(layer.updateFeatures(features.filter((feature) => feature !== null))),
  );
  lifetime.on(changeHandle, 'features-deleted', (_event, ids) => show(layer.deleteFeaturesByIds(ids)));
};

/** Only what the store has taken shows, under the ids that it gave. */
export const PersistedOnlyFeatureLayerAppendingStrategy: AppendingStrategy = (
  layer,
  changeHandle,
  lifetime,
) => {
  lifetime.on(changeHandle, 'features-persisted', (_event, stored) => {
    const { createdFeatures, updatedFeatures, deletedFeatureIds } = stored;
    if (createdFeatures.length > 0) show(layer.insertFeatures(createdFeatures.map(({ feature }) => feature)));
    if (deletedFeatureIds.length > 0) show(layer.deleteFeaturesByIds(deletedFeatureIds));
    for (const { temporaryId, feature } of updatedFeatures) {
      if (feature?.getId() === temporaryId) {
        show(layer.updateFeatures([feature]));
        continue;
      }
      if (feature) show(layer.insertFeatures([feature]));
      if (temporaryId) show(layer.deleteFeaturesByIds([temporaryId]));
    }
  });
};

export const appendingStrategyFor = (sourceType: string | undefined): AppendingStrategy =>
  sourceType === 'inMemoryStore'
    ? LiveFeatureLayerAppendingStrategy
    : PersistedOnlyFeatureLayerAppendingStrategy;
