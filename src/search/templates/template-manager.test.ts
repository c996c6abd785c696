/*
 * Tests how TemplateManager loads, chooses and renders templates, over files held in a plain
 * object instead of a server. withFiles builds a manager on such an object, lets its loading
 * settle and adds the list of paths it asked for; withRow narrows that to one template under test
 * with a fallback. The cases then call getTemplateForType, which answers at once from what has
 * arrived by then.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { featureOf } from '../../data/data.fixture';
import { MetadataDecoratedFeature } from '../../geo';
import type { PlainObject } from '../../kernel/checks';
import { HttpError } from '../../kernel/http';
import { I18n } from '../../kernel/i18n';
import { nextTask } from '../../kernel/promises';
import { captureLog } from '../search.fixture';
import { type TemplateKind, TemplateManager } from './template-manager';

afterEach(() => vi.restoreAllMocks());

const descriptorPath = 'resources/templates/templates.json';
const texts = { i18nCoreTranslator: new I18n({}), i18nControlsTranslator: new I18n({}) };
const shipped: PlainObject = {};
// Read while the module loads, so the tests run against the files as they are served. The
// descriptor stays a string here, which takes the manager through its JSON parsing.
for (const path of [descriptorPath, 'resources/templates/default.resultlist.tmpl']) {
  shipped[path] = await (await fetch(`/${path}`)).text();
}

const request = { path: '' };
/**
 * The manager looks at the status: a 404 settles that a file does not exist, while another failure
 * leaves the path open to be asked for again.
 */
const missing = new HttpError('404', request, {
  request,
  status: { code: 404, text: '' },
  headers: {},
  entity: '',
});

/** An error in the place of a file is what its reading fails with. */
async function withFiles(files: PlainObject) {
  const readFile = vi.fn(async (path: string) => {
    // A path listed with the value undefined counts as missing as well, which the case without a
    // descriptor uses.
    const file = files[path] ?? missing;
    return file instanceof Error ? Promise.reject(file) : file;
  });
  const manager = new TemplateManager({ ...texts, readFile });
  // Initialization rejects when the descriptor is no JSON, yet the manager stays usable, so the
  // rejection must not end the test here.
  await Promise.allSettled([manager.initialize()]);
  // Initialization only asks for the templates and does not wait for them. Without this extra turn
  // they would still count as missing.
  await nextTask();
  // The mock goes on filling this same array, so reads made by a later initialize show up in it
  // too.
  return Object.assign(manager, { asked: readFile.mock.calls });
}

/**
 * A feature without service type and layer gets "row", and "plain" shows through when that
 * template is missing or fails.
 */
const withRow = (text: string | Blob) =>
  withFiles({
    [descriptorPath]: { default: { default: { resultlist: 'plain' } }, '': { '': { resultlist: 'row' } } },
    plain: 'plain',
    row: text,
  });

describe('the shipped row', () => {
  // Null and undefined differ: a null Title shows nothing, while an undefined one gives way to
  // other properties. Among those, names compare by character code, so "Z" comes before "a", and
  // the undefined B is passed over. A member "toString" that is no function makes String() throw,
  // and the value is then written as JSON.
  it.each<[PlainObject, string]>([
    [{ Title: '<b>R&D', A: 1 }, '&lt;b&gt;R&amp;D'],
    [{ Title: 0, A: 1 }, '0'],
    [{ Title: null, A: 1 }, ''],
    [{ Title: undefined, a: 'small', Z: 'capital', B: undefined }, 'capital'],
    [{}, ''],
    [{ name: { toString: 1 } }, '{&quot;toString&quot;:1}'],
    [{ Title: 'Inn', description: [{ toString: 1 }], type: { toString: 1 } }, 'Inn'],
  ])('shows %o as "%s"', async (properties, text) => {
    const row = (await withFiles(shipped)).getTemplateForType('resultlist', featureOf('1', properties));
    expect(row.trim()).toBe(`<div class="searchResultListItem">${text}</div>`);
  });

  it.each([undefined, '<!doctype html>'])('is used where the descriptor is %s', async (descriptor) => {
    const manager = await withFiles({ ...shipped, [descriptorPath]: descriptor });
    expect(manager.getTemplateForType('resultlist', { properties: { Title: 'Inn' } })).toContain('>Inn<');
    // The descriptor that stands in names a file for "resultlist" only, so a tooltip ends at the
    // notice, which a translator without texts answers unchanged.
    expect(manager.getTemplateForType('tooltip', {})).toBe('No default tooltip template');
  });
});

describe('a template', () => {
  const descriptor = JSON.stringify({
    default: { default: { resultlist: 'any', tooltip: 'any' } },
    hereplaces: { town: 'town', default: { resultlist: 'here' } },
    WFS: { Roads: { resultlist: 'empty', detailed: 'any' } },
  });
  // The short entry "town" stands for three names, of which only the tooltip exists. A result list
  // for a town therefore falls back to "any", and the detailed kind, for which the defaults name
  // nothing, ends at the notice.
  const files = {
    [descriptorPath]: descriptor,
    any: 'any',
    here: 'here',
    empty: '',
    'town.tooltip.tmpl': 'town',
  };
  const ofHere = (type: string) => featureOf('1', { serviceType: 'HerePlaces', type });
  // Service type and layer of a decorated feature are matched exactly, unlike the lower-cased
  // properties of a plain one. So "Roads" finds its entry, while "roads" finds none in WFS, which
  // has no default either, and ends at the overall default.
  const ofLayer = (layerId: string) =>
    new MetadataDecoratedFeature(ofHere('town'), { serviceType: 'WFS', layerId });

  it.each<[TemplateKind, string, ReturnType<typeof ofHere>]>([
    ['tooltip', 'town', ofHere('Town')],
    ['resultlist', 'any', ofHere('Town')],
    ['resultlist', 'here', ofHere('constructor')],
    ['detailed', 'No default detailed template', ofHere('Town')],
    ['resultlist', '', ofLayer('Roads')],
    ['resultlist', 'any', ofLayer('roads')],
  ])('of the kind %s is chosen by service and layer: "%s"', async (kind, markup, feature) => {
    const manager = await withFiles(files);
    expect(manager.getTemplateForType(kind, feature)).toBe(markup);
    // Three entries of the descriptor name this path, but it is read once.
    expect(manager.asked.filter(([path]) => path === 'any')).toHaveLength(1);
  });

  const marked = (text: string) => `<span class="webgis-search-match">${text}</span>`;
  // The search text is taken literally, so the dot in "ST." passes over "St Ives", and only the
  // first match is marked. The search runs before escaping, which is why "amp" is not found in
  // "R&D".
  it.each([
    ['St Ives, st. Ann, St. Bees', 'ST.', `St Ives, ${marked('st.')} Ann, St. Bees`],
    ['<b>A&B (', 'a&b (', `&lt;b&gt;${marked('A&amp;B (')}`],
    ['R&D', 'amp', 'R&amp;D'],
    ['Inn', '', `${marked('')}Inn`],
  ])('marks in "%s" the text "%s"', async (description, text, markup) => {
    const manager = await withRow('<%= data.match %>');
    expect(manager.getTemplateForType('resultlist', { properties: { description } }, text)).toBe(markup);
  });

  it.each([descriptorPath, 'row'])(
    'comes later where %s failed to come; a missing one is asked for once',
    async (path) => {
      const descriptor = { default: { default: { resultlist: 'row', tooltip: 'none' } } };
      const files: PlainObject = { [descriptorPath]: descriptor, row: 'row' };
      const reached = { ...files, [path]: new Error('ConnectionError') };
      const manager = await withFiles(reached);
      // The mock reads from this very object, so overwriting the error here lets the second
      // initialize succeed.
      Object.assign(reached, files);
      await manager.initialize();
      await nextTask();
      expect(manager.getTemplateForType('resultlist', {})).toBe('row');
      expect(manager.asked.filter(([asked]) => asked === 'none')).toHaveLength(1);
    },
  );

  it('may be served as a binary file', async () => {
    const manager = await withRow(new Blob(['Zürich']));
    // Reading a Blob takes further asynchronous steps after the file has arrived, so the row may
    // still be "plain" at first and has to be polled.
    await expect.poll(() => manager.getTemplateForType('resultlist', {})).toBe('Zürich');
  });

  it('inserts markup only when it is cleaned', async () => {
    const properties = { note: '<i onclick="steal()">a</i><script>steal()</script>' };
    const manager = await withRow('<%= data.properties.note %>');
    expect(manager.getTemplateForType('resultlist', { properties })).toBe('<i>a</i>');
  });

  it.each(['<% if (data) { %>x<% } %>', '<%- data.id = 1 %>', '<%- _.map(data) %>', '<%- window.name %>'])(
    'that needs more than expressions counts as missing, and is logged once: %s',
    async (text) => {
      // Must come before the manager is made, because a template that does not compile is reported
      // while it loads.
      const log = captureLog();
      const manager = await withRow(text);
      // Rendered twice, because a template that fails only when it is rendered would otherwise be
      // logged for each row.
      expect([1, 2].map(() => manager.getTemplateForType('resultlist', {}))).toEqual(['plain', 'plain']);
      expect(log().match(/The template row counts as missing/g)).toHaveLength(1);
    },
  );
});
