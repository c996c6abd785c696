/*
 * Tests the search bar as a user meets it: sources that answer from a function, a view rendered
 * into the page, and checks on what is displayed there. openBar joins the search context, the view
 * model and the view, and returns helpers over them. A test writes to type, clicks or submits,
 * then awaits wait(), which moves the faked clock and lets pending work finish, before it reads
 * rows(), status() or the recorded calls. The stylesheet is needed, as visibility is read from the
 * layout.
 */
import '../../view/styles/main.css';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { featureOf } from '../../data/data.fixture';
import type { Feature } from '../../geo';
import type { PlainObject } from '../../kernel/checks';
import type { Translator } from '../../kernel/contracts';
import { ownAtPath } from '../../kernel/objects';
import { nextTask } from '../../kernel/promises';
import { ko } from '../../view/kit';
import type { FeatureAndMetadataCollectionModel } from '../picked-features';
import { createSearchContext } from '../search.fixture';
import { SearchBarView } from './view';
import { SearchBarViewModel } from './view-model';

// No other timing function is replaced: wait() awaits nextTask() after it has moved the clock, so
// that must go on running by itself.
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }));
afterEach(() => void vi.useRealTimers());

const texts = await (await fetch('/nls/root/Controls.json')).json();
/** Fails for a word that no translator would see. */
const i18n: Translator = {
  getTranslation(group, key) {
    // The key goes in as an array because a plain string is read as a path: 'Search...' would be
    // split at its dots.
    expect(ownAtPath(texts, group)).toHaveProperty([key]);
    return key;
  },
};

/** Each source finds one feature, named by itself and the text. */
async function openBar(...searchables: PlainObject[]) {
  const { models, data, search, lifetime } = createSearchContext();
  const { modelManager } = models;
  const activeSearchHandle = search.activeSearchHandleMain;
  const asked: unknown[] = [];
  const read = ({ name, ...more }: PlainObject) => {
    const handler = (text: string | null) => {
      asked.push(text);
      return async () => ({ results: [featureOf('1', { label: `${name} ${text}` })], final: true });
    };
    const dataset = { id: name, sources: [{ id: name, type: 'customSearchDataset', handler }] };
    // The fields in more come last, so a test can add to these or override them, as with enabled:
    // false.
    return modelManager.getModel('searchable', {
      id: name,
      name,
      dataset,
      displayPropertyName: 'label',
      ...more,
    });
  };
  await activeSearchHandle.loadModel(await modelManager.getModel('search', searchables.map(read)));

  const viewModel = new SearchBarViewModel({
    templateManager: {
      getTemplateForType: (_kind, feature) => String((feature as Feature).getProperties().Title),
    },
    i18n,
    isOnline: () => true,
    lifetime,
  });
  // The size of each collection handed on: 1 for a picked hit, 0 when the selection is emptied.
  const selections: number[] = [];
  const loadModel = async (picked: FeatureAndMetadataCollectionModel) =>
    selections.push((await picked.getFeatureCollection()).length);
  const view = new SearchBarView({
    viewModel,
    activeSearchHandle,
    selectedFeaturesHandle: { loadModel },
    searchRecordsetProvider: data.searchRecordsetProvider,
    lifetime,
  });
  const element = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => void ko.removeNode(element));
  view.render(element);
  view.show();

  // Elements under display: none have no offsetParent, so hidden parts do not count.
  const all = (selector: string) =>
    [...element.querySelectorAll<HTMLElement>(selector)].filter((part) => part.offsetParent !== null);
  const wait = async (milliseconds = 0) => {
    vi.advanceTimersByTime(milliseconds);
    // Conversions take turns of the page.
    for (let turn = 0; turn < 5; turn++) await nextTask();
  };
  await wait();
  return {
    view,
    asked,
    selections,
    all,
    wait,
    type: viewModel.searchValue,
    rows: () => all('.x-boundlist-item').map((row) => row.textContent),
    status: () => all('.searchStatus > p').map((line) => line.textContent!.trim()),
  };
}

it('searches a text that has settled and is new', async () => {
  const { type, wait, asked, rows, all } = await openBar({ name: 'A' });
  expect(all('.searchSourceItem')).toEqual([]);
  type('x ');
  await wait(500);
  type('x y');
  // One millisecond short of settling, so 'x y' is never asked for. 'x ' then equals the text
  // already searched, and neither the timer nor the submit asks again.
  await wait(499);
  type('x ');
  await wait(500);
  all('form')[0]!.dispatchEvent(new SubmitEvent('submit', { cancelable: true }));
  await wait();
  expect([asked, rows()]).toEqual([['x '], ['A x ']]);
});

it.each<[string, (bar: Awaited<ReturnType<typeof openBar>>) => unknown]>([
  ['cleared', ({ all }) => all('.searchInputItemClearSearchIcon')[0]!.click()],
  ['closed', ({ view }) => [view.hide(), view.show()]],
])('searches the same text again right after it was %s', async (_name, clear) => {
  const bar = await openBar({ name: 'A' });
  bar.type('x');
  await bar.wait(500);
  clear(bar);
  // Less than the 500 that the emptied text needs to settle, so the hits must have gone with the
  // click or the hiding itself.
  await bar.wait(100);
  expect(bar.rows()).toEqual([]);
  bar.type('x');
  await bar.wait(500);
  expect(bar.rows()).toEqual(['A x']);
});

it('empties the selection whenever it has made one, and only then', async () => {
  const { view, type, wait, all, selections } = await openBar({ name: 'A' });
  for (const end of [view.hide, () => type('  '), view.hide]) {
    // Nothing is selected at this point, so this hide must not add a further 0.
    view.hide();
    view.show();
    await wait();
    type('x');
    await wait(500);
    all('.x-boundlist-item')[0]!.click();
    await wait();
    end();
    await wait(500);
  }
  expect(selections).toEqual([1, 0, 1, 0, 1, 0]);
});

it('follows a switch that is tapped faster than the search changes, and leaves it the focus', async () => {
  const { type, wait, all, rows, status } = await openBar({ name: 'A' }, { name: 'B', enabled: false });
  type('x');
  await wait(500);
  const [a, b] = all('.searchSourceItem');
  b!.focus();
  // B starts off and is tapped three times, so it ends on; A starts on and is tapped once, so it
  // ends off.
  for (const item of [b, b, a, b]) item!.click();
  await wait();
  expect(rows()).toEqual(['B x']);
  expect(all('.searchSourceItem').map((item) => item.ariaPressed)).toEqual(['false', 'true']);
  expect(document.activeElement).toBe(b);
  b!.click();
  await wait();
  expect([rows(), status()]).toEqual([[], ['Switch on a source to search.']]);
});
