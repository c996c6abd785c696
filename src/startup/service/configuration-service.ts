import {
  checkIfIsNonEmptyString,
  checkIfIsObjectWithMethods,
  isPlainObject,
  type PlainObject,
} from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { type HttpClient, HttpError, type HttpResponse } from '../../kernel/http';
import { getLogger } from '../../kernel/logging';
import type { SimpleUserInfoModel } from './user-info';

/** What the start-up asks of the configuration service, or of its copy on the device. */
export interface ConfigurationService {
  /** Tells whether the address is one of a configuration service; the answer names its version. */
  probateService(userInfoModel: SimpleUserInfoModel): Promise<unknown>;
  /** Answers the token that the other operations need. */
  authenticate(userInfoModel: SimpleUserInfoModel, password: string): Promise<string>;
  getConfigurationMetadata(userInfoModel: SimpleUserInfoModel): Promise<ConfigurationListEntryModel[]>;
  getConfiguration(
    userInfoModel: SimpleUserInfoModel,
    configurationListEntry: ConfigurationListEntryModel,
  ): Promise<PlainObject>;
  signOut(userInfoModel: SimpleUserInfoModel): Promise<unknown>;
}

/** One configuration that the service offers to the user. */
export class ConfigurationListEntryModel {
  constructor(
    private readonly id: string,
    private readonly name: string,
  ) {
    checkIfIsNonEmptyString('id', id);
    checkIfIsNonEmptyString('name', name);
  }

  readonly getId = (): string => this.id;
  readonly getName = (): string => this.name;
}

/** Codes of failures that no server reports. */
export const errorCodes = {
  serverCommunication: 1000,
  wrongCredentials: 1002,
  noOfflineConfigurationForUser: 1011,
  noOfflineConfigurationForService: 1012,
  missingInOfflineCopy: 1013,
} as const;

/** A failure that the screens explain by its code: the status of the service's answer, or one of our own. */
export class ConfigurationServiceError extends Error {
  constructor(
    readonly errorCode: number,
    message: string,
    /** There was no answer: the code is that of a refusal, but nobody refused. */
    readonly isUnanswered = false,
  ) {
    super(message);
  }
}

const logger = getLogger('ConfigurationServiceClient');

/** Speaks to the configuration service. Every call is one request; nothing is kept between calls. */
export class ConfigurationServiceClient implements ConfigurationService {
  constructor(private readonly jsonRestClient: HttpClient<HttpResponse>) {}

  readonly probateService = async (userInfoModel: SimpleUserInfoModel): Promise<unknown> =>
    this.post(userInfoModel, '/validate');

  readonly authenticate = async (userInfoModel: SimpleUserInfoModel, password: string): Promise<string> => {
    checkIfIsNonEmptyString('password', password);
    const credentials = `${userInfoModel.getUsername()}:${password}`;
    const answer = await this.post(userInfoModel, '/authenticate', { credentials });
    if (!isPlainObject(answer) || typeof answer.token !== 'string') throw invalidAnswer('no token');
    return answer.token;
  };

  readonly getConfigurationMetadata = async (
    userInfoModel: SimpleUserInfoModel,
  ): Promise<ConfigurationListEntryModel[]> => {
    const token = userInfoModel.getToken();
    const answer = await this.post(userInfoModel, '/configurationsMetadata', { token });
    if (!Array.isArray(answer) || answer.length === 0) throw invalidAnswer('no list of configurations');
    if (!answer.every(isListed)) throw invalidAnswer('a configuration without id or name');
    return answer.map(({ configurationId, name }) => new ConfigurationListEntryModel(configurationId, name));
  };

  readonly getConfiguration = async (
    userInfoModel: SimpleUserInfoModel,
    configurationListEntry: ConfigurationListEntryModel,
  ): Promise<PlainObject> => {
    const request = { token: userInfoModel.getToken(), configurationId: configurationListEntry.getId() };
    const answer = await this.post(userInfoModel, '/configuration', request);
    if (!isPlainObject(answer)) throw new Error("InvalidResponse: response hasn't been a plain JS object");
    return answer;
  };

  readonly signOut = async (userInfoModel: SimpleUserInfoModel): Promise<unknown> =>
    this.post(userInfoModel, '/signout', {});

  private async post(
    userInfoModel: SimpleUserInfoModel,
    path: string,
    entity?: PlainObject,
  ): Promise<unknown> {
    // Without a user there is no address: a second sign-out comes here.
    checkIfIsObjectWithMethods('userInfoModel', userInfoModel, ['getServiceUri']);
    const request = {
      path: `${userInfoModel.getServiceUri()}${path}`,
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      entity,
    };
    try {
      return (await this.jsonRestClient(request)).entity;
    } catch (failure) {
      throw explain(failure);
    }
  }
}

const isListed = (entry: unknown): entry is { configurationId: string; name: string } =>
  isPlainObject(entry) && typeof entry.configurationId === 'string' && typeof entry.name === 'string';

/** Tells the log what was missing, never what the answer held. */
function invalidAnswer(fault: string): Error {
  logger.debug(`Invalid answer: ${fault}`);
  return new Error('InvalidResponse: Reponse from the service has been invalid');
}

/** Failures reach the log, so they don't quote the answer, which may repeat the credentials. */
function explain(failure: unknown): Error {
  const status = failure instanceof HttpError ? failure.status : undefined;
  if (status === undefined) return new ConfigurationServiceError(400, errorText(failure), true);
  return status < 400 ? invalidAnswer('no JSON') : new ConfigurationServiceError(status, errorText(failure));
}
