import { checkThat, hasMethod, isAbsent, isObject, type PlainObject } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { getSchema, merge } from './asset-utils';
import type { AssetsDescription } from './assets-description';

/** Answers one asset document, as a record or as JSON text. */
export type AssetFactory = () => unknown;

/** The base of sources that supply several documents at once. */
export class MultiAssetFactoryProvider {
  getFactories(): Promise<readonly AssetFactory[]> {
    return Promise.reject(new Error('NotImplemented'));
  }
}

export type AssetsProvider = AssetFactory | MultiAssetFactoryProvider;

/** The assets of one category by their ids. */
export type AssetsById = Readonly<Record<string, PlainObject>>;

const logger = getLogger('AssetsRepository');

/**
 * The one store of a context's assets. It asks its sources on the first call, merges their documents and keeps the
 * outcome, also a failed one. Callers get the stored records themselves and do not change them.
 */
export class AssetsRepository {
  private readonly sources: readonly AssetsProvider[];
  private store: Promise<PlainObject> | undefined;

  constructor(
    private readonly assetsDescription: AssetsDescription,
    assetFactories: readonly AssetsProvider[] | AssetsProvider,
    private readonly assetsTransformer: { transform(asset: PlainObject): PlainObject },
  ) {
    checkThat(hasMethod(assetsTransformer, 'transform'), 'assetsTransformer is not valid AssetsTransformer');
    this.sources = listOfSources(assetFactories);
    checkDescription(assetsDescription);
    if (this.sources.length === 0) {
      throw new Error('The assetFactory was not provided or was null or empty');
    }
  }

  /** All top-level members of the merged document, and for each category a record of its assets by id. */
  readonly getRawAsset = (): Promise<PlainObject> => {
    this.store ??= this.load();
    return this.store;
  };

  /** One asset, or without an id all of the category. */
  readonly getAsset: {
    (category: string): Promise<AssetsById>;
    (category: string, id: string): Promise<PlainObject>;
  } = async (category: string, id?: string): Promise<never> => {
    const assets = await this.assetsOf(category);
    if (isAbsent(id)) return assets as never;
    if (!Object.hasOwn(assets, id)) throw new Error(`Asset with provided id was not found (${id}).`);
    return assets[id] as never;
  };

  readonly findAssets = async (
    category: string,
    predicate: (asset: PlainObject) => unknown,
  ): Promise<PlainObject[]> => {
    const assets = Object.values(await this.assetsOf(category));
    const answers = await Promise.all(assets.map(async (asset) => predicate(asset)));
    return assets.filter((_asset, index) => answers[index]);
  };

  private async assetsOf(category: string): Promise<AssetsById> {
    if (!Object.hasOwn(this.assetsDescription, category)) throw new Error(`Unknown asset type: ${category}`);
    return (await this.getRawAsset())[category] as AssetsById;
  }

  private async load(): Promise<PlainObject> {
    const factories = await Promise.all(
      this.sources.map((source) =>
        source instanceof MultiAssetFactoryProvider ? source.getFactories() : [source],
      ),
    );
    const answers = await Promise.all(factories.flat().map(async (factory) => factory()));
    const documents = answers.map((answer) => this.toCurrentVersion(parseDocument(answer)));
    warnOfOtherSchemas(documents);
    const merged = documents.reduce(merge, {});
    const { assetsDescription } = this;
    return {
      ...Object.fromEntries(
        Object.entries(merged).filter(([name]) => !Object.hasOwn(assetsDescription, name)),
      ),
      ...Object.fromEntries(
        Object.entries(assetsDescription).map(([category, { transportContainerName }]) => [
          category,
          byId(merged[transportContainerName]),
        ]),
      ),
    };
  }

  private toCurrentVersion(document: PlainObject): PlainObject {
    if (isObject(document) && Object.keys(document).length === 0) return document;
    // An account that the development file presets is for signing in only.
    const { userConfiguration: _account, ...assets } = this.assetsTransformer.transform(document);
    return assets;
  }
}

function listOfSources(sources: readonly AssetsProvider[] | AssetsProvider): readonly AssetsProvider[] {
  if (isAbsent(sources)) return [];
  if (Array.isArray(sources)) return sources;
  logger.warn(
    '[DEPRECATED] Pass an array of asset factories as a second param to AssetsRepository constructor. Support for passing single asset factories will be removed in subsequent versions.',
  );
  return [sources as AssetsProvider];
}

function checkDescription(description: AssetsDescription): void {
  if (!isObject(description)) throw new Error('The provided assetsDescription is not an object');
  const descriptors: readonly unknown[] = Object.values(description);
  const isDescriptor = (descriptor: unknown): boolean =>
    isObject(descriptor) &&
    typeof (descriptor as { transportContainerName?: unknown }).transportContainerName === 'string';
  if (!descriptors.every(isDescriptor)) {
    throw new Error(
      'Provided assetsDescription is invalid. One of the descriptors is not an object or does not contain transportContainerName property',
    );
  }
  if (descriptors.length === 0) {
    throw new Error('Provided assetsDescription is invalid. It does not contain any valid descriptor');
  }
}

function parseDocument(answer: unknown): PlainObject {
  if (typeof answer !== 'string') return answer as PlainObject;
  if (answer === '') return {};
  logger.warn(
    '[DEPRECATED] providing a string from asset factor is deprecated. Please pass [plain] object instead',
  );
  return JSON.parse(answer);
}

function warnOfOtherSchemas(documents: readonly PlainObject[]): void {
  const [first, ...others] = documents.map(getSchema);
  for (const schema of others.filter((other) => other !== first)) {
    logger.warn(`Assets with mismatching schema versions were provided ${schema} and ${first}`);
  }
}

/** Without a prototype, so that every key is an asset's id. Assets without one cannot be asked for. */
function byId(assets: unknown): AssetsById {
  const record: Record<string, PlainObject> = Object.create(null);
  for (const asset of Array.isArray(assets) ? (assets as PlainObject[]) : []) {
    if (!isAbsent(asset?.id)) record[asset.id as string] = asset;
  }
  return record;
}
