import type { ChangeHandle, Chunk } from '../../data';
import { compArrays } from '../../kernel/arrays';

/** What one feature is made of. */
export interface Recipe<Inputs> {
  /** The feature stays the same one, with the same id, for as long as its key comes again. */
  readonly key: number;
  /** All that the feature depends on, compared by identity. */
  readonly inputs: Inputs;
}

export type FeatureWriter = Pick<ChangeHandle, 'createFeatures' | 'updateFeature' | 'deleteFeatures'>;

/** Makes the features of a change handle follow a list of recipes, and writes only what differs. */
export class DerivedFeatures<Inputs extends readonly unknown[]> {
  private readonly written = new Map<number, { readonly id: string; inputs: Inputs }>();

  constructor(
    private readonly changeHandle: FeatureWriter,
    private readonly make: (inputs: Inputs) => Chunk,
  ) {}

  idOf(key: number): string | undefined {
    return this.written.get(key)?.id;
  }

  /** The features of keys that don't come again are deleted. */
  write(recipes: readonly Recipe<Inputs>[]): void {
    this.writeSome(recipes);
    if (this.written.size > recipes.length) this.keepOnly(new Set(recipes.map(({ key }) => key)));
  }

  /** All other features stay as they are. */
  writeSome(recipes: readonly Recipe<Inputs>[]): void {
    const missing: Recipe<Inputs>[] = [];
    for (const recipe of recipes) {
      const held = this.written.get(recipe.key);
      if (held === undefined) missing.push(recipe);
      else if (!compArrays(held.inputs, recipe.inputs)) {
        this.changeHandle.updateFeature(held.id, this.make(recipe.inputs));
        held.inputs = recipe.inputs;
      }
    }
    if (missing.length > 0) this.create(missing);
  }

  /** As one list: the map sorts its shapes anew after each creation. */
  private create(recipes: readonly Recipe<Inputs>[]): void {
    const features = this.changeHandle.createFeatures(recipes.map(({ inputs }) => this.make(inputs)));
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
