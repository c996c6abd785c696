import { crsPathSegment } from '../geo';
import { isFunction } from '../kernel/checks';
import { type HttpClient, type HttpResponse, joinPath } from '../kernel/http';
import { getLogger, logFailure } from '../kernel/logging';
import { PromiseMemo } from '../kernel/memoizator';
import type { ConfigurationModel } from '../model/application/client-configuration';
import type { ModelManager } from '../model/document/model-manager';

const logger = getLogger('BackendConnectionManager');

/** The client configuration of the running context, read anew on each call. */
export const getClientConfiguration = (
  modelManager: Pick<ModelManager, 'getModelByAlias'>,
): Promise<ConfigurationModel> => modelManager.getModelByAlias('configuration', 'clientConfiguration');

/**
 * The way to the backend, which describes services and forwards requests that a page cannot send itself. It opens
 * one session; where that fails, whoever needs the backend next tries again.
 */
export class BackendConnectionManager {
  private readonly session = new PromiseMemo<'baseAddress', string | undefined>();

  /** The client answers whole responses. */
  constructor(
    private readonly modelManager: Pick<ModelManager, 'getModelByAlias'>,
    private readonly restClient: HttpClient<HttpResponse>,
  ) {
    if (!isFunction(restClient)) throw new Error('ArgumentError: restClient must be provided');
    this.getBackendUrlPromise().catch(logFailure(logger, 'The connection to the backend'));
  }

  /** Nothing when the configuration names no backend. */
  readonly getBackendUrlPromise = (): Promise<string | undefined> =>
    this.session.get('baseAddress', () => this.start());

  /** Sends requests, whose paths begin at the backend's address, and answers the bodies. */
  readonly client: HttpClient = async (request) => {
    const base = await this.getBackendUrlPromise();
    if (base === undefined) throw new Error('InvalidState: The configuration names no backend');
    const { path, ...rest } = typeof request === 'string' ? { path: request } : request;
    return (await this.restClient({ ...rest, path: joinPath(base, path) })).entity;
  };

  /** The backend's record of a coordinate system. */
  readonly getCrsRecord = async (code: string): Promise<unknown> =>
    this.client(`crs/code/${crsPathSegment(code)}`);

  private async start(): Promise<string | undefined> {
    const configuration = await getClientConfiguration(this.modelManager);
    const backendUrl = configuration.getBackendUrl();
    if (backendUrl === undefined) {
      logger.debug('Backend service url was not provided. Reading configuration from assets');
      return undefined;
    }
    const base = joinPath(backendUrl, configuration.getBackendConnectionPrefix() ?? '/v2');
    await this.restClient(joinPath(base, 'connection/setcookie'));
    return base;
  }
}
