/*
 * Drives the whole panel through its buttons, swipes, back button and controller, and checks the
 * layout, the visible values and the feature sets underneath. Each test opens a panel of its own
 * with `openPanel` and takes features from `found`. The view catches up asynchronously, so tests
 * wait for `nextTask` between a deed and a look at the page.
 */
import { describe, expect, it, vi } from 'vitest';
import { FeatureChunk, FeatureReference } from '../data';
import { featureOf, pointAt } from '../data/data.fixture';
import { Feature } from '../geo';
import { createDeferred, nextTask } from '../kernel/promises';
import { createFeaturePanel } from '.';
import { addPanelPage, monikerOfLayer, openPanel } from './panel.fixture';

type Opened = Awaited<ReturnType<typeof openPanel>>;

/**
 * Equals the reference of a feature from `found` with the same layer and id, so a test can address
 * a shown feature without holding it.
 */
const reference = (layerName: string, id: string) => new FeatureReference(id, monikerOfLayer(layerName));

/**
 * Two events make the gesture: down at 0, 0 and up at x, y, without a move between them. A
 * negative y swipes up and a negative x swipes left. They bubble, so a listener on an ancestor
 * gets them as well.
 */
const swipe =
  (selector: string, x: number, y: number) =>
  ({ element }: Opened) => {
    const finger = { isPrimary: true, bubbles: true };
    const target = element.querySelector(selector)!;
    target.dispatchEvent(new PointerEvent('pointerdown', { ...finger, clientX: 0, clientY: 0 }));
    target.dispatchEvent(new PointerEvent('pointerup', { ...finger, clientX: x, clientY: y }));
  };

describe('the layout', () => {
  const press = (label: string) => (opened: Opened) => opened.press(label);
  // Each deed takes the opened panel, so the table below can name it by its key. The last two call
  // the controller, as a program would, and the others act as the user.
  const deeds = {
    'the back button': ({ pressBack }: Opened) => pressBack(),
    Back: press('Back'),
    Close: press('Close'),
    Expand: press('Expand'),
    'Show the map': press('Show the map'),
    'a swipe up': swipe('.features-panel-swipebar', 0, -2000),
    'a swipe down': swipe('.features-panel-swipebar', 0, 2000),
    'a swipe down the top bar': swipe('.features-panel-topbar', 0, 2000),
    showPanel: async ({ controller, found }: Opened) => controller.showPanel([await found('A', '1')]),
    hidePanel: ({ controller }: Opened) => controller.hidePanel(),
  };

  // The columns are the layout before, the deed, the layout after, and how many closings are
  // announced. A closing counts when a wish of the user leads to "hidden": "Close" gives 1, but
  // `hidePanel` gives 0 with the same layout. Back in "hidden" also gives 0, since no transition
  // starts there.
  it.for([
    ['hidden', 'the back button', 'hidden', 0],
    ['hidden', 'showPanel', 'halfscreen', 0],
    ['halfscreen', 'the back button', 'hidden', 1],
    ['halfscreen', 'a swipe down', 'hidden', 1],
    ['halfscreen', 'Close', 'hidden', 1],
    ['halfscreen', 'Expand', 'fullscreen', 0],
    ['halfscreen', 'a swipe up', 'fullscreen', 0],
    ['halfscreen', 'hidePanel', 'hidden', 0],
    ['fullscreen', 'Show the map', 'hidden', 1],
    ['fullscreen', 'Back', 'halfscreen', 0],
    ['fullscreen', 'the back button', 'halfscreen', 0],
    ['fullscreen', 'a swipe down the top bar', 'halfscreen', 0],
    ['fullscreen', 'a swipe up', 'fullscreen', 0],
    ['fullscreen', 'showPanel', 'halfscreen', 0],
    ['fullscreen', 'hidePanel', 'hidden', 0],
  ] as const)('goes from %s by %s to %s', async ([from, deed, to, closings]) => {
    const opened = await openPanel();
    const { panel, data, lifetime } = opened;
    // The start is reached by ordinary deeds: "fullscreen" takes `showPanel` first, which gives
    // "halfscreen", and then "Expand".
    if (from !== 'hidden') await deeds.showPanel(opened);
    if (from === 'fullscreen') opened.press('Expand');
    await nextTask();
    expect(panel.getLayout()).toBe(from);
    const closed = vi.fn();
    // Subscribed after the preparation, so that the count covers the deed alone.
    lifetime.subscribe(panel.triggers.featureInfoSubmodes.none[0], closed);

    await deeds[deed](opened);
    await nextTask();
    expect(panel.getLayout()).toBe(to);
    expect(opened.element.classList.contains('active')).toBe(to !== 'hidden');
    expect(closed).toHaveBeenCalledTimes(closings);
    // Features belong to the base set while the panel shows them, so A1 must be gone in every row
    // that ends "hidden". In the first row it was never added.
    expect(await data.combinedFeatureSetChangeHandle.hasFeature(reference('A', '1'))).toBe(to !== 'hidden');
  });

  it('stays hidden when it is told so while features wait for its code', async () => {
    const { inputs, found } = await openPanel();
    // The first panel's section goes before a new one is added, or the ids that the second panel
    // renders into would be there twice.
    document.querySelector('#readFeaturesPanelView')!.parentElement!.remove();
    addPanelPage();
    // `openPanel` awaits `prepare`, and this panel is used without that, so `showPanel` still has
    // something to wait for when `hidePanel` is called.
    const { featureAttributesController, getLayout } = await createFeaturePanel(inputs);
    const features = [await found('A', '1')];
    await Promise.all([
      featureAttributesController.showPanel(features),
      featureAttributesController.hidePanel(),
    ]);
    expect(getLayout()).toBe('hidden');
    // The earlier hiding must not linger: the next call shows the panel as usual.
    await featureAttributesController.showPanel(features);
    expect(getLayout()).toBe('halfscreen');
  });

  it('leaves the back button to a medium that lies over the panel', async () => {
    const { panel, controller, found, pressBack } = await openPanel();
    await controller.showPanel([await found('A', '1')]);
    await panel.featurePanelSubmodeController.setMode('photo');
    await nextTask();
    // With the submode "none", the same press would hide the panel. The submode is reset before
    // the check, so a press that was merely put off would show up too.
    pressBack();
    await panel.featurePanelSubmodeController.setMode('none');
    await nextTask();
    expect(panel.getLayout()).toBe('halfscreen');
  });
});

describe('the pages', () => {
  it('keep their order among several sources, each feature once, and go round both ways', async () => {
    const opened = await openPanel();
    const { controller, found, press, values, counter } = opened;
    // A1 is given twice and counts once, at its first place, which leaves three pages: A1, B1, A2.
    await controller.showPanel(
      await Promise.all([found('A', '1'), found('B', '1'), found('A', '2'), found('A', '1')]),
    );
    const seen: unknown[] = [];
    // The first turn does nothing, so that the opening page is recorded too. The third "next" goes
    // from 3 / 3 round to 1 / 3, and the first "previous" from 1 / 3 back to 3 / 3. A swipe to the
    // left goes on, one to the right goes back.
    for (const turn of [
      () => {},
      () => press('Next feature'),
      () => swipe('.features-panel-attributes', -2000, 0)(opened),
      () => press('Next feature'),
      () => press('Previous feature'),
      () => swipe('.features-panel-attributes', 2000, 0)(opened),
    ]) {
      turn();
      await nextTask();
      seen.push(`${values()} ${counter()}`);
    }
    expect(seen).toEqual(['A1 1 / 3', 'B1 2 / 3', 'A2 3 / 3', 'A1 1 / 3', 'A2 3 / 3', 'B1 2 / 3']);

    await controller.showPanel([await found('B', '1')]);
    await nextTask();
    // One page has nothing to turn to, so no counter is visible.
    expect([values(), counter()]).toEqual([['B1'], undefined]);
  });

  it('show the new copy of a feature, unless the former has pending edits, which last until the panel closes', async () => {
    const { controller, found, values } = await openPanel();
    const show = async (layerName: string, name: string) => {
      await controller.showPanel([await found(layerName, '1', { name })]);
      await nextTask();
      return values()[0];
    };
    const edit = () =>
      controller.updateFeature(reference('A', '1'), new FeatureChunk(null, { name: 'edited' }));
    expect([await show('A', 'first'), await show('A', 'second')]).toEqual(['first', 'second']);
    await edit();
    // A second edit, of another attribute, is there to be cleared along with the first. With
    // nothing pending, the copy named "third" may replace the former one.
    await controller.updateFeature(reference('A', '1'), new FeatureChunk(null, { added: 1 }));
    await controller.clearChanges();
    expect(await show('A', 'third')).toBe('third');
    await edit();
    // The elements are awaited one after the other, so these are four showings in a row. The edit
    // of A1 outlasts B1 taking its place, twice, and wins over the name "new" each time.
    const shown = [
      await show('A', 'new'),
      await show('B', 'other'),
      await show('A', 'new'),
      await show('B', 'other'),
    ];
    expect(shown).toEqual(['edited', 'other', 'edited', 'other']);
    // Closing drops the pending edit, so the same copy now shows its own name.
    await controller.hidePanel();
    expect(await show('A', 'new')).toBe('new');
  });

  it('lose only what cannot be shown: a source without a change handle, a feature without an id', async () => {
    const { panel, controller, found, values, counter } = await openPanel();
    const [unknown, good] = await Promise.all([found('unknown', '1'), found('A', '1')]);
    // The second feature has a known source but no id. Both it and the one from the unknown source
    // are left out, and A1 remains as a single page without a counter.
    await controller.showPanel([unknown, { ...good, feature: new Feature(pointAt(0)) }, good]);
    await nextTask();
    expect([values(), counter()]).toEqual([['A1'], undefined]);

    await expect(controller.showPanel([unknown])).rejects.toThrow('none of the features can be shown');
    // A1 was still on show before this call, so the failure also closes the panel.
    expect(panel.getLayout()).toBe('hidden');
  });

  it("never show one feature's values under the number of another", async () => {
    const { controller, data, found, press, values, counter } = await openPanel();
    const [first, slow, deleted] = await Promise.all([found('A', '1'), found('A', '2'), found('A', '3')]);
    const late = createDeferred();
    const { featureTypeMetadata } = slow;
    // Holds back the metadata of the second page until the test resolves `late`, so the page can
    // be left while it is still loading.
    const getAttributesMetadata = () => late.promise.then(() => featureTypeMetadata.getAttributesMetadata());
    await controller.showPanel([
      first,
      { ...slow, featureTypeMetadata: { getAttributesMetadata } as never },
      deleted,
    ]);
    // Deleted after the panel was shown, so its page still counts as the third although it has no
    // values.
    (await data.featureSetChangeHandleProvider.getByMoniker(monikerOfLayer('A'))).deleteFeature('3');
    // The first step opens the page that is still loading, the second the deleted one. Then the
    // metadata of the second page arrives while the third is open, and its values must not appear
    // under "3 / 3".
    for (const step of [() => press('Next feature'), () => press('Next feature'), late.resolve]) {
      step();
      await nextTask();
      expect(values()).toEqual([]);
    }
    expect([values(), counter()]).toEqual([[], '3 / 3']);
  });
});

describe('the controller', () => {
  it('ends as the last of several calls says, however they overlap', async () => {
    const { panel, controller, found, values } = await openPanel();
    const [a, b] = await Promise.all([found('A', '1'), found('B', '1')]);
    await controller.showPanel([a]);
    // Neither call waits for the other. The showing is called last, so B1 has to be on view at the
    // end.
    await Promise.all([controller.hidePanel(), controller.showPanel([b])]);
    await nextTask();
    expect([panel.getLayout(), values()]).toEqual(['halfscreen', ['B1']]);

    // Here the hiding comes last and wins. A1 then has to be gone from the base set too, which the
    // rejection below proves.
    await Promise.all([controller.showPanel([a]), controller.clear(), controller.hidePanel()]);
    await nextTask();
    expect(panel.getLayout()).toBe('hidden');
    await expect(controller.getFeatureByReference(reference('A', '1'))).rejects.toThrow(
      'not in base feature set',
    );
  });

  it('drops its own edits when it closes, and leaves those of others with their features', async () => {
    const { controller, data, found } = await openPanel();
    const handle = await data.featureSetChangeHandleProvider.getByMoniker(monikerOfLayer('A'));
    // This feature and its edit go straight into the change handle, past the panel, so closing
    // must not touch them.
    handle.addBaseFeature(featureOf('not shown'));
    handle.updateFeature('not shown', new FeatureChunk(null, { name: 'kept' }));
    await controller.showPanel(await Promise.all(['moved', 'deleted', 'own'].map((id) => found('A', id))));
    for (const id of ['moved', 'own']) {
      await controller.updateFeature(reference('A', id), new FeatureChunk(null, { name: 'dropped' }));
    }
    // "moved" now carries two edits: the name from the panel and a geometry from elsewhere. Only
    // the name may go when the panel closes.
    handle.updateFeature('moved', new FeatureChunk(pointAt(7)));
    handle.deleteFeature('deleted');
    const created = handle.createFeature(featureOf('new'));
    // A store may be writing this one.
    const revision = handle.getCurrentRevision();

    await controller.hidePanel();
    // "moved" keeps its geometry with an empty set of properties, while "own" is missing because
    // the panel's name was its only edit.
    expect(handle.getUpdatedFeatureChunks(revision)).toEqual([
      { featureId: 'not shown', chunk: new FeatureChunk(null, { name: 'kept' }) },
      { featureId: 'moved', chunk: new FeatureChunk(pointAt(7), {}) },
    ]);
    expect(handle.getDeletedFeatureIds(revision)).toEqual(['deleted']);
    expect(handle.getCreatedFeatures(revision)).toEqual([created]);
    // Nothing else holds on to "own", so it leaves the base set with the panel.
    expect(await data.combinedFeatureSetChangeHandle.hasFeature(reference('A', 'own'))).toBe(false);
  });

  it('takes edits back, and names the sources to commit', async () => {
    const { controller, found } = await openPanel();
    // B comes twice and ahead of A, so the commit below has to name each source once, in the order
    // of first appearance: B, A.
    await controller.showPanel(await Promise.all([found('B', '1'), found('A', '1'), found('B', '2')]));
    await controller.updateFeature(reference('A', '1'), new FeatureChunk(null, { name: 'edited' }));
    await controller.clearChanges();
    expect((await controller.getFeatureByReference(reference('A', '1')))?.getProperties()).toEqual({
      name: 'A1',
    });
    const commit = vi.fn();
    controller.on('commit', commit);
    await controller.commitChanges();
    // The edit was taken back before, so the sources come from the pages that are shown and not
    // from pending changes.
    expect(commit).toHaveBeenCalledWith('commit', ['B', 'A'].map(monikerOfLayer));
  });

  it('refuses what is not for the panel', async () => {
    const { controller, found } = await openPanel();
    const shown = await found('A', '1');
    await controller.showPanel([shown]);
    await expect(controller.showPanel([])).rejects.toThrow('featureWithTypeMetadata must not be empty');
    // The first entry is good, and the message has to give the index of the bad one, 1.
    await expect(controller.showPanel([shown, { ...shown, moniker: 1 as never }])).rejects.toThrow(
      'featureWithTypeMetadata[1] must have moniker property that is a string',
    );
    // A2 comes from a known source but is not among the pages that are shown.
    await expect(controller.setCurrentFeature(reference('A', '2'))).rejects.toThrow('not a member');
    // A whole feature is passed where a chunk of properties belongs, and its geometry is what gets
    // it refused.
    await expect(controller.updateFeature(reference('A', '1'), featureOf('1'))).rejects.toThrow(
      'featureChunk must not contain geometry',
    );
  });
});
