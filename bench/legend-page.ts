import type { LegendEvents } from '../src/workspace/active-legend';
import { createLegendHandle, legendOf } from '../src/workspace/legend.fixture';

export interface Measurement {
  /** Milliseconds from the call until the legend holds the switched layer. */
  readonly first: number;
  readonly median: number;
  /** The layers that the changes of one switch name. */
  readonly named: readonly (string | undefined)[];
}

/** Switches one layer after another in a legend of 50 groups with 10 layers each. */
async function measure(): Promise<Measurement> {
  const groups = Array.from({ length: 50 }, (_, group) => [
    `Group ${group}`,
    ...Array.from({ length: 10 }, (_layer, layer) => `Layer ${group}.${layer}`),
  ]);
  const handle = createLegendHandle();
  handle.loadModel(await legendOf(...groups));
  const layers = await handle.getFlattenedLegendEntries();
  let actions: LegendEvents['legendModified']['actions'] = [];
  handle.on('legendModified', (_event, payload) => {
    actions = payload.actions;
  });

  const times: number[] = [];
  for (const layer of layers) {
    const start = performance.now();
    await handle.toggleLegendEntryVisibility(layer);
    times.push(performance.now() - start);
  }
  const [first] = times;
  times.sort((a, b) => a - b);
  const names = await Promise.all(actions.map(({ result }) => result.args.legendEntry.getName()));
  return { first: first!, median: times[times.length >> 1]!, named: [...new Set(names)] };
}

(globalThis as { measureLegend?: typeof measure }).measureLegend = measure;
