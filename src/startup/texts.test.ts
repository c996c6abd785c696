/*
 * Checks how the texts of a device's language are chosen, laid over the root texts and loaded, and
 * then whether the shipped files fit together. The first two groups work on small tables made up
 * here. The loading tests and the last group read real files through the app's own HTTP client,
 * while one loading test uses an in-memory set of files to make some missing or broken.
 */
import { describe, expect, test, vi } from 'vitest';
import { isPlainObject, type PlainObject } from '../kernel/checks';
import { bodyOnly, convertMime, createHttpClient, failFromStatus } from '../kernel/http';
import { chooseLocales, layOver, loadTexts } from './texts';

const client = bodyOnly(createHttpClient(convertMime(), failFromStatus()));
const readShipped = (path: string) => client(`/${path}`);

describe('the language', () => {
  // "pt-BR" stands before "pt" on purpose for the cases below: the result goes from broad to close
  // whatever the order of the table. A language marked false counts as absent.
  const table = {
    root: true,
    de: true,
    he: true,
    'pt-BR': true,
    pt: true,
    'sr-Cyrl': true,
    sr: true,
    fr: false,
  };

  // "sr-Cyrl-RS" is tried as "sr", "sr-cyrl" and "sr-cyrl-rs", of which the first two are in the
  // table. "iw" is the retired code of "he". An empty string is no valid tag, yet must give an
  // empty list and no exception.
  test.each([
    ['de', ['de']],
    ['de-AT', ['de']],
    ['pt-PT', ['pt']],
    ['pt-br', ['pt', 'pt-BR']],
    ['sr-Cyrl-RS', ['sr', 'sr-Cyrl']],
    ['iw-IL', ['he']],
    ['fr-FR', []],
    ['fi', []],
    ['', []],
  ])('%s takes the texts of %j', (language, tags) => {
    expect(chooseLocales(language, table)).toEqual(tags);
  });
});

describe('laying a language over the root', () => {
  const root = {
    Group: { "It doesn't work, <%= name %>.": 'root', Other: 'other', Inner: { Other: 'inner' } },
  };

  test('slugs and full keys reach the same texts, and what is missing stays', () => {
    const merged = {
      Group: { "It doesn't work, <%= name %>.": 'new', Other: 'other', Inner: { Other: 'neu' } },
    };
    // The slug turns each run of other characters into one hyphen and drops those at the ends, so
    // the quote, the comma and the placeholder marks vanish. A group unknown to the root is kept
    // under its own name.
    expect(
      layOver(root, { Group: { 'it-doesn-t-work-name': 'new', Inner: { other: 'neu' } }, Added: { a: 'b' } }),
    ).toEqual({ ...merged, Added: { a: 'b' } });
    expect(
      layOver(root, { Group: { "It doesn't work, <%= name %>.": 'new', Inner: { Other: 'neu' } } }),
    ).toEqual(merged);
  });
});

describe('loading', () => {
  test.each([
    ['en-GB', 'This field is required'],
    ['de-DE', 'Dieses Feld muss ausgefüllt werden'],
    ['pl', 'To pole jest wymagane'],
    ['sr-Cyrl', 'Ovo polje je obavezno'],
    ['fi', 'This field is required'],
  ])('a device in %s shows "%s"', async (language, text) => {
    const { i18nCoreTranslator, i18nControlsTranslator } = await loadTexts(readShipped, language);
    expect(i18nCoreTranslator.getTranslation('Validation', 'This field is required')).toBe(text);
    expect(i18nControlsTranslator.getTranslation('Bootstrap.Mobile.SignInScreen', 'remember me')).toBe(
      'remember me',
    );
  });

  test('a language file that is missing or broken leaves the root texts, and the log tells which', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    // German is promised for both bundles, but one file is missing and the other holds a string in
    // place of an object. Controls and Eula have no files at all, so their keys themselves must
    // show.
    const files: PlainObject = {
      'nls/Core.json': { de: true },
      'nls/root/Core.json': { Drawing: { key: 'root text' } },
      'nls/AppControls.json': { de: true },
      'nls/root/AppControls.json': { Common: { Warning: 'root warning' } },
      'nls/de/AppControls.json': '<html>not found</html>',
    };
    const texts = await loadTexts(async (path) => {
      if (path in files) return files[path];
      throw new Error('InvalidStatus: 404');
    }, 'de');
    expect(texts.i18nCoreTranslator.getTranslation('Drawing', 'key')).toBe('root text');
    expect(texts.i18nAppControlsTranslator.getTranslation('Common', 'Warning')).toBe('root warning');
    expect(texts.i18nControlsTranslator.getTranslation('Bootstrap.SearchBar', 'Search...')).toBe('Search...');
    // The lines are copied before the spy is restored, because restoring may clear its calls.
    const lines = log.mock.calls.map((call) => call.join(' '));
    log.mockRestore();
    expect(lines).toContainEqual(expect.stringContaining('nls/de/Core.json'));
    expect(lines).toContainEqual(expect.stringContaining('nls/de/AppControls.json'));
  });
});

describe('the shipped files', () => {
  // Gives null for a text without placeholders, so two such texts compare as equal. The order of
  // placeholders counts too.
  const placeholders = (text: unknown) => String(text).match(/<%= \w+ %>/g);

  /** Each text of a bundle with its path. */
  const entriesOf = (bundle: PlainObject, path: readonly string[] = []): [path: string, text: unknown][] =>
    Object.entries(bundle).flatMap(([name, value]) =>
      isPlainObject(value)
        ? entriesOf(value, [...path, name])
        : [[JSON.stringify([...path, name]), value] as [string, unknown]],
    );

  test.each(['Core', 'Controls', 'Eula', 'AppControls'])('%s: each language fits the root', async (name) => {
    const read = async (path: string) => (await readShipped(`nls/${path}.json`)) as PlainObject;
    const table = await read(name);
    const root = await read(`root/${name}`);
    const rootTexts = new Map(entriesOf(root));
    for (const tag of Object.keys(table).filter((key) => table[key] === true)) {
      const merged = entriesOf(layOver(root, await read(`${tag}/${name}`)));
      // Texts missing from a language are filled from the root by the merge and pass. What fails
      // here is a key that matches neither a root key nor its slug, since it would add a path of
      // its own.
      expect(merged.map(([path]) => path).toSorted(), tag).toEqual([...rootTexts.keys()].toSorted());
      for (const [path, text] of merged) {
        // A placeholder that was translated or lost would leave its value out of the shown text.
        expect(placeholders(text), `${tag} ${path}`).toEqual(placeholders(rootTexts.get(path)));
      }
    }
  });
});
