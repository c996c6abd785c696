/*
 * Answers whether the 3D map can be shown on the current platform. The answer comes from a table
 * of functions, looked up first by mode and then by the platform name that the provider gives, and
 * the function found is called. A test or another caller can pass its own table in place of the
 * default one.
 */
import { checkIfIsObjectWithMethods, checkIfIsPlainObject, InvalidArgument } from '../kernel/checks';
import { ownMember } from '../kernel/objects';

/** For each mode and platform whether the mode can be shown there. */
export type MapModeCheckersMap = Readonly<Record<string, Readonly<Record<string, () => boolean>>>>;

const isSupported = (): boolean => true;
const isNotSupported = (): boolean => false;

export const mapModeCheckersMap: MapModeCheckersMap = {
  '3D': { android: isSupported, ios: isSupported, windows: isNotSupported, browser: isNotSupported },
};

export class MapModeDetector {
  constructor(
    private readonly platformProvider: { getPlatform(): string },
    private readonly checkers: MapModeCheckersMap = mapModeCheckersMap,
  ) {
    checkIfIsObjectWithMethods('platformProvider', platformProvider, ['getPlatform']);
    checkIfIsPlainObject('mapModeCheckersMap', checkers);
  }

  /**
   * The platform is asked for anew at each call. With the default table "android" gives true and
   * "browser" false, while a platform without a row throws instead of counting as unsupported.
   */
  readonly is3DModeSupported = (): boolean => {
    const platform = this.platformProvider.getPlatform();
    const checker = ownMember(ownMember(this.checkers, '3D'), platform);
    if (typeof checker !== 'function') {
      throw new InvalidArgument(`checker for mode: 3D and platform: ${platform} is not defined`);
    }
    return checker();
  };
}
