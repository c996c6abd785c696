import { checkThat, hasMethod } from '../kernel/checks';

/** Names one feature of one source: for the selection, the panel, the pending edits and the map. */
export class FeatureReference {
  constructor(
    private readonly featureId: string,
    private readonly moniker: string,
  ) {
    for (const [name, value] of Object.entries({ featureId, moniker })) {
      checkThat(typeof value === 'string', `${name} must be a string`);
      checkThat(value !== '', `${name} must not be empty`);
    }
  }

  /** Unique among all sources. */
  getId(): string {
    return `{${this.moniker}}${this.featureId}`;
  }

  getFeatureId(): string {
    return this.featureId;
  }

  getMoniker(): string {
    return this.moniker;
  }

  equals(other: unknown): boolean {
    return hasMethod(other, 'getId') && (other as FeatureReference).getId() === this.getId();
  }
}
