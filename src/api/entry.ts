import { isFunction } from '../kernel/checks';
import type { ApiCallback, Version } from './version';

interface Registration {
  readonly version: string;
  readonly callback: ApiCallback;
}

const defaultVersion = 'v1.0';

/**
 * The global object by which a customization script reaches the map. It outlives every loaded configuration: a
 * callback runs after each load, with the API of the new map.
 */
export class ApiEntry {
  /** Every registration ever made, in order. */
  readonly __callbacks: Registration[] = [];
  /** The API of the loaded configuration, once there is one. */
  __jztv: Version | undefined;

  /** Registers a callback for a version. While a map is loaded it also runs at once. */
  readonly ready = (
    versionOrCallback: string | ApiCallback,
    givenCallback?: ApiCallback,
  ): Promise<unknown> | undefined => {
    const [version, callback] = isFunction(versionOrCallback)
      ? [defaultVersion, versionOrCallback as ApiCallback]
      : [versionOrCallback, givenCallback];
    if (isFunction(versionOrCallback)) {
      console.warn(
        `[DEPRECATED] you should call "ready" function using version as first parameter. Using default version: ${defaultVersion}`,
      );
    }
    if (!isFunction(callback)) throw new Error('Callback function needs to be specified');
    this.__callbacks.push({ version, callback });
    return this.__jztv?.ready(version, callback);
  };

  /** Hands the API of a newly loaded configuration to all callbacks; the load waits for each promise. */
  readonly __start = (versions: Version): Promise<unknown>[] => {
    this.__jztv = versions;
    return this.__callbacks.map(({ version, callback }) => versions.ready(version, callback));
  };
}

declare global {
  var jzt: ApiEntry;
  var $JZ: ApiEntry;
}

/** Call this before the customization script runs, synchronously. */
export function installApiEntry(): ApiEntry {
  globalThis.jzt = new ApiEntry();
  globalThis.$JZ = globalThis.jzt;
  return globalThis.jzt;
}
