import { filter, map, merge, type Observable, share } from 'rxjs';
import type { Translator } from '../../kernel/contracts';
import type { BarElement } from '../bar';

export type LegendView = 'legend' | 'legendEntry' | 'map';

export interface LegendNavigationInputs {
  readonly i18n: Translator;
  /** Each leads one step back. */
  readonly backStream: Observable<unknown>;
  /** What leads to each view, from wherever the user is. */
  readonly streams: Readonly<Record<LegendView, Observable<unknown>>>;
}

const stepBack: Readonly<Record<LegendView, LegendView | undefined>> = {
  legendEntry: 'legend',
  legend: 'map',
  map: undefined,
};

type Slot = 'left' | 'center' | 'right';

/** Where the user is between the map, the list of layers and one layer's options, and what the header bar shows. */
export function LegendBarStreamOrchestrator({ i18n, backStream, streams }: LegendNavigationInputs) {
  const back = { icon: ['icon-arrow-back'] };
  const title = (key: string) => ({ text: i18n.getTranslation('Bootstrap.Mobile.Legend', key) });
  const elements: Readonly<Record<LegendView, Partial<Record<Slot, BarElement>>>> = {
    legend: { left: back, center: title('Layers') },
    legendEntry: { left: back, center: title('Layers options'), right: { icon: ['icon-map'] } },
    map: {},
  };

  let current: LegendView = 'map';
  const views = merge(
    ...(Object.keys(streams) as LegendView[]).map((view) => streams[view].pipe(map(() => view))),
    backStream.pipe(map(() => stepBack[current])),
  ).pipe(
    filter((view) => view !== undefined),
    map((view) => {
      current = view;
      return view;
    }),
    share(),
  );
  return { views, elementsOf: (slot: Slot) => views.pipe(map((view) => elements[view][slot])) };
}
