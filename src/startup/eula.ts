/*
 * Answers whether the user has still to accept the platform's agreement, and records the
 * acceptance. The provider picks version and text by platform, the storage-backed acceptor
 * compares that version with the one on the device, and the outermost acceptor can cut the
 * question short. Constructors check their collaborators, but the agreement itself is read on
 * demand, so a deployment that skips it can start without one.
 */
import { type DeviceInformation, platformOf } from '../device/bridge';
import { checkIfIsObjectWithMethods, hasMethod, InvalidArgument, isAbsent, isObject } from '../kernel/checks';
import type { Translator } from '../kernel/contracts';

/** One platform's agreement as the deployment wrote it, so its members are checked where they are used. */
export interface Eula {
  readonly version: unknown;
  /** Markup. */
  readonly text: unknown;
}

export interface EulaProvider {
  getEula(): Eula;
}

export interface EulaAcceptator {
  isEulaAccepted(): boolean;
  /** Records that the user accepts the current version. */
  acceptEula(): void;
}

/**
 * Each name is also the last part of a text group, so a new platform needs its texts as well as an
 * entry here.
 */
const platforms: readonly string[] = ['android', 'ios', 'windows', 'browser'];

/** Finds the agreement of the device's platform in the agreement texts. */
export class PlatformEulaProvider implements EulaProvider {
  constructor(
    private readonly devicePlugin: Pick<DeviceInformation, 'platform'>,
    private readonly i18n: Translator,
  ) {
    if (!isObject(devicePlugin)) throw new InvalidArgument('devicePlugin has to be provided');
    if (typeof devicePlugin.platform !== 'string') {
      throw new InvalidArgument('devicePlugin has to be an object with platform property');
    }
    checkIfIsObjectWithMethods('i18n', i18n, ['getTranslation']);
  }

  readonly getEula = (): Eula => {
    // Resolved on each call and not in the constructor, so an unsupported platform fails only once
    // its agreement is needed.
    const platform = platformOf(this.devicePlugin);
    if (!platforms.includes(platform)) throw new InvalidArgument('platform is not supported');
    // On 'ios' the group is 'Platform.ios', from which 'version' and 'text' are read.
    const group = `Platform.${platform}`;
    return {
      version: this.i18n.getTranslation(group, 'version'),
      text: this.i18n.getTranslation(group, 'text'),
    };
  };
}

/** Remembers on the device which version of the agreement the user has accepted. */
export class LocalStorageEulaAcceptator implements EulaAcceptator {
  constructor(
    private readonly localStorage: Pick<Storage, 'getItem' | 'setItem'>,
    private readonly eulaProvider: EulaProvider,
  ) {
    checkIfIsObjectWithMethods('localStorage', localStorage, ['getItem', 'setItem']);
    checkIfIsObjectWithMethods('eulaProvider', eulaProvider, ['getEula']);
  }

  readonly isEulaAccepted = (): boolean => {
    // A missing or unreadable number becomes NaN, and no comparison with NaN holds, so the user is
    // asked.
    const acceptedVersion = Number.parseInt(this.localStorage.getItem('eulaVersion') ?? '', 10);
    // The current version is read even if nothing is stored, so an agreement without a numeric
    // version throws here instead of counting as not accepted.
    return acceptedVersion >= this.currentVersion() && this.localStorage.getItem('eulaAccepted') === 'true';
  };

  readonly acceptEula = (): void => {
    // Read before the writes: if it throws, the storage is left untouched.
    const version = this.currentVersion();
    this.localStorage.setItem('eulaAccepted', 'true');
    // Written last, so if this write fails an older stored version remains and the new agreement
    // is asked for again.
    this.localStorage.setItem('eulaVersion', String(version));
  };

  private currentVersion(): number {
    const { version } = this.eulaProvider.getEula();
    // A version written as the string '2' is refused too.
    if (typeof version !== 'number') throw new InvalidArgument('eulaObject version must be provided');
    return version;
  }
}

/** Takes the agreement as accepted where the deployment skips it. */
export class ConfigurationEulaAcceptator implements EulaAcceptator {
  constructor(
    private readonly eulaAcceptator: EulaAcceptator,
    private readonly isEulaSkipped: boolean,
  ) {
    if (!isObject(eulaAcceptator)) throw new InvalidArgument('eulaAcceptator has to be an object');
    for (const method of ['acceptEula', 'isEulaAccepted']) {
      if (!hasMethod(eulaAcceptator, method)) {
        throw new InvalidArgument(`eulaAcceptator has to be an object with ${method} method`);
      }
    }
    if (isAbsent(isEulaSkipped)) throw new InvalidArgument('isEulaSkipped must be provided');
    if (typeof isEulaSkipped !== 'boolean') throw new InvalidArgument('isEulaSkipped must be boolean');
  }

  /**
   * The flag comes first, so a skipped agreement touches neither storage nor texts.
   */
  readonly isEulaAccepted = (): boolean => this.isEulaSkipped || this.eulaAcceptator.isEulaAccepted();
  readonly acceptEula = (): void => this.eulaAcceptator.acceptEula();
}
