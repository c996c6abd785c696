import { isObject, isPlainObject, type PlainObject } from './checks';

const own = (record: unknown, key: string): unknown =>
  isObject(record) && Object.hasOwn(record, key) ? (record as PlainObject)[key] : undefined;

/** Looks texts up in one bundle: by a dotted group path and a key, which is the English text. */
export class I18n {
  constructor(private readonly i18n: PlainObject) {
    if (!isPlainObject(i18n)) throw new Error('InvalidArgument: i18n is not an Object');
  }

  /** The bundle's value, or the key itself when the bundle has none. */
  readonly getTranslation = (group: string, key: string): string =>
    (own(group.split('.').reduce(own, this.i18n), key) ?? key) as string;
}
