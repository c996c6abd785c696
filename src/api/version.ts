import { isObject } from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import { type FireCallback, fireCallback } from './callbacks';

const logger = getLogger('jzt');

/**
 * A member of the API that has something to prepare or to wait for. Operations are own members, not methods of a
 * class, so that scripts can list them.
 */
export interface ApiMember {
  getReadyPromise(): Promise<unknown>;
  __initialize(fireCallback: FireCallback): void;
}

/** The API as scripts see it: the members, some of them grouped, and what every version has. */
export interface Jzt {
  readonly version: string;
  readonly apiversion: string;
  ready(...registration: unknown[]): unknown;
  getReadyPromise(): Promise<unknown>;
  readonly [member: string]: unknown;
}

export type ApiCallback = (api: Jzt) => unknown;

export interface ApiInputs {
  readonly appInfo: { readonly version: string };
  readonly apiModules: Readonly<Record<string, unknown>>;
}

/** The versions of the API over one loaded configuration. Each is made when a script first asks for it. */
export class Version {
  private readonly roots = new Map<string, Jzt>();

  constructor(private readonly inputs: ApiInputs) {}

  /** Calls back once all members are ready; answers a promise of what the callback answers. */
  readonly ready = (version: string, callback: ApiCallback): Promise<unknown> => {
    const root = this.getRoot(version);
    return root.getReadyPromise().then(() => callback(root));
  };

  private getRoot(version: string): Jzt {
    const create = rootCreators.get(version);
    if (create === undefined) throw new Error(`API in version ${version} doesn't exist`);
    const root = this.roots.get(version) ?? create(this.inputs);
    this.roots.set(version, root);
    return root;
  }
}

const rootCreators = new Map<string, (inputs: ApiInputs) => Jzt>([['v1.0', createApiRoot]]);

function createApiRoot({ appInfo, apiModules }: ApiInputs): Jzt {
  logger.debug('Initializing jzt API [BEGIN]');
  const readiness = Promise.all(initializeMembers(apiModules));
  logger.debug('Initializing jzt API [END]');
  return {
    ...apiModules,
    version: appInfo.version,
    apiversion: 'v1.0',
    ready: globalThis.jzt.ready as Jzt['ready'],
    getReadyPromise: () => readiness,
  };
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
