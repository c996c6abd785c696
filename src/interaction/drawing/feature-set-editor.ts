import type { ChangeEvents, ChangeHandle, Chunk } from '../../data';
import type { Feature } from '../../geo';
import { checkIfIsObject } from '../../kernel/checks';

/** Edits the features of one change handle. Each edit answers what the handle announces of it. */
export class FeatureSetEditor {
  constructor(private readonly changeHandle: ChangeHandle) {
    checkIfIsObject('changeHandle', changeHandle);
  }

  /** Those that were inserted and not deleted since. */
  readonly getFeatures = (): Feature[] =>
    this.changeHandle.getCreatedFeatures(this.changeHandle.getCurrentRevision());

  readonly insertFeatures = (features: readonly Chunk[]) =>
    this.edit('features-created', () => this.changeHandle.createFeatures(features));

  readonly updateFeatures = (ids: readonly string[], chunk: Chunk) =>
    this.edit('features-updated', () => this.changeHandle.updateFeatures(ids, chunk));

  readonly deleteFeatures = (ids: readonly string[]) =>
    this.edit('features-deleted', () => this.changeHandle.deleteFeatures(ids));

  readonly insertFeature = (feature: Chunk) => this.insertFeatures([feature]);
  readonly updateFeature = (id: string, chunk: Chunk) => this.updateFeatures([id], chunk);
  readonly deleteFeature = (id: string) => this.deleteFeatures([id]);

  readonly clear = () => this.deleteFeatures(this.getFeatures().map((feature) => feature.getId()!));

  /** An announcement goes to those who listened when the change was made, so no edit hears another's. */
  private edit<E extends keyof ChangeEvents>(event: E, change: () => unknown): Promise<ChangeEvents[E]> {
    return new Promise((resolve) => {
      const answer = (_event: E, payload: ChangeEvents[E]) => resolve(payload);
      this.changeHandle.on(event, answer);
      try {
        change();
      } finally {
        this.changeHandle.off(event, answer);
      }
    });
  }
}
