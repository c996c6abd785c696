import { isPlainObject, type PlainObject } from '../kernel/checks';
import { I18n } from '../kernel/i18n';
import { getLogger } from '../kernel/logging';

const logger = getLogger('texts');

export type ReadJson = (path: string) => Promise<unknown>;

export interface Texts {
  readonly i18nCoreTranslator: I18n;
  readonly i18nControlsTranslator: I18n;
  readonly i18nEulaTranslator: I18n;
  readonly i18nAppControlsTranslator: I18n;
}

/**
 * Reads the bundles of `nls/` in the device's language. `nls/Core.json` tells which languages have a file,
 * `nls/root/Core.json` holds every text, and `nls/de/Core.json` those that are German.
 */
export async function loadTexts(readJson: ReadJson, language: string = navigator.language): Promise<Texts> {
  const load = async (name: string) => new I18n(await loadBundle(readJson, name, language));
  const [i18nCoreTranslator, i18nControlsTranslator, i18nEulaTranslator, i18nAppControlsTranslator] =
    await Promise.all([load('Core'), load('Controls'), load('Eula'), load('AppControls')]);
  return { i18nCoreTranslator, i18nControlsTranslator, i18nEulaTranslator, i18nAppControlsTranslator };
}

async function loadBundle(readJson: ReadJson, name: string, language: string): Promise<PlainObject> {
  /** What cannot be read is left out: the texts below it show, and at last the keys, which are English. */
  const read = async (path: string): Promise<PlainObject> => {
    try {
      const content = await readJson(`nls/${path}.json`);
      if (isPlainObject(content)) return content;
      logger.error(`nls/${path}.json holds no texts`);
    } catch (error) {
      logger.error(`nls/${path}.json cannot be read`, error);
    }
    return {};
  };
  const [root, table] = await Promise.all([read(`root/${name}`), read(name)]);
  const locales = await Promise.all(chooseLocales(language, table).map((tag) => read(`${tag}/${name}`)));
  return locales.reduce((texts, locale) => layOver(texts, locale, root), root);
}

/** The tags that the table marks present for a language, from the broadest to the closest: "pt", "pt-BR". */
export function chooseLocales(language: string, table: PlainObject): string[] {
  const subtags = canonical(language).split('-');
  const wanted = subtags.map((_, index) => subtags.slice(0, index + 1).join('-'));
  return wanted.flatMap((name) =>
    Object.keys(table).filter((tag) => table[tag] === true && tag.toLowerCase() === name),
  );
}

/** Some devices still report retired codes, such as "iw" for Hebrew and "in" for Indonesian. */
function canonical(language: string): string {
  try {
    return new Intl.Locale(language).baseName.toLowerCase();
  } catch {
    return language.toLowerCase();
  }
}

/**
 * Lays a language's texts over others. They may stand under the root's keys or under the slugs of these. A text that
 * is still the root's has not been translated, so the broader language's stays: "pt" speaks where "pt-BR" is silent.
 */
export function layOver(texts: PlainObject, locale: PlainObject, root = texts): PlainObject {
  const keys = new Map(Object.keys(root).map((key) => [slugOf(key), key]));
  const entries = Object.entries(locale).map(([name, value]) => {
    const key = Object.hasOwn(root, name) ? name : (keys.get(name) ?? name);
    const [broader, original] = [texts[key], root[key]];
    if (isPlainObject(value) && isPlainObject(broader) && isPlainObject(original)) {
      return [key, layOver(broader, value, original)];
    }
    return [key, value === original ? broader : value];
  });
  return { ...texts, ...Object.fromEntries(entries) };
}

/** "This field is required" has the slug "this-field-is-required". */
const slugOf = (key: string): string =>
  key
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
