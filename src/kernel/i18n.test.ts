/*
 * Checks text lookup: only the group is split at dots, so a key such as "Can't open v1.0" may hold
 * one, and an inherited name like toString counts as absent.
 */
import { expect, it } from 'vitest';
import { I18n } from './i18n';

it('finds texts by group and key, and shows the key where there is none', () => {
  const { getTranslation } = new I18n({
    Platform: { Android: { "Can't open v1.0": 'Geht nicht' } },
    Exit: { a: 'b' },
  });
  expect(getTranslation('Platform.Android', "Can't open v1.0")).toBe('Geht nicht');
  expect(getTranslation('Exit', 'a')).toBe('b');
  expect(getTranslation('Exit', 'toString')).toBe('toString');
  expect(getTranslation('Nowhere.Android', 'Save')).toBe('Save');
});
