/*
 * Tests the three parts of the agreement check separately: finding the platform's agreement,
 * comparing its version with the stored one, and skipping the question. Storage and provider are
 * small fakes, so each case states just the stored entries and the current version.
 */
import { describe, expect, test } from 'vitest';
import { I18n } from '../kernel/i18n';
import { ConfigurationEulaAcceptator, LocalStorageEulaAcceptator, PlatformEulaProvider } from './eula';

function storageWith(entries: Record<string, string>) {
  const items = new Map(Object.entries(entries));
  return {
    items,
    // Browser storage answers null for a missing key, where a Map gives undefined.
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
}

describe("the platform's agreement", () => {
  // The index serves as the version, so Android's is 0, which must come through although it is
  // falsy.
  const texts = new I18n({
    Platform: Object.fromEntries(
      ['android', 'ios', 'windows', 'browser'].map((name, index) => [name, { version: index, text: name }]),
    ),
  });

  test.each([
    ['Android', { version: 0, text: 'android' }],
    ['iOS', { version: 1, text: 'ios' }],
    ['WindowsPhone', { version: 2, text: 'windows' }],
    ['browser', { version: 3, text: 'browser' }],
  ])('%s', (platform, eula) => {
    expect(new PlatformEulaProvider({ platform }, texts).getEula()).toEqual(eula);
  });

  test('no other platform has one', () => {
    // Taken off its instance, getEula still works because it is an arrow function held in a
    // property.
    const { getEula } = new PlatformEulaProvider({ platform: 'Win32NT' }, texts);
    expect(getEula).toThrow('InvalidArgument: platform is not supported');
  });
});

describe('acceptance', () => {
  const provider = (version: unknown) => ({ getEula: () => ({ version, text: '' }) });

  // Both entries must be right. The flag has to be exactly 'true', and the version goes through
  // parseInt: '2b' counts as 2, 'one' becomes NaN and fails the comparison. A stored 3 also covers
  // version 2, but a stored 1 does not.
  test.each([
    [{}, 1, false],
    [{ eulaAccepted: 'true' }, 1, false],
    [{ eulaVersion: '1' }, 1, false],
    [{ eulaAccepted: 'True', eulaVersion: '1' }, 1, false],
    [{ eulaAccepted: 'true', eulaVersion: 'one' }, 1, false],
    [{ eulaAccepted: 'true', eulaVersion: '1' }, 1, true],
    [{ eulaAccepted: 'true', eulaVersion: '2b' }, 2, true],
    [{ eulaAccepted: 'true', eulaVersion: '1' }, 2, false],
    [{ eulaAccepted: 'true', eulaVersion: '3' }, 2, true],
  ] as const)('with %j stored, version %i is accepted: %s', (stored, version, isAccepted) => {
    const acceptator = new LocalStorageEulaAcceptator(storageWith(stored), provider(version));
    expect(acceptator.isEulaAccepted()).toBe(isAccepted);
  });

  test('accepting a new version lasts until the next one', () => {
    const storage = storageWith({ eulaAccepted: 'true', eulaVersion: '1' });
    // Accepting overwrites the stored 1 with 2, which satisfies version 2 but not 3. New instances
    // show that the state lives in the storage.
    new LocalStorageEulaAcceptator(storage, provider(2)).acceptEula();
    expect(new LocalStorageEulaAcceptator(storage, provider(2)).isEulaAccepted()).toBe(true);
    expect(new LocalStorageEulaAcceptator(storage, provider(3)).isEulaAccepted()).toBe(false);
  });

  test('an agreement without a version is not recorded as accepted', () => {
    const storage = storageWith({});
    const { acceptEula } = new LocalStorageEulaAcceptator(storage, provider('version'));
    expect(acceptEula).toThrow('InvalidArgument: eulaObject version must be provided');
    // Nothing is stored because the version is checked before the first write.
    expect(storage.items.size).toBe(0);
  });

  test('a deployment that skips the agreement needs neither storage nor texts', () => {
    // It throws when asked, so a plain true proves that the skip flag is looked at first.
    const failing = {
      isEulaAccepted: (): boolean => {
        throw new Error('asked');
      },
      acceptEula: () => {},
    };
    expect(new ConfigurationEulaAcceptator(failing, true).isEulaAccepted()).toBe(true);
    expect(() => new ConfigurationEulaAcceptator(failing, false).isEulaAccepted()).toThrow('asked');
  });
});
