/*
 * Reads the client's settings from a document record, fills in defaults and has the model manager
 * turn nested references into models. Record kinds with their checks describe those nested parts,
 * and value models build some of them from plain arguments. Two providers sit on top: they fetch
 * the configuration by its alias, take the nested model if there is one, and otherwise hand out
 * the built-in model they were constructed with.
 */
import {
  checkIfIsObject,
  checkIfIsObjectWithMethods,
  checkIfIsPlainObject,
  isAbsent,
  isObject,
  type PlainObject,
} from '../../kernel/checks';
import { ownMember } from '../../kernel/objects';
import { objectOnly, objectWith } from '../argument-checks';
import type { Category, ModelOf } from '../document/model-manager';
import { field, id, type KindModel, type ModelSource, recordKind, type, valueModel } from '../kit';

/** What sets up the client itself rather than its map. */

const withoutSlash = (text: unknown): string | undefined =>
  isAbsent(text) ? undefined : String(text).replace(/\/$/, '');

const globeTiles = 'https://tiles.globe.example';
/**
 * The keys matter as much as the values: withDefaults walks over them, so a configured setting
 * that has no entry here does not reach the result.
 */
const globeDefaults = {
  httpNumberOfThreads: 8,
  numberOfWorkers: 4,
  southpoleUrl: `${globeTiles}/southpole.png`,
  northpoleUrl: `${globeTiles}/northpole.png`,
  baseUrl: globeTiles,
  'default-texture': `${globeTiles}/default.png`,
};
/**
 * defaultTerrainServiceUrl is listed although it has no default, because without its key a
 * configured address would be dropped.
 */
const globeTerrainDefaults = {
  defaultTerrainServiceUrl: undefined,
  leveloffset: 4,
  heightoffset: 0,
  heightscale: 1,
  sourcemaxlevel: 8,
  minlevel: 8,
  maxlevel: 99,
  'generate-skirt': true,
};

/** Answers plain values at once; its nested records are models of their own. */
export class ConfigurationModel {
  /**
   * Filled on the first request and kept from then on.
   */
  private globeConfiguration: PlainObject | undefined;

  constructor(
    private readonly asset: PlainObject,
    private readonly modelManager: ModelSource,
  ) {
    checkIfIsPlainObject('asset', asset);
    checkIfIsObjectWithMethods('modelManager', modelManager, ['getModel']);
  }

  getId(): string | undefined {
    return this.asset.id as string | undefined;
  }

  getUse3D(): boolean {
    return (this.asset.use3d as boolean | undefined) ?? false;
  }

  /**
   * Only a missing or null value gives way to the default, so a configured false stays false. The
   * same holds for the proxy setting.
   */
  getFallback(): boolean {
    return (this.asset.fallback as boolean | undefined) ?? true;
  }

  getUseProxy(): boolean {
    return (this.asset.useProxy as boolean | undefined) ?? true;
  }

  /**
   * One slash at the end is cut off, so "/api/" becomes "/api"; an absent address stays undefined.
   */
  getBackendUrl(): string | undefined {
    return withoutSlash(this.asset.backendUrl);
  }

  getBackendConnectionPrefix(): string | undefined {
    return withoutSlash(this.asset.backendConnectionPrefix);
  }

  getSystemOfMeasurement(): string {
    return (this.asset.systemOfMeasurement as string | undefined) ?? 'metric';
  }

  /**
   * Without a reference this returns undefined itself, not a promise of it; awaiting the result
   * covers both cases.
   */
  getMapConfiguration(): Promise<MapConfigurationModelBase> | undefined {
    return this.getNested('mapConfiguration');
  }

  getCameraDevice(): Promise<CameraDeviceModelBase> | undefined {
    return this.getNested('cameraDevice');
  }

  async getMapCompositionsConfiguration(): Promise<ModelOf<'mapCompositionsConfiguration'> | undefined> {
    return this.getNested('mapCompositionsConfiguration');
  }

  /**
   * Each call returns the same object, so a change made by one caller is visible to the next.
   */
  getgorvoConfiguration(): PlainObject {
    this.globeConfiguration ??= readGlobeConfiguration(this.asset.gorvoConfiguration);
    return this.globeConfiguration;
  }

  /**
   * Gives the stored value as it is, without defaults: for an absent "use3d" this is undefined,
   * where getUse3D answers false.
   */
  getCustomParameter(key: string): unknown {
    return this.asset[key];
  }

  /**
   * The category serves twice, as the key in the asset and as the kind of model to ask for. The
   * reference may be an id or the record itself.
   */
  private getNested<C extends Category>(category: C): Promise<ModelOf<C>> | undefined {
    const reference = this.asset[category];
    return isAbsent(reference) ? undefined : this.modelManager.getModel(category, reference);
  }
}

const withDefaults = (defaults: PlainObject, configured: unknown): PlainObject =>
  Object.fromEntries(
    Object.entries(defaults).map(([key, value]) => [key, ownMember(configured, key) ?? value]),
  );

/**
 * The terrain record is merged on its own, since taking it over whole would lose the defaults of
 * the keys it leaves out. numberOfWorkers is pulled out first so that it appears only under its
 * new name.
 */
function readGlobeConfiguration(configured: unknown): PlainObject {
  const { numberOfWorkers, ...settings } = withDefaults(globeDefaults, configured);
  return {
    ...settings,
    emscriptenWorkerCount: numberOfWorkers,
    defaultTerrainHeightMap: withDefaults(
      globeTerrainDefaults,
      ownMember(configured, 'defaultTerrainHeightMap'),
    ),
  };
}

export const CustomConfiguration = recordKind(
  'CustomConfiguration',
  { type: 'customConfiguration', checks: objectOnly() },
  { id, properties: field<PlainObject>(), type },
);

/**
 * Must match the fields of the kind below, as the check runs over this list alone.
 */
const compositionFlags = [
  'enableAdvancedMapCompositionSwitch',
  'shouldPreserveCameraPosition',
  'shouldDisplayMapCompositionsInfo',
] as const;

export const MapCompositionsConfiguration = recordKind(
  'MapCompositionsConfiguration',
  {
    checks: objectWith((asset) => {
      // All three flags are required: a missing one has the type "undefined" and is refused like
      // any other value that is not a boolean.
      for (const flag of compositionFlags) {
        if (typeof asset[flag] !== 'boolean') {
          throw new Error(`InvalidArgument: Invalid ${flag} provided. It must be a boolean.`);
        }
      }
    }),
  },
  {
    enableAdvancedMapCompositionSwitch: field<boolean>(),
    shouldPreserveCameraPosition: field<boolean>(),
    shouldDisplayMapCompositionsInfo: field<boolean>(),
  },
);

/**
 * Shared by the record kind and the value model, so that both refuse the same heights. The lower
 * limit is tested first and is the one named when both are wrong.
 */
function checkHeights(minHeight: unknown, maxHeight: unknown): void {
  for (const [name, value] of Object.entries({ minHeight, maxHeight })) {
    // Number.isFinite converts nothing, so the text "2" fails here, as do NaN and Infinity. The
    // comparison further down can therefore rely on real numbers.
    if (!Number.isFinite(value) || (value as number) <= 0) {
      throw new Error(`InvalidArgument: Invalid ${name} provided. It must be a number greater than 0`);
    }
  }
  if ((maxHeight as number) <= (minHeight as number)) {
    throw new Error('InvalidArgument: maxHeight must be greater then minHeight');
  }
}

/** How near and how far the camera may be, in metres above sea level. */
export const MapConfiguration = recordKind(
  'MapConfiguration',
  {
    type: 'mapConfiguration',
    checks: objectWith(({ minHeight, maxHeight }) => checkHeights(minHeight, maxHeight)),
  },
  { id, maxHeight: field<number>(), minHeight: field<number>(), type },
);
export type MapConfigurationModelBase = KindModel<typeof MapConfiguration>;

/**
 * The names stand in the order of the parameters of checkHeights; swapping them would compare the
 * limits the wrong way round.
 */
export const MapConfigurationModel = valueModel(
  'MapConfigurationModel',
  MapConfiguration,
  ['minHeight', 'maxHeight'],
  { checks: checkHeights },
);

export const CameraDevice = recordKind(
  'CameraDevice',
  { type: 'cameraDevice', checks: objectOnly() },
  { quality: field<number>(), type },
);
export type CameraDeviceModelBase = KindModel<typeof CameraDevice>;

export const CameraDeviceModel = valueModel('CameraDeviceModel', CameraDevice, ['quality']);

/**
 * The one method that the providers need from the model manager.
 */
interface AliasedModels {
  getModelByAlias(category: 'configuration', alias: string): Promise<ConfigurationModel>;
}

const getClientConfiguration = (modelManager: AliasedModels): Promise<ConfigurationModel> =>
  modelManager.getModelByAlias('configuration', 'clientConfiguration');

/** The configured limits of the camera's height, or the built-in ones. */
export class MapConfigurationModelProvider {
  constructor(
    private readonly modelManager: AliasedModels,
    private readonly defaultMapConfigurationModel: MapConfigurationModelBase,
  ) {
    // The keys of this object literal supply the names for the error message.
    for (const [name, value] of Object.entries({ modelManager, defaultMapConfigurationModel })) {
      if (!isObject(value)) throw new Error(`InvalidArgument: Invalid ${name} provided.`);
    }
  }

  /**
   * Asks the manager anew on each call and keeps nothing. The built-in model steps in only when
   * the configuration names none; an error from a configured one reaches the caller.
   */
  readonly getModel = async (): Promise<MapConfigurationModelBase> => {
    const configuration = await getClientConfiguration(this.modelManager);
    if (!isObject(configuration)) throw new Error('InvalidType: Invalid configuration model retrieved');
    // The await has to come before the fallback, because a promise is never null or undefined and
    // would hide a missing model.
    return (await configuration.getMapConfiguration()) ?? this.defaultMapConfigurationModel;
  };
}

/** The configured quality of photos, or the built-in one. */
export class CameraDeviceModelProvider {
  constructor(
    private readonly modelManager: AliasedModels,
    private readonly defaultCameraDeviceModel: CameraDeviceModelBase,
  ) {
    checkIfIsObjectWithMethods('modelManager', modelManager, ['getModelByAlias']);
    checkIfIsObject('defaultCameraDeviceModel', defaultCameraDeviceModel);
  }

  /**
   * The fallback tests the model and not its quality, so a configured device with quality 0 is
   * still used.
   */
  readonly getModel = async (): Promise<CameraDeviceModelBase> => {
    const configuration = await getClientConfiguration(this.modelManager);
    return (await configuration.getCameraDevice()) ?? this.defaultCameraDeviceModel;
  };
}
