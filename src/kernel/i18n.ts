import { checkThat, isPlainObject, type PlainObject } from './checks';
import { ownAtPath, ownMember } from './objects';

/** Looks texts up in one bundle: by a dotted group path and a key, which is the English text. */
export class I18n {
  constructor(private readonly i18n: PlainObject) {
    checkThat(isPlainObject(i18n), 'i18n is not an Object');
  }

  /** The bundle's value, or the key itself when the bundle has none. */
  readonly getTranslation = (group: string, key: string): string =>
    (ownMember(ownAtPath(this.i18n, group), key) ?? key) as string;
}
