/*
 * Carries picked features out of the search together with their metadata. A pair checks both of
 * its parts when it is made, and the collection checks only its list, because the pairs in it may
 * still be pending. Reads of the contents answer through promises, and the collection awaits its
 * pairs anew for each read, so a single pair that fails makes the whole read fail.
 */
import type { Feature } from '../geo';
import { checkThat, isObject } from '../kernel/checks';
import { IdGen } from '../kernel/ids';
import { isPromise, type Pending } from '../kernel/promises';
import type { FeatureMetadata } from '../map';

/** How picked hits leave the search bar: each with the source and the dataset that it comes from. */

function checkAtHand(name: string, value: unknown): void {
  if (value === null) throw new Error(`ArgumentNull: ${name} is null`);
  // A promise is an object too, so it is refused separately: a pending part has to be awaited
  // before its pair is made.
  checkThat(isObject(value) && !isPromise(value), `Invalid ${name} provided`);
}

export class FeatureAndMetadataModel {
  private readonly id = IdGen();

  constructor(
    private readonly feature: Feature,
    private readonly metadata: FeatureMetadata,
  ) {
    checkAtHand('feature', feature);
    checkAtHand('metadata', metadata);
  }

  readonly getId = (): string => this.id;
  readonly getFeature = async (): Promise<Feature> => this.feature;
  readonly getMetadata = async (): Promise<FeatureMetadata> => this.metadata;
  readonly toAsset = async () => ({ id: this.id, feature: this.feature, metadata: this.metadata });
}

/** An empty one says that nothing is picked any longer. */
export class FeatureAndMetadataCollectionModel {
  private readonly id = IdGen();

  constructor(private readonly pairs: readonly Pending<FeatureAndMetadataModel>[]) {
    checkAtHand('featureAndMetadataCollection', pairs);
  }

  readonly getId = (): string => this.id;
  readonly getFeatureAndMetadataCollection = (): Promise<FeatureAndMetadataModel[]> =>
    Promise.all(this.pairs);
  readonly getFeatureCollection = (): Promise<Feature[]> => this.ofEach((pair) => pair.getFeature());
  readonly toAsset = async () => ({
    id: this.id,
    featureAndMetadataCollection: await this.ofEach((pair) => pair.toAsset()),
  });

  /**
   * The answers keep the order of the pairs, whichever arrives first, and an empty list gives an
   * empty array.
   */
  private ofEach<T>(read: (pair: FeatureAndMetadataModel) => Promise<T>): Promise<T[]> {
    return Promise.all(this.pairs.map(async (pair) => read(await pair)));
  }
}
