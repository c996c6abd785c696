import { checkIfIsNonEmptyString, type PlainObject } from '../../kernel/checks';
import { LatestRun } from '../../kernel/latest-run';
import { getLogger } from '../../kernel/logging';
import {
  ConfigurationListEntryModel,
  type ConfigurationService,
  ConfigurationServiceError,
  errorCodes,
} from './configuration-service';
import type { ConfigurationStore } from './configuration-store';
import type { SimpleUserInfoModel } from './user-info';

export interface TextStorage {
  setItem(key: string, value: string): Promise<unknown>;
  getItem(key: string): Promise<string | undefined>;
  removeItem(key: string): Promise<unknown>;
}

/** Where the copy lies: the hash of the password in the device's key store, the rest in the page's storage. */
export interface CopyStorages {
  readonly asyncStorage: TextStorage;
  readonly secureStorage: TextStorage;
}

/** No screen needs it, only a sign-in. */
export const loadEncryption = () => import('./encryption');

const serviceUriKey = 'serviceUri';
const usernameKey = 'username';
const configurationKey = 'configuration';
const passwordKey = 'password';
/** Earlier versions kept the list entry here, and the bare cipher text under the configuration's key. */
const formerEntriesKey = 'configurationMetadata';

/** The document with its list entry and its account. One item of the storage, so that it is written whole or not at all. */
interface KeptConfiguration {
  readonly serviceUri: string | undefined;
  readonly username: string | undefined;
  readonly id: string;
  readonly name: string;
  readonly cipherText: string;
}

const missing = (item: string): ConfigurationServiceError =>
  new ConfigurationServiceError(
    errorCodes.missingInOfflineCopy,
    `IllegalState: ${item} must be stored in storage`,
  );

/** Asks the service and keeps what a start without a network needs: address, password hash and last document. */
export class StorageBasedConfigurationServiceClientWrapper implements ConfigurationService {
  /** The checks and sign-ins: only the latest may decide whose the copy is. */
  private readonly claims = new LatestRun();
  /** Of this page's sign-in. The stored one may be that of another tab. */
  private ownHash: string | undefined;

  constructor(
    private readonly configurationServiceClient: ConfigurationService,
    private readonly storages: CopyStorages,
  ) {}

  readonly probateService = async (userInfoModel: SimpleUserInfoModel): Promise<unknown> => {
    const isLatest = this.claims.begin();
    const ownerBefore = await this.getServiceUri();
    const answer = await this.configurationServiceClient.probateService(userInfoModel);
    if (!answer) {
      throw new ConfigurationServiceError(
        errorCodes.serverCommunication,
        'IllegalState: Server communication error',
      );
    }
    const isLate = (await this.getServiceUri()) !== ownerBefore || !isLatest();
    if (!isLate) await this.turnTo(userInfoModel.getServiceUri()!);
    return answer;
  };

  readonly authenticate = async (userInfoModel: SimpleUserInfoModel, password: string): Promise<string> => {
    const username = userInfoModel.getUsername()!;
    // The hash takes its time on purpose, while the service answers.
    const [token, hash] = await Promise.all([
      this.configurationServiceClient.authenticate(userInfoModel, password),
      loadEncryption().then(({ hashPassword }) => hashPassword(password, username)),
    ]);
    this.claims.overtake();
    await this.turnTo(userInfoModel.getServiceUri()!);
    await this.storages.secureStorage.setItem(passwordKey, hash);
    await this.storages.asyncStorage.setItem(usernameKey, username);
    this.ownHash = hash;
    return token;
  };

  readonly getConfigurationMetadata = (
    userInfoModel: SimpleUserInfoModel,
  ): Promise<ConfigurationListEntryModel[]> =>
    this.configurationServiceClient.getConfigurationMetadata(userInfoModel);

  readonly getConfiguration = async (
    userInfoModel: SimpleUserInfoModel,
    configurationListEntry: ConfigurationListEntryModel,
  ): Promise<PlainObject> => {
    const configuration = await this.configurationServiceClient.getConfiguration(
      userInfoModel,
      configurationListEntry,
    );
    const { asyncStorage, secureStorage } = this.storages;
    const hash = this.ownHash;
    if (!hash) {
      if (!(await secureStorage.getItem(passwordKey))) throw missing(passwordKey);
      return configuration;
    }
    const { encryptText } = await loadEncryption();
    const kept: KeptConfiguration = {
      serviceUri: userInfoModel.getServiceUri(),
      username: userInfoModel.getUsername(),
      id: configurationListEntry.getId(),
      name: configurationListEntry.getName(),
      cipherText: await encryptText(JSON.stringify(configuration), hash),
    };
    // The copy is for who signed in last on the device.
    const isOwn =
      (await secureStorage.getItem(passwordKey)) === hash && (await this.getServiceUri()) === kept.serviceUri;
    if (isOwn) {
      await asyncStorage.setItem(configurationKey, JSON.stringify(kept));
      await asyncStorage.removeItem(formerEntriesKey);
    }
    return configuration;
  };

  /** The copy of an account that has signed in since, in another tab, stays. */
  readonly signOut = async (userInfoModel: SimpleUserInfoModel): Promise<unknown> => {
    this.ownHash = undefined;
    const owner = await this.storages.asyncStorage.getItem(usernameKey);
    const isAnothers = owner !== undefined && owner !== userInfoModel?.getUsername();
    if (!isAnothers) await this.forgetUser();
    return this.configurationServiceClient.signOut(userInfoModel);
  };

  private readonly getServiceUri = () => this.storages.asyncStorage.getItem(serviceUriKey);

  /** The copy belongs to one service, so another address clears it. */
  private async turnTo(serviceUri: string): Promise<void> {
    const { asyncStorage } = this.storages;
    if ((await this.getServiceUri()) === serviceUri) return;
    await asyncStorage.removeItem(serviceUriKey);
    await this.forgetUser();
    await asyncStorage.setItem(serviceUriKey, serviceUri);
  }

  private async forgetUser(): Promise<void> {
    const { asyncStorage, secureStorage } = this.storages;
    const keys = [usernameKey, configurationKey, formerEntriesKey];
    await Promise.all(keys.map((key) => asyncStorage.removeItem(key)));
    await secureStorage.removeItem(passwordKey);
  }
}

/** Answers from the copy: for the remembered user, the password of the last sign-in and the last document. */
export class OfflineConfigurationServiceClient implements ConfigurationService {
  private readonly logger = getLogger('OfflineConfigurationServiceClient');

  constructor(
    private readonly storages: CopyStorages,
    private readonly configurationStore: Pick<ConfigurationStore, 'getUserInfoModel'>,
  ) {}

  readonly probateService = async (userInfoModel: SimpleUserInfoModel): Promise<true> => {
    const serviceUri = await this.storages.asyncStorage.getItem(serviceUriKey);
    if (serviceUri && serviceUri === userInfoModel.getServiceUri()) return true;
    throw new ConfigurationServiceError(
      errorCodes.noOfflineConfigurationForService,
      'InvalidArgument: There is no offline configuration available for provided service url, please turn on the internet connection',
    );
  };

  readonly authenticate = async (userInfoModel: SimpleUserInfoModel, password: string): Promise<string> => {
    checkIfIsNonEmptyString('password', password);
    const username = this.requireRememberedUser(userInfoModel);
    const { hashPassword } = await loadEncryption();
    const hash = await hashPassword(password, username);
    if ((await this.storages.secureStorage.getItem(passwordKey)) === hash) return 'deviceMark';
    throw new ConfigurationServiceError(
      errorCodes.wrongCredentials,
      'InvalidArgument: Username or password are not valid',
    );
  };

  readonly getConfigurationMetadata = async (
    userInfoModel: SimpleUserInfoModel,
  ): Promise<ConfigurationListEntryModel[]> => {
    this.requireRememberedUser(userInfoModel);
    const kept = await this.readKept(userInfoModel);
    return kept ? [new ConfigurationListEntryModel(kept.id, kept.name)] : [];
  };

  readonly getConfiguration = async (
    userInfoModel: SimpleUserInfoModel,
    configurationListEntry: ConfigurationListEntryModel,
  ): Promise<PlainObject> => {
    this.requireRememberedUser(userInfoModel);
    const kept = await this.readKept(userInfoModel);
    if (kept?.id !== configurationListEntry.getId() || kept.name !== configurationListEntry.getName()) {
      throw notForUser();
    }
    const hash = await this.storages.secureStorage.getItem(passwordKey);
    if (!hash) throw missing(passwordKey);
    return JSON.parse(await this.decrypt(kept.cipherText, hash));
  };

  /** Changes nothing, so that the user can sign in again without a network. */
  readonly signOut = async (userInfoModel: SimpleUserInfoModel): Promise<void> =>
    this.logger.info(`Bye, ${userInfoModel.getUsername()}`);

  private requireRememberedUser(userInfoModel: SimpleUserInfoModel): string {
    const username = this.configurationStore.getUserInfoModel()?.getUsername();
    if (username === undefined || username !== userInfoModel.getUsername()) throw notForUser();
    return username;
  }

  /** What was kept for another account, or cannot be read, is nothing. */
  private async readKept(user: SimpleUserInfoModel): Promise<KeptConfiguration | undefined> {
    const text = await this.storages.asyncStorage.getItem(configurationKey);
    if (!text) return undefined;
    try {
      const kept: KeptConfiguration = text.startsWith('{')
        ? JSON.parse(text)
        : await this.readFormerForm(text);
      return kept.serviceUri === user.getServiceUri() && kept.username === user.getUsername()
        ? kept
        : undefined;
    } catch (error) {
      this.logger.debug('The stored configuration cannot be read', error);
      return undefined;
    }
  }

  /** Who updates the app in the field keeps the map. */
  private async readFormerForm(cipherText: string): Promise<KeptConfiguration> {
    const [serviceUri, username, entries = '[]'] = await Promise.all(
      [serviceUriKey, usernameKey, formerEntriesKey].map((key) => this.storages.asyncStorage.getItem(key)),
    );
    const [{ id, name }] = JSON.parse(entries);
    return { serviceUri, username, id, name, cipherText };
  }

  /** The hash is another one when somebody signed in after the download and loaded nothing. */
  private async decrypt(cipherText: string, hash: string): Promise<string> {
    const { decryptText } = await loadEncryption();
    try {
      return await decryptText(cipherText, hash);
    } catch (error) {
      this.logger.debug('The stored configuration cannot be decrypted', error);
      throw notForUser();
    }
  }
}

const notForUser = (): ConfigurationServiceError =>
  new ConfigurationServiceError(
    errorCodes.noOfflineConfigurationForUser,
    'InvalidArgument: There is no offline configuration available for user, please turn on the internet connection',
  );
