/*
 * Turns a code or definition into a coordinate system value that later requests share. A request
 * is awaited, its alias replaced by the definition behind it, and the result looked up in a cache
 * under all its fields. On a miss, a lock for the base code lets one creation run at a time: the
 * providers are asked in turn and the first answer goes to the factory. Failures are not cached,
 * so a later request asks the providers again.
 */
import {
  checkIfFactoryIsValid,
  checkIfIsArray,
  checkIfIsNonEmptyString,
  checkIfIsNotNull,
  hasMethod,
  InvalidArgument,
} from '../kernel/checks';
import { PromiseLocker } from '../kernel/locks';
import { getLogger } from '../kernel/logging';
import { type CrsBase, type CrsCreationInfo, type CrsDefinition, crsFactory, lngLatDefinition } from './crs';
import {
  AssetsRepositoryCrsRetriever,
  BackendCrsRetriever,
  type CrsAssets,
  type CrsProvider,
  ImageSpaceCRSRetriever,
  StaticFilesCrsRetriever,
} from './crs-providers';

/** A code such as "EPSG:4326", or a definition that can also fix the axis order. */
export type CrsRequest = string | CrsDefinition;

const logger = getLogger('CRSManager');

/** Without members that are named but have no value: they would hide those of an alias. */
const toDefinition = (request: CrsRequest): CrsDefinition =>
  typeof request === 'string'
    ? { base: request }
    : (Object.fromEntries(
        Object.entries(request).filter(([, value]) => value !== undefined),
      ) as unknown as CrsDefinition);

/** Equal for definitions with equal fields, in whatever order they were written. */
const keyOf = (definition: CrsDefinition): string => JSON.stringify(Object.entries(definition).sort());

/** Hands out coordinate systems. Each is asked for once, of the providers in their order. */
export class CRSManager {
  private readonly aliases = new Map<string, CrsDefinition>();
  private readonly cache = new Map<string, CrsBase>();
  private readonly lockers = new Map<string, PromiseLocker>();
  /**
   * Base codes whose absence is already logged. This limits the log only: each further request
   * still asks the providers and is rejected.
   */
  private readonly missed = new Set<string>();

  constructor(
    private readonly factory: { create(info: CrsCreationInfo): CrsBase },
    private readonly crsProviders: readonly CrsProvider[],
  ) {
    checkIfFactoryIsValid('crsFactory', factory);
    checkIfIsArray('crsProviders', crsProviders);
    for (const code of ['CRS:84', 'WGS:84']) {
      this.registerAlias(code, lngLatDefinition);
    }
  }

  readonly getCRS = async (crsCodeDefinition: CrsRequest | Promise<CrsRequest>): Promise<CrsBase> => {
    const request = await crsCodeDefinition;
    checkIfIsNotNull('crsCodeDefinition', request);
    // The alias is resolved before the key is built, so "CRS:84" and { base: 'EPSG:4326',
    // fixedAxes: 'enu' } give the same key and share one value.
    const definition = this.resolveAlias(toDefinition(request));
    return this.cache.get(keyOf(definition)) ?? this.retrieve(definition);
  };

  readonly getCRSes = async (crsCodes: readonly (CrsRequest | Promise<CrsRequest>)[]): Promise<CrsBase[]> => {
    checkIfIsArray('crsCodes', crsCodes);
    // Keeps the order of the codes; one that fails rejects the whole list. Passing getCRS bare
    // works because it is an arrow function bound to this instance.
    return Promise.all(crsCodes.map(this.getCRS));
  };

  registerAlias(aliasCode: string, crsCodeDefinition: CrsRequest): CrsDefinition {
    checkIfIsNonEmptyString('aliasCode', aliasCode);
    if (this.aliases.has(aliasCode)) throw new InvalidArgument('cannot remap an alias once mapped');
    // This check and the one on the new base only warn; the mapping is stored all the same.
    // Aliases resolve one step deep: with A mapped to B, mapping B to C leaves A at B.
    if ([...this.aliases.values()].some(({ base }) => base === aliasCode)) {
      logger.warn('Cannot map an alias once it was mapped as a base for other alias');
    }
    checkIfIsNotNull('crsCodeDefinition', crsCodeDefinition);
    const definition = toDefinition(crsCodeDefinition);
    if (this.aliases.has(definition.base)) {
      logger.warn("Cannot map an alias to another alias (either directly or as a derivative (using 'base'))");
    }
    this.aliases.set(aliasCode, definition);
    return definition;
  }

  private resolveAlias(definition: CrsDefinition): CrsDefinition {
    const alias = this.aliases.get(definition.base);
    // What the request says wins over the alias, except for the base: { base: 'CRS:84', fixedAxes:
    // 'neu' } becomes { base: 'EPSG:4326', fixedAxes: 'neu' }.
    return alias === undefined ? definition : { ...alias, ...definition, base: alias.base };
  }

  /** One at a time for each code: who asks for it meanwhile finds it in the cache, and no other code waits for it. */
  private retrieve(definition: CrsDefinition): Promise<CrsBase> {
    // No await stands between the look and the store, so two simultaneous requests for a code
    // cannot end up with a locker each.
    const locker =
      this.lockers.get(definition.base) ?? new PromiseLocker(`CRSManager cache ${definition.base}`);
    this.lockers.set(definition.base, locker);
    return locker.liftToLocked(this.create)(definition);
  }

  private readonly create = async (definition: CrsDefinition): Promise<CrsBase> => {
    // Needed besides the look in getCRS: of two simultaneous requests both miss there, and the
    // second gets the lock only when the first has filled the cache.
    const known = this.cache.get(keyOf(definition));
    if (known !== undefined) return known;
    const crs = this.factory.create(await this.askProviders(definition));
    this.cache.set(keyOf(definition), crs);
    // Also stored with the axes spelled out, so that the value's own definition finds it: { base:
    // 'EPSG:4326' } answered with 'neu' is kept under { base: 'EPSG:4326', fixedAxes: 'neu' } too.
    // This may replace an equal value made earlier, so compare with equalsTo, not by identity.
    this.cache.set(keyOf({ ...definition, fixedAxes: crs.getAxes() }), crs);
    return crs;
  };

  private async askProviders(definition: CrsDefinition): Promise<CrsCreationInfo> {
    for (const provider of this.crsProviders) {
      try {
        const info = await provider(definition);
        if (info) return info;
      } catch (error) {
        // A provider that fails counts as one that knows nothing, and the next is asked.
        logger.warn('One of the CRS providers returned rejected promise or thrown an exception');
        logger.warn(error);
      }
    }
    if (!this.missed.has(definition.base)) {
      this.missed.add(definition.base);
      logger.error(
        `Nobody provides the coordinate system ${definition.base}. Add it to "crses" in the configuration.`,
      );
    }
    throw new Error('CRSNotFound: Given crs was not provided by any of configured providers');
  }
}

export interface CrsManagerInputs {
  readonly assetsRepository: CrsAssets;
  /** Reads CRS files by their relative path. */
  readonly staticFilesClient?: ((path: string) => Promise<unknown>) | undefined;
  /** Reads the backend's record of a code. */
  readonly backendClient?: ((code: string) => Promise<unknown>) | undefined;
}

/** Asks the configuration first, the backend last. */
export function createCrsManager(inputs: CrsManagerInputs): CRSManager {
  const { assetsRepository, staticFilesClient, backendClient } = inputs;
  // The order is the precedence: a provider is reached only when those before it gave nothing. A
  // client that is left out adds no provider.
  return new CRSManager(crsFactory, [
    AssetsRepositoryCrsRetriever(assetsRepository),
    ImageSpaceCRSRetriever,
    ...(staticFilesClient === undefined ? [] : [StaticFilesCrsRetriever(staticFilesClient)]),
    ...(backendClient === undefined ? [] : [BackendCrsRetriever(backendClient)]),
  ]);
}

interface CameraPositionHandle {
  getCameraPosition(): Promise<{ getDisplayCRS(): Promise<CrsRequest> }>;
}

/** The coordinate system in which the map is shown now. */
export class CurrentCrsProvider {
  constructor(
    private readonly cameraPositionHandle: CameraPositionHandle,
    private readonly crsManager: Pick<CRSManager, 'getCRS'>,
  ) {
    if (!hasMethod(cameraPositionHandle, 'getCameraPosition')) {
      throw new InvalidArgument('cameraPositionHandle parameter is missing or invalid');
    }
    if (!hasMethod(crsManager, 'getCRS')) {
      throw new InvalidArgument('crsManager parameter is missing or invalid');
    }
  }

  readonly getCurrentDisplayCrs = async (): Promise<CrsBase> => {
    const cameraPosition = await this.cameraPositionHandle.getCameraPosition();
    // The position is read anew on each call, so a changed display CRS is noticed. Its promise
    // goes on unawaited because getCRS awaits it.
    return this.crsManager.getCRS(cameraPosition.getDisplayCRS());
  };
}
