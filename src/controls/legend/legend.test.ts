/*
 * Tests the legend panel in a real page, against a legend handle from the fixture and a fake map.
 * `open` builds the panel and waits until its rows have names; the helpers then read the rows from
 * the document by name. Edits go through the legend handle or the rows' own controls, and map
 * events through the fake. Most results arrive later, so the tests poll for them.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { EventSourceMixin } from '../../kernel/events';
import { I18n } from '../../kernel/i18n';
import { Lifetime } from '../../kernel/lifetime';
import type { MapAdapterEvents, NoDisplayReason } from '../../map';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import {
  createLegendHandle,
  legendOf,
  memberOf,
  modelManager,
  type Outline,
} from '../../workspace/legend.fixture';
import { LegendPanel } from './panel';
import { LegendStatusProvider } from './status-provider';

/**
 * The real texts of the application, loaded once; the expected messages below are the wording in
 * that file.
 */
const texts = await (await fetch('/nls/root/Controls.json')).json();

let lifetime: Lifetime;
beforeEach(() => {
  lifetime = new Lifetime();
});
afterEach(() => {
  // Ends what the panel has tied to the lifetime before its elements go. The body is emptied
  // because the helpers search the whole document.
  lifetime.end();
  vi.useRealTimers();
  document.body.replaceChildren();
});

class FakeMap extends EventSourceMixin<MapAdapterEvents> {
  readonly reasons = new Map<string | undefined, NoDisplayReason>();
  /**
   * Asks by the original id first, so a copy made by an edit keeps the reason set for its origin.
   */
  getNoDisplayReason = (entry: LegendEntryModelBase) =>
    this.reasons.get(entry.getOriginalId() ?? entry.getId());
  getNoDisplayDetail = () => undefined;
  isLegendEntryLoading = () => false;
  /**
   * Without a reason the event says that the layer is displayed.
   */
  tell = (id: string, noDisplayReason?: NoDisplayReason, detail?: string) =>
    this._emit('legendentriesdisplaychanged', {
      legendEntryIds: [id],
      displayed: !noDisplayReason,
      noDisplayReason,
      detail,
    });
}

/**
 * Pictures always fail here, so every test also shows that a row does without one.
 */
async function open(outlines: Outline[], map = new FakeMap()) {
  const legend = createLegendHandle();
  const panel = new LegendPanel({
    activeLegendHandle: legend,
    nameProvider: { getName: async () => 'Named by its service' },
    legendStatusProvider: new LegendStatusProvider([{ getMapAdapter: async () => map }], lifetime),
    legendPictogramProvider: { getPictogram: () => Promise.reject(new Error('No metadata')) },
    i18n: new I18n(texts),
    lifetime,
  });
  panel.render(document.body.appendChild(document.createElement('div')));
  legend.loadModel(await legendOf(...outlines));
  panel.show();
  // Names come after the rows, so empty ones are not counted. Groups count too: `['A', ['Group',
  // 'B', ['Inner', 'C']], 'D']` flattens to six names.
  await vi.waitFor(() => expect(names().filter(Boolean)).toHaveLength(outlines.flat(3).length));
  // Looks the entry up anew at each call, because an edit replaces it by a copy and one fetched
  // earlier would be outdated.
  const entry = async (name: string) => {
    const entries = await legend.getFlattenedLegendEntries();
    return entries[(await Promise.all(entries.map((each) => each.getName()))).indexOf(name)]!;
  };
  return { legend, panel, map, entry };
}

const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const names = () => all('#legend-list :is(.layer-name, h2)').map(({ textContent }) => textContent);
/**
 * Counts on one name element in each list item, so that both lists share their indexes, and on
 * names that are unique within a test.
 */
const row = (name: string) => all('#legend-list > li')[names().indexOf(name)]!;
const switchOf = (name: string) => row(name).querySelector<HTMLButtonElement>('.layer-switch')!;
const statusOf = (name: string) => row(name).querySelector('.layer-status')!.textContent;
const slider = () => document.querySelector<HTMLInputElement>('.layer-opacity input')!;

describe('the list', () => {
  it('keeps its rows at the end of a drag, and refuses what is no event', async () => {
    const { panel } = await open(['A', 'B']);
    // A was loaded first, so it is the lower row, at index 1. The names are read straight after
    // the call, before the legend's answer could reorder them.
    panel.onSortEnd({ item: row('A'), oldIndex: 1, newIndex: 0 });
    expect([names(), panel.isEditable()]).toEqual([['B', 'A'], false]);
    expect(() => panel.onSortEnd(undefined)).toThrow('InvalidArgument: Invalid event provided');
  });

  it('shows the uppermost layer first and follows edits at any depth and another legend', async () => {
    const { legend, entry } = await open(['A', ['Group', 'B', ['Inner', 'C']], 'D']);
    // Each level is listed in reverse, with a group's title staying above its members.
    expect(names()).toEqual(['D', 'Group', 'Inner', 'C', 'B', 'A']);
    await legend.insertLegendEntry(await memberOf('E'));
    await legend.insertLegendEntry(await memberOf('F'), await entry('C'));
    await legend.removeLegendEntry(await entry('B'));
    await legend.setLegendEntryPosition(await entry('D'), 0);
    await legend.renameLegendEntry(await entry('A'), 'Z');
    // E, inserted without a target, goes on top; F lands directly below C; position 0 puts D at
    // the very bottom.
    await expect.poll(names).toEqual(['E', 'Group', 'Inner', 'C', 'F', 'Z', 'D']);
    legend.loadModel(await legendOf());
    await expect.poll(names).toEqual([]);
    expect(all('.layers-empty')[0]!.checkVisibility()).toBe(true);
  });

  it('keeps a row and its focus when the layer is changed elsewhere', async () => {
    const { legend, entry } = await open(['A', ['Group', 'B', 'C']]);
    const before = switchOf('B');
    before.focus();
    await legend.setLegendEntryVisibility(await entry('B'), false);
    await expect.poll(() => statusOf('B')).toBe('Switched off');
    // It must be the same element, not just an equal one: a row built anew for the copy would lose
    // the focus.
    expect(document.activeElement).toBe(before);
    expect(before.ariaChecked).toBe('false');
  });

  it('reads the legend anew when an edit does not fit what it lists', async () => {
    const { legend } = await open(['A', 'B']);
    // Position 0 holds A, not X, so the edit does not fit. The event is only emitted and the
    // legend itself still has A; a list that followed it blindly would lack A at the end.
    const result = { action: 'remove', args: { legendEntry: await memberOf('X'), position: 0 } };
    await legend._emit('legendModified', { actions: [{ result }] } as never);
    await legend.insertLegendEntry(await memberOf('C'));
    await expect.poll(names).toEqual(['C', 'B', 'A']);
  });

  it('says which layer cannot be read, and names the nameless', async () => {
    const { legend } = await open(['A']);
    // The first entry has no dataset and becomes a caption under its own name, without a switch.
    // The second can be read but has no name, so the name provider is asked.
    await legend.insertLegendEntry(await modelManager.getModel('legendEntry', { id: 'b', name: 'Broken' }));
    await legend.insertLegendEntry(await modelManager.getModel('legendEntry', { dataset: { sources: [] } }));
    await expect.poll(names).toEqual(['Named by its service', 'Broken', 'A']);
    expect(statusOf('Broken')).toBe('Wrongly configured');
    expect(switchOf('Broken')).toBeNull();
  });

  it('comes to the last row of a long legend', async () => {
    await open(Array.from({ length: 40 }, (_, index) => `Layer ${index}`));
    // The first of the 40 layers is the last row. `open` has already waited until all 40 have
    // names.
    expect(names().at(-1)).toBe('Layer 0');
  });
});

describe('a row', () => {
  // `canSwitch` is false for just the three reasons that put a layer out of reach.
  it.each<[NoDisplayReason, text: string, canSwitch: boolean]>([
    ['cluster-not-visible', 'Switched off', true],
    ['cluster-not-in-height-limits', 'Not shown at this zoom', false],
    ['cluster-not-in-scale-limits', 'Not shown at this scale', false],
    ['cluster-does-not-support-crs', 'Not in this projection', false],
    ['cluster-service-error', 'Its service has failed', true],
    ['cluster-not-supported-by-map-adapter', 'This app cannot draw it', true],
    ['cluster-not-available', 'Service not available', true],
    ['entry-not-readable', 'Wrongly configured', true],
    ['display-failed', 'Could not be shown', true],
    ['load-failed', 'Not loaded, retrying', true],
    ['will-be-displayed-(should-not-occur-after-refresh-completes)', 'Loading…', true],
  ])(
    'puts %s into words, whether the map knew it before or tells it later',
    async (reason, text, canSwitch) => {
      const map = new FakeMap();
      // A has its reason before the panel opens, B is told of it by an event, and C gets none, to
      // show that a message stays with its own row.
      map.reasons.set('A', reason);
      await open(['A', 'B', 'C'], map);
      await map.tell('B', reason);
      await expect.poll(() => ['A', 'B', 'C'].map(statusOf)).toEqual([text, text, '']);
      expect(switchOf('B').disabled).toBe(!canSwitch);
      await map.tell('B');
      await expect.poll(() => statusOf('B')).toBe('');
    },
  );

  it('says that its layer loads, also as the copy that an edit made', async () => {
    const { legend, map, entry } = await open(['A']);
    const copy = await legend.renameLegendEntry(await entry('A'), 'B');
    await expect.poll(names).toEqual(['B']);
    // The rename has given the row a new entry, and the event names the copy's id; a row still
    // listening for the old one would miss it.
    await map._emit('legendentryloading', [copy.getId()!]);
    await expect.poll(() => statusOf('B')).toBe('Loading…');
    await map._emit('legendentryload', [copy.getId()!]);
    await expect.poll(() => statusOf('B')).toBe('');
  });

  it('passes two quick taps on in turn, each after 200 ms, without the switch jumping back', async () => {
    const { entry } = await open(['A']);
    // Faked only after `open`, and only the timeouts, so that promises and other timers run as
    // usual.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const stateAfter = async (time: number) => {
      await vi.advanceTimersByTimeAsync(time);
      return [await (await entry('A')).isVisible(), switchOf('A').ariaChecked];
    };
    switchOf('A').click();
    expect(await stateAfter(150)).toEqual([true, 'false']);
    switchOf('A').click();
    // At 250 ms the first tap, due at 200, has reached the legend, while the second, made at 150,
    // is due at 350. The switch stays on because one change is still under way.
    expect(await stateAfter(100)).toEqual([false, 'true']);
    expect(await stateAfter(100)).toEqual([true, 'true']);
  });

  it('puts its switch back when the legend refuses', async () => {
    const { legend } = await open(['A']);
    vi.spyOn(legend, 'setLegendEntryVisibility').mockRejectedValue(new Error('Refused'));
    switchOf('A').click();
    // The switch moves at once. The refusal comes after the delay, and the switch then returns to
    // what the legend still says.
    expect(switchOf('A').ariaChecked).toBe('false');
    await expect.poll(() => switchOf('A').ariaChecked).toBe('true');
  });
});

it('the options set the opacity, tell what went wrong, and close when their layer goes', async () => {
  const { legend, panel, map, entry } = await open(['A', 'B']);
  const onGone = vi.fn();
  panel.on('onLegendEntryGone', onGone);
  await legend.setLegendEntryOpacity(await entry('A'), 0.35);
  row('A').querySelector('button')!.click();
  await expect.poll(() => slider().value).toBe('35');
  expect(row('B').checkVisibility()).toBe(false);

  const held = slider();
  held.value = '80';
  held.dispatchEvent(new Event('change'));
  await expect.poll(async () => (await entry('A')).getOpacity()).toBe(0.8);
  // The edit has replaced the entry, so each try fetches the current id and tells the map's news
  // again.
  await vi.waitFor(async () => {
    await map.tell((await entry('A')).getId()!, 'load-failed', '<b>No such layer</b>');
    // The tags appear as text; read as HTML, they would be missing from `textContent`.
    expect(all('.layer-detail')[0]!.textContent).toBe('<b>No such layer</b>');
  });
  // The slider in the user's hand has to outlive the edits that it causes.
  expect(slider()).toBe(held);
  expect(held.disabled).toBe(true);

  await legend.removeLegendEntry(await entry('A'));
  await expect.poll(() => onGone).toHaveBeenCalledOnce();
  expect(row('B').checkVisibility()).toBe(true);
});

it('opens the options of all layers over one dataset, those of the tapped one first', async () => {
  const { legend } = await open(['A', 'B']);
  // The twin has its own id but names the dataset 'A', which makes it a second layer over the
  // dataset of layer A.
  const twin = { id: 'Twin', name: 'Twin', dataset: { id: 'A', sources: [] } };
  await legend.insertLegendEntry(await modelManager.getModel('legendEntry', twin));
  await expect.poll(names).toEqual(['Twin', 'B', 'A']);
  row('A').querySelector('button')!.click();
  // The list has Twin above A, so A comes first here only because it was tapped.
  expect(all('.layer-options .layer-name').map(({ textContent }) => textContent)).toEqual(['A', 'Twin']);
});
