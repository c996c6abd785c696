import type { ChangeHandle, Chunk } from '../../data';
import { compArrays } from '../../kernel/arrays';

/** How to make one feature. */
export interface Recipe {
  /** The feature stays the same one, with the same id, for as long as its key comes again. */
  readonly key: number;
  /** All that the feature depends on, compared by identity. */
  readonly inputs: readonly unknown[];
  readonly make: () => Chunk;
}

export type FeatureWriter = Pick<ChangeHandle, 'createFeatures' | 'updateFeature' | 'deleteFeatures'>;

/** Makes the features of a change handle follow a list of recipes, and writes only what differs. */
export class DerivedFeatures {
  private readonly written = new Map<number, { readonly id: string; inputs: readonly unknown[] }>();

  constructor(private readonly changeHandle: FeatureWriter) {}

  idOf(key: number): string | undefined {
    return this.written.get(key)?.id;
  }

  write(recipes: readonly Recipe[]): void {
    const missing: Recipe[] = [];
    for (const recipe of recipes) {
      const held = this.written.get(recipe.key);
      if (held === undefined) missing.push(recipe);
      else if (!compArrays(held.inputs, recipe.inputs)) {
        this.changeHandle.updateFeature(held.id, recipe.make());
        held.inputs = recipe.inputs;
      }
    }
    if (missing.length > 0) this.create(missing);
    if (this.written.size > recipes.length) this.keepOnly(new Set(recipes.map(({ key }) => key)));
  }

  /** As one list: the map sorts its shapes anew after each creation. */
  private create(recipes: readonly Recipe[]): void {
    const features = this.changeHandle.createFeatures(recipes.map(({ make }) => make()));
    for (const [at, { key, inputs }] of recipes.entries()) {
      this.written.set(key, { id: features[at]!.getId()!, inputs });
    }
  }

  private keepOnly(keys: ReadonlySet<number>): void {
    const gone = [...this.written].filter(([key]) => !keys.has(key));
    for (const [key] of gone) this.written.delete(key);
    this.changeHandle.deleteFeatures(gone.map(([, { id }]) => id));
  }
}
