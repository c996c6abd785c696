/*
 * Keeps two items in the given storage: the current address as plain text, and the users as one
 * JSON object keyed by address. Reading or forgetting a user goes by the current address, so that
 * must be set first, whereas saving goes by the address inside the user. Each change to the users
 * reads the whole object into a map, alters it and writes it back.
 */
import { checkIfIsObjectWithMethods, isPlainObject } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { SimpleUserInfoModel, type UserInfoAsset } from './user-info';

const logger = getLogger('ConfigurationStore');

const urlKey = 'configurationUrl';
const usersKey = 'userInfos';

/**
 * Remembers on the device which configuration service was used last and, for each service, the user who asked to
 * be remembered. Nothing is kept in memory, and no token is ever stored.
 */
export class ConfigurationStore {
  constructor(private readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>) {
    checkIfIsObjectWithMethods('storage', storage, ['setItem', 'getItem', 'removeItem']);
  }

  readonly getConfigurationUrl = (): string | undefined => this.storage.getItem(urlKey) ?? undefined;
  readonly setConfigurationUrl = (address: string): void => this.storage.setItem(urlKey, address);
  readonly removeConfigurationUrl = (): void => this.storage.removeItem(urlKey);

  /** Remembers the user for the user's own service. */
  readonly setUserInfoModel = (userInfoModel: SimpleUserInfoModel): void => {
    checkIfIsObjectWithMethods('userInfoModel', userInfoModel, ['toAsset']);
    const { serviceUri, type, username } = userInfoModel.toAsset();
    this.writeUsers(this.readUsers().set(String(serviceUri), { serviceUri, type, username }));
  };

  /** The user remembered for the current service. */
  readonly getUserInfoModel = (): SimpleUserInfoModel | null => {
    const user = this.readUsers().get(this.getConfigurationUrl() ?? '');
    return user ? new SimpleUserInfoModel(user.username, user.serviceUri) : null;
  };

  readonly hasUserInfoModel = (): boolean => this.getUserInfoModel() !== null;

  readonly unsetUserInfoModel = (): void => {
    const users = this.readUsers();
    // `delete` returns false when the address has no user, and then nothing is written.
    if (users.delete(this.getConfigurationUrl() ?? '')) this.writeUsers(users);
  };

  /**
   * One bad entry discards the other users too. Since the item is removed, the next read finds
   * null and logs nothing.
   */
  private readUsers(): Map<string, UserInfoAsset> {
    const text = this.storage.getItem(usersKey);
    if (text === null) return new Map();
    try {
      // `Object.entries` throws for a parsed `null`, which therefore ends in the catch like broken
      // JSON.
      const users = Object.entries(JSON.parse(text));
      if (users.every(isUserEntry)) return new Map(users);
      logger.error('The remembered users have an unknown form and are forgotten');
    } catch (error) {
      logger.error('The remembered users cannot be read and are forgotten', error);
    }
    this.storage.removeItem(usersKey);
    return new Map();
  }

  private writeUsers(users: ReadonlyMap<string, UserInfoAsset>): void {
    if (users.size === 0) this.storage.removeItem(usersKey);
    else this.storage.setItem(usersKey, JSON.stringify(Object.fromEntries(users)));
  }
}

const isUserEntry = (entry: [string, unknown]): entry is [string, UserInfoAsset] =>
  isPlainObject(entry[1]) && entry[1].type === 'simple';
