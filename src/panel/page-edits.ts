import { FeatureChunk, type FeatureReference } from '../data';
import { PromiseLocker } from '../kernel/locks';
import type { PropertiesChange } from './attributes/attributes-panel';
import type { FeatureAttributesController, FeatureProjection } from './feature-attributes-controller';

type Pages = readonly FeatureProjection[];

/** The edited attributes of a feature, with what the field showed where that breaks a rule. */
export type Edits = ReadonlyMap<string, unknown>;

/**
 * Records the changes of a panel's fields, and knows of them what the change handles don't. Recording and reading take
 * turns, so that a page shows all that was changed before it opened.
 */
export class PageEdits {
  private readonly locker = new PromiseLocker('PageEdits');
  /** The attributes that were changed on a page, even if back to what is stored. */
  private touched = new WeakMap<FeatureProjection, Set<string>>();
  /** The edits that break a rule, by the id of their feature's reference. They outlast their page. */
  private readonly invalid = new Map<string, { page: FeatureProjection; edits: Map<string, unknown> }>();
  /** The text that is being typed may arrive when its page has gone. */
  private lastRead: FeatureProjection | undefined;

  constructor(private readonly controller: FeatureAttributesController) {}

  readonly record = this.locker.liftToLocked(
    async ({ featureReference, properties, refused }: PropertiesChange, pages: Pages): Promise<void> => {
      if (featureReference === undefined) {
        throw new Error('IllegalState: Received property change before current feature has been set');
      }
      await this.controller.updateFeature(featureReference, new FeatureChunk(null, properties));
      const names = Object.keys(properties);
      const former = this.invalid.get(featureReference.getId());
      const page = [...pages, this.lastRead, former?.page].find((other) =>
        other?.getFeatureReference().equals(featureReference),
      );
      if (page === undefined) return;
      this.touched.set(page, new Set([...(this.touched.get(page) ?? []), ...names]));
      const edits = former?.edits ?? new Map();
      for (const name of names) {
        if (refused === undefined) edits.delete(name);
        else edits.set(name, refused);
      }
      this.invalid.set(featureReference.getId(), { page, edits });
    },
  );

  /** The feature with its edits, which is null when it is deleted. */
  readonly read = this.locker.liftToLocked(async (page: FeatureProjection) => {
    this.lastRead = page;
    const [feature, pending] = await Promise.all([
      this.controller.getFeatureByReference(page.getFeatureReference()),
      this.controller.getEditedAttributes(page.getFeatureReference()),
    ]);
    const invalid = this.invalid.get(page.getFeatureReference().getId())?.edits;
    const names = [...pending, ...(this.touched.get(page) ?? [])];
    return { feature, edits: new Map(names.map((name) => [name, invalid?.get(name)])) };
  });

  readonly clear = this.locker.liftToLocked(async (): Promise<void> => {
    await this.controller.clearChanges();
    this.touched = new WeakMap();
  });

  /**
   * A page with a pending edit that breaks a rule, apart from the one whose fields were just found valid. It may be a
   * former one: a commit takes all edits of the pages' sources.
   */
  async findRefused(
    pages: Pages,
    valid: FeatureReference | undefined,
  ): Promise<FeatureProjection | undefined> {
    if (valid) this.invalid.delete(valid.getId());
    const monikers = new Set(pages.map((page) => page.getFeatureReference().getMoniker()));
    for (const { page, edits } of this.invalid.values()) {
      const reference = page.getFeatureReference();
      if (edits.size === 0 || !monikers.has(reference.getMoniker())) continue;
      const pending = await this.controller.getEditedAttributes(reference);
      if (pending.some((name) => edits.has(name))) return page;
    }
    return undefined;
  }
}
