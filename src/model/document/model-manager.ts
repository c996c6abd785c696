import { checkThat, hasMethod, isAbsent, isObject } from '../../kernel/checks';
import { ownAtPath } from '../../kernel/objects';
import { isPromise } from '../../kernel/promises';

/**
 * Which model each category gives. Rooms that define models register them here:
 *
 *     declare module '../model/document/model-manager' {
 *       interface ModelTypes { legend: LegendModel }
 *     }
 */
// biome-ignore lint/suspicious/noEmptyInterface: filled by declaration merging.
export interface ModelTypes {}

export type Category = keyof ModelTypes;

/** The model of a category; of one that is not registered, nothing is known. */
export type ModelOf<C extends string> = C extends keyof ModelTypes ? ModelTypes[C] : unknown;

/** An asset's id or the asset itself; either may come as a promise. */
export type AssetReference = string | object;

/** What models and their users ask for the models that they refer to. */
export interface ModelProvider {
  getModel<C extends string>(category: C | Promise<C>, reference: AssetReference): Promise<ModelOf<C>>;
}

export interface ModelFactory<M = unknown> {
  create(asset: object, modelManager: ModelProvider): M | Promise<M>;
}
/** The factory of a registered category must give that category's model. */
export type ModelFactories = Readonly<Record<string, ModelFactory>> & {
  readonly [C in Category]?: ModelFactory<ModelTypes[C]>;
};

export interface AssetReader {
  getAsset(category: string, id: string): Promise<object>;
  getRawAsset(): Promise<object>;
}

/** Builds models from asset records. Each call builds a new model; nothing is kept but the factories. */
export class PlainAssetModelManager implements ModelProvider {
  /** Answers each category's factory. Set by the composition, because factories may need this manager. */
  config: () => ModelFactories | Promise<ModelFactories> = () => {
    throw new Error('InvalidState: the model manager has no factories yet');
  };
  private factories: Promise<ModelFactories> | undefined;

  readonly getConfigPromise = (): Promise<ModelFactories> => {
    this.factories ??= (async () => this.config())();
    return this.factories;
  };

  readonly validateConfig = async (): Promise<void> => {
    const factories = await this.getConfigPromise();
    if (!isObject(factories)) {
      throw new Error('Invalid model factory configuration provided. It should be an object.');
    }
    if (!Object.values(factories).every((factory) => hasMethod(factory, 'create'))) {
      throw new Error(
        'Invalid model factory configuration. Model factory should be an object with create method.',
      );
    }
  };

  readonly getModel = async <C extends string>(
    category: C | Promise<C>,
    reference: AssetReference,
  ): Promise<ModelOf<C>> => {
    const isPending = isPromise(category) || isPromise(reference);
    // Awaited together only where it matters: a large legend asks ten thousand times.
    const [factories, name, definition] = isPending
      ? await Promise.all([this.getConfigPromise(), category, reference])
      : [await this.getConfigPromise(), category, reference];
    if (typeof name !== 'string') {
      throw new Error(`Model category should be a string or a promise for a string (provided: ${name}).`);
    }
    if (!Object.hasOwn(factories, name)) {
      throw new Error(
        `There is no model factory registered for provided model category (category="${name}").`,
      );
    }
    const asset = await this._getAssetPromise(definition, name);
    const model = await factories[name]!.create(asset, this);
    if (isAbsent(model)) throw new Error('Model factory did not provide model (null or undefined).');
    return model as ModelOf<C>;
  };

  protected async _getAssetPromise(reference: unknown, _category: string): Promise<object> {
    if (!isObject(reference)) throw new Error(`Provided definition is not valid (${reference})`);
    return reference;
  }
}

/** Also builds models of the configuration's assets, by id or by the setting that names them. */
export class ModelManager extends PlainAssetModelManager {
  constructor(private readonly assetsRepository: AssetReader) {
    super();
    if (!hasMethod(assetsRepository, 'getAsset')) {
      throw new Error('Invalid asset repository provided. It should be an object with getAsset method.');
    }
  }

  /** The alias is a top-level member of the document, or a dotted path to a nested one. */
  readonly getModelByAlias = <C extends string>(category: C, alias: string): Promise<ModelOf<C>> => {
    checkThat(typeof category === 'string', 'Expected type to be a string');
    checkThat(typeof alias === 'string', 'Expected alias to be a string');
    return this.resolveAlias(category, alias);
  };

  /** The models of all the document's assets of a category, in its order; without those that can't be built. */
  readonly getConfiguredModels = async <C extends string>(category: C): Promise<ModelOf<C>[]> => {
    const assets = Object.values(ownAtPath(await this.assetsRepository.getRawAsset(), category) ?? {});
    const built = await Promise.allSettled(assets.map((asset) => this.getModel(category, asset)));
    return built.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : []));
  };

  protected override async _getAssetPromise(reference: unknown, category: string): Promise<object> {
    return typeof reference === 'string'
      ? this.assetsRepository.getAsset(category, reference)
      : super._getAssetPromise(reference, category);
  }

  private async resolveAlias<C extends string>(category: C, alias: string): Promise<ModelOf<C>> {
    const reference = ownAtPath(await this.assetsRepository.getRawAsset(), alias);
    checkThat(reference !== undefined, `Asset with the provided alias does not exist: ${alias}`);
    return this.getModel(category, reference as AssetReference);
  }
}

/** The language of the device's user interface. */
export class LanguageProviderModel {
  readonly getLanguage = (): string =>
    navigator.language ?? (navigator as Navigator & { userLanguage: string }).userLanguage;
}
