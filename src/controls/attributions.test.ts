import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PlainObject } from '../kernel/checks';
import { EventSourceMixin } from '../kernel/events';
import { Lifetime } from '../kernel/lifetime';
import type { LegendEntryModelBase } from '../model/legends/legends';
import type { LegendEvents } from '../workspace';
import { HereAttributionModel, StringValueAttributionModel } from '../workspace/attributions';
import { createAttributions } from './attributions';

/**
 * `credits` is a function with an unknown result, so that a test can let it throw or answer with a
 * promise.
 */
interface Layer {
  readonly credits?: () => unknown;
  readonly isVisible?: boolean;
}

class Legend extends EventSourceMixin<LegendEvents> {
  layers: readonly Layer[] = [];
  readonly getFlattenedLegendEntries = async () =>
    this.layers.map(({ isVisible = true, credits }, index) => ({
      getId: () => `${index}`,
      isVisible: async () => isVisible,
      toAsset: async () => ({ credits }),
    })) as unknown as LegendEntryModelBase[];

  /**
   * The layers are set before the event goes out, because a listener may read them at once.
   */
  show(...layers: Layer[]): void {
    this.layers = layers;
    this._emit('legendModified', { actions: [] });
  }
}

let legend: Legend;
let lifetime: Lifetime;

// The element has to be on the page before `createAttributions` looks it up. The legend's first
// event comes before anyone listens, so "First" can appear only through the read made at the
// start.
beforeEach(() => {
  document.body.innerHTML = '<div id="attributions"></div>';
  legend = new Legend();
  legend.show({ credits: () => [text('First')] });
  lifetime = new Lifetime();
  createAttributions({
    workspace: {
      activeLegendHandleMain: legend,
      attributionsProvider: {
        // The asset carries the layer's own function through to here. Because this is async, a
        // throw in it becomes a rejection.
        getAttributions: async ({ credits }: PlainObject) => (credits as () => never)(),
      },
    },
    map: {
      getMapAdapter: async () => ({
        getAdapterAttribution: () => new StringValueAttributionModel('The map'),
      }),
    },
    // A claim without `activate` and `deactivate` is enough, as both are called only if present.
    claimBackButton: () => ({}),
    lifetime,
  });
});

afterEach(() => {
  lifetime.end();
  document.body.replaceChildren();
});

const text = (value: string) => new StringValueAttributionModel(value);
/**
 * Reads the markup and not the text, so that a test sees which attributes are left.
 */
const shown = () => [...document.querySelectorAll('.attribution')].map(({ innerHTML }) => innerHTML);
const line = () => document.querySelector<HTMLElement>('.attribution-line')!;

it('credits the map and each layer that is on, once, in cleaned markup', async () => {
  await vi.waitFor(() => expect(shown()).toEqual(['The map', 'First']));
  // Seven credits, the map's included, come down to four: "Hidden" is never asked for, the second
  // "The map" equals the first, and of the two HERE marks the earlier, dark one stays.
  legend.show(
    { credits: () => [text('City<img src="x" onerror="alert(1)">'), new HereAttributionModel(true)] },
    { credits: () => [text('Hidden')], isVisible: false },
    { credits: () => [text('Land'), text('The map'), new HereAttributionModel(false)] },
  );
  await vi.waitFor(() => expect(shown()).toEqual(['The map', 'City<img src="x">', 'Land']));
  expect(line().style.display).toBe('');
  const marks = [...document.querySelectorAll('.floating-attribution')];
  expect(marks.map((mark) => mark.classList.contains('here-watermark-attribution-dark'))).toEqual([true]);

  legend.show();
  await vi.waitFor(() => expect(shown()).toEqual(['The map']));
});

it('credits the others when the credits of one layer cannot be read', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Throws while the first layer is read. That layer then counts as having no credits, and "Land"
  // still appears.
  const fail = () => {
    throw new Error('asset.attribution must be a non-empty string');
  };
  legend.show({ credits: fail }, { credits: () => [text('Land')] });
  await vi.waitFor(() => expect(shown()).toEqual(['The map', 'Land']));
});

it('shows the credits of the latest legend, however late those of a former one come', async () => {
  // A placeholder until the promise below puts its own `resolve` here, which happens before the
  // next statement runs.
  let answerLate = (_credits: unknown) => {};
  const late = new Promise((resolve) => {
    answerLate = resolve;
  });
  legend.show({ credits: () => late });
  await Promise.resolve();
  legend.show({ credits: () => [text('Land')] });
  await vi.waitFor(() => expect(shown()).toEqual(['The map', 'Land']));
  answerLate([text('Late')]);
  // A timer fires after the pending promise callbacks, so a late answer that was wrongly taken
  // would be visible by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(shown()).toEqual(['The map', 'Land']);
});
