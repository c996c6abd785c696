/*
 * Keeps a configuration usable without a network. The wrapper passes its calls on to the real
 * service and stores what a later offline start needs; the offline client then answers the same
 * calls from those entries, and asks the configuration store who the remembered user is. The
 * password hash ties the two together: it proves the password offline, and the document is
 * encrypted and decrypted with it. The entries therefore build on each other in the order
 * probateService, authenticate, getConfiguration.
 */
import { checkIfIsNonEmptyString, type PlainObject } from '../kernel/checks';
import { getLogger } from '../kernel/logging';
import {
  ConfigurationListEntryModel,
  type ConfigurationService,
  ConfigurationServiceError,
  errorCodes,
} from './configuration-service';
import type { ConfigurationStore } from './configuration-store';
import { decryptText, encryptText, hashPassword } from './encryption';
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

/**
 * Both classes find the entries by these keys. Under a renamed key, a copy that already lies on a
 * device would no longer be found.
 */
const serviceUriKey = 'serviceUri';
const usernameKey = 'username';
const configurationKey = 'configuration';
const metadataKey = 'configurationMetadata';
const passwordKey = 'password';

interface ListEntryRecord {
  readonly id: string;
  readonly name: string;
}

const missing = (item: string): ConfigurationServiceError =>
  new ConfigurationServiceError(
    errorCodes.missingInOfflineCopy,
    `IllegalState: ${item} must be stored in storage`,
  );

/** Asks the service and keeps what a start without a network needs: address, password hash and last document. */
export class StorageBasedConfigurationServiceClientWrapper implements ConfigurationService {
  constructor(
    private readonly configurationServiceClient: ConfigurationService,
    private readonly storages: CopyStorages,
  ) {}

  /** The copy belongs to one service, so another address clears it. */
  readonly probateService = async (userInfoModel: SimpleUserInfoModel): Promise<unknown> => {
    const answer = await this.configurationServiceClient.probateService(userInfoModel);
    if (!answer) {
      throw new ConfigurationServiceError(
        errorCodes.serverCommunication,
        'IllegalState: Server communication error',
      );
    }
    const { asyncStorage } = this.storages;
    const serviceUri = userInfoModel.getServiceUri()!;
    if ((await asyncStorage.getItem(serviceUriKey)) !== serviceUri) {
      // The old address goes first and the new one is written last. If the clearing stops halfway,
      // no address is stored, so the next call finds a difference again and repeats the clearing,
      // and the offline client refuses the service until then.
      await asyncStorage.removeItem(serviceUriKey);
      await this.forgetUser();
      await asyncStorage.setItem(serviceUriKey, serviceUri);
    }
    return answer;
  };

  /**
   * Stores the user only after both the service and the hashing have succeeded. When the service
   * refuses the password, Promise.all rejects before the writes, and the entries of the last
   * successful sign-in stay as they were.
   */
  readonly authenticate = async (userInfoModel: SimpleUserInfoModel, password: string): Promise<string> => {
    const username = userInfoModel.getUsername()!;
    // The hash takes its time on purpose, while the service answers.
    const [token, hash] = await Promise.all([
      this.configurationServiceClient.authenticate(userInfoModel, password),
      hashPassword(password, username),
    ]);
    await Promise.all([
      this.storages.asyncStorage.setItem(usernameKey, username),
      this.storages.secureStorage.setItem(passwordKey, hash),
    ]);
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
    // The hash comes from an earlier authenticate. Without one the call fails even though the
    // download succeeded, because the document is not to be stored unencrypted.
    const hash = await secureStorage.getItem(passwordKey);
    if (!hash) throw missing(passwordKey);
    // A list of one entry that replaces the former one, just as the new document replaces the old:
    // only the configuration loaded last can be opened offline.
    const metadata: ListEntryRecord[] = [
      { id: configurationListEntry.getId(), name: configurationListEntry.getName() },
    ];
    const cipherText = await encryptText(JSON.stringify(configuration), hash);
    await Promise.all([
      asyncStorage.setItem(configurationKey, cipherText),
      asyncStorage.setItem(metadataKey, JSON.stringify(metadata)),
    ]);
    return configuration;
  };

  readonly signOut = async (userInfoModel: SimpleUserInfoModel): Promise<unknown> => {
    // The copy goes before the service is told, so it is gone even when that call fails. The
    // service address stays, as it belongs to no user.
    await this.forgetUser();
    return this.configurationServiceClient.signOut(userInfoModel);
  };

  private async forgetUser(): Promise<void> {
    const { asyncStorage, secureStorage } = this.storages;
    const keys = [usernameKey, metadataKey, configurationKey];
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
    // The stored address must be non-empty as well as equal. Otherwise a device without a copy
    // would accept a user info without an address, since undefined equals undefined.
    if (serviceUri && serviceUri === userInfoModel.getServiceUri()) return true;
    throw new ConfigurationServiceError(
      errorCodes.noOfflineConfigurationForService,
      'InvalidArgument: There is no offline configuration available for provided service url, please turn on the internet connection',
    );
  };

  /**
   * Repeats the hashing of the online sign-in and compares the result with the stored hash. Both
   * sides must pass the same password and username to hashPassword, or a correct password would be
   * refused. After an online sign-out no hash is stored, so no password matches.
   */
  readonly authenticate = async (userInfoModel: SimpleUserInfoModel, password: string): Promise<string> => {
    checkIfIsNonEmptyString('password', password);
    const username = this.requireRememberedUser(userInfoModel);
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
    return (await this.readMetadata()).map(({ id, name }) => new ConfigurationListEntryModel(id, name));
  };

  readonly getConfiguration = async (
    userInfoModel: SimpleUserInfoModel,
    configurationListEntry: ConfigurationListEntryModel,
  ): Promise<PlainObject> => {
    this.requireRememberedUser(userInfoModel);
    // Both id and name must match. If the copy holds id '7' with name 'Roads', an entry with id
    // '7' and name 'Streets' is refused as not available offline, before the document is read.
    const isKept = (await this.readMetadata()).some(
      ({ id, name }) => id === configurationListEntry.getId() && name === configurationListEntry.getName(),
    );
    if (!isKept) throw notForUser();
    const cipherText = await this.storages.asyncStorage.getItem(configurationKey);
    if (!cipherText) throw missing(configurationKey);
    const hash = await this.storages.secureStorage.getItem(passwordKey);
    if (!hash) throw missing(passwordKey);
    return JSON.parse(await this.decrypt(cipherText, hash));
  };

  /** Changes nothing, so that the user can sign in again without a network. */
  readonly signOut = async (userInfoModel: SimpleUserInfoModel): Promise<void> =>
    this.logger.info(`Bye, ${userInfoModel.getUsername()}`);

  /**
   * Guards each call that reads the user's part of the copy, and returns the name that
   * authenticate hashes with. The explicit test for undefined matters: with nobody remembered and
   * no name given, the two sides would be equal and pass.
   */
  private requireRememberedUser(userInfoModel: SimpleUserInfoModel): string {
    const username = this.configurationStore.getUserInfoModel()?.getUsername();
    if (username === undefined || username !== userInfoModel.getUsername()) throw notForUser();
    return username;
  }

  /**
   * No stored list counts as an empty one. The user then sees no entries, and getConfiguration
   * answers that nothing is available for the user instead of failing in the parser.
   */
  private async readMetadata(): Promise<ListEntryRecord[]> {
    return JSON.parse((await this.storages.asyncStorage.getItem(metadataKey)) ?? '[]');
  }

  /** The document is another user's when somebody signed in after its download and loaded nothing. */
  private async decrypt(cipherText: string, hash: string): Promise<string> {
    try {
      // The await keeps a rejected decryption inside this try. A bare return would hand the
      // rejection to the caller and skip the catch.
      return await decryptText(cipherText, hash);
    } catch (error) {
      this.logger.debug('The stored configuration cannot be decrypted', error);
      throw notForUser();
    }
  }
}

/**
 * Defined below the classes that use it, which works because they call it only when a method runs,
 * after the module has been evaluated.
 */
const notForUser = (): ConfigurationServiceError =>
  new ConfigurationServiceError(
    errorCodes.noOfflineConfigurationForUser,
    'InvalidArgument: There is no offline configuration available for user, please turn on the internet connection',
  );
