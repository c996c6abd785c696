import { isObject } from '../kernel/checks';
import { type OnFirstUse, onFirstUse } from '../kernel/first-use';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import { fireCallback } from './callbacks';
import type { ApiModules, Jzt } from './contract';
import type { ApiMember } from './members';

const logger = getLogger('jzt');

export type ApiCallback = (api: Jzt) => unknown;

export interface ApiInputs {
  readonly appInfo: { readonly version: string };
  readonly loadApiModules: () => Promise<ApiModules>;
  readonly lifetime: Lifetime;
}

/** The versions of the API over one loaded configuration. Each is made when a script first asks for it. */
export class Version {
  private readonly roots: ReadonlyMap<string, OnFirstUse<Jzt>>;

  constructor(private readonly inputs: ApiInputs) {
    this.roots = new Map([['v1.0', onFirstUse(inputs.lifetime, () => createApiRoot(inputs))]]);
  }

  /** Calls back once all members are ready; answers a promise of what the callback answers. */
  readonly ready = (version: string, callback: ApiCallback): Promise<unknown> => {
    const getRoot = this.roots.get(version);
    if (getRoot === undefined) throw new Error(`API in version ${version} doesn't exist`);
    // Who registers between two maps is called by the load of the next.
    return this.inputs.lifetime.hasEnded ? Promise.resolve() : getRoot().then(callback);
  };
}

async function createApiRoot({ appInfo, loadApiModules }: ApiInputs): Promise<Jzt> {
  const apiModules = await loadApiModules();
  logger.debug('Initializing jzt API [BEGIN]');
  const readiness = Promise.all(initializeMembers(apiModules));
  logger.debug('Initializing jzt API [END]');
  const root = {
    ...apiModules,
    version: appInfo.version,
    apiversion: 'v1.0' as const,
    ready: globalThis.jzt.ready,
    getReadyPromise: () => readiness,
    __fireCallback: fireCallback,
  };
  await readiness;
  return root;
}

/** Answers what there is to wait for. A group is a member whose own members are initialized. */
function initializeMembers(group: object): Promise<unknown>[] {
  return Object.values(group)
    .filter(isObject)
    .flatMap((member: Partial<ApiMember>) => {
      if (!member.getReadyPromise !== !member.__initialize) {
        logger.warn(
          'Invalid API object provided. API objects should have both or none of .getReadyPromise() and .__initialize() methods',
        );
      }
      const readiness = member.getReadyPromise ? [member.getReadyPromise()] : [];
      if (!member.__initialize) return [...readiness, ...initializeMembers(member)];
      member.__initialize(fireCallback);
      return readiness;
    });
}
