import { FeatureChunk, type FeatureReference } from '../data';
import { PromiseLocker } from '../kernel/locks';
import type { PropertiesChange } from './attributes/attributes-panel';
import type { FeatureAttributesController, FeatureProjection } from './feature-attributes-controller';

type Pages = readonly FeatureProjection[];

/**
 * Records the changes of a panel's fields, and knows of them what the change handles don't. Recording and reading take
 * turns, so that a page shows all that was changed before it opened.
 */
export class PageEdits {
  private readonly locker = new PromiseLocker('PageEdits');
  /** The attributes that were changed on a page, even if back to what is stored. */
  private touched = new WeakMap<FeatureProjection, Set<string>>();
  /** The attributes whose edits break a rule, by the id of their feature's reference. Edits outlast their page. */
  private readonly invalid = new Map<string, Set<string>>();

  constructor(private readonly controller: FeatureAttributesController) {}

  readonly record = this.locker.liftToLocked(
    async ({ featureReference, properties, isValid }: PropertiesChange, pages: Pages): Promise<void> => {
      if (featureReference === undefined) {
        throw new Error('IllegalState: Received property change before current feature has been set');
      }
      await this.controller.updateFeature(featureReference, new FeatureChunk(null, properties));
      const names = Object.keys(properties);
      const page = pages.find((other) => other.getFeatureReference().equals(featureReference));
      if (page) this.touched.set(page, new Set([...(this.touched.get(page) ?? []), ...names]));
      const invalid = this.invalid.get(featureReference.getId()) ?? new Set();
      for (const name of names) invalid[isValid ? 'delete' : 'add'](name);
      this.invalid.set(featureReference.getId(), invalid);
    },
  );

  /** The feature with its edits, which is null when it is deleted. */
  readonly read = this.locker.liftToLocked(async (page: FeatureProjection) => {
    const [feature, pending] = await Promise.all([
      this.controller.getFeatureByReference(page.getFeatureReference()),
      this.controller.getEditedAttributes(page.getFeatureReference()),
    ]);
    return { feature, editedNames: new Set([...pending, ...(this.touched.get(page) ?? [])]) };
  });

  readonly clear = this.locker.liftToLocked(async (): Promise<void> => {
    await this.controller.clearChanges();
    this.touched = new WeakMap();
  });

  /** The first page with a pending edit that breaks a rule, apart from the one whose fields were just found valid. */
  async findRefused(
    pages: Pages,
    valid: FeatureReference | undefined,
  ): Promise<FeatureProjection | undefined> {
    if (valid) this.invalid.delete(valid.getId());
    for (const page of pages) {
      const invalid = this.invalid.get(page.getFeatureReference().getId());
      if (!invalid?.size) continue;
      const pending = await this.controller.getEditedAttributes(page.getFeatureReference());
      if (pending.some((name) => invalid.has(name))) return page;
    }
    return undefined;
  }
}
