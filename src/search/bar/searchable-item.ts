/*
 * Keeps what the view shows of a searchable in step with the active search. A press flips the
 * shown state at once, while the real change waits for the ones before it.
 */
import { getLogger } from '../../kernel/logging';
import type { SearchableModelBase } from '../../model/application/searches';
import { ko } from '../../view/kit';
import type { ActiveSearchHandle } from '../active-search';

const logger = getLogger('SearchableItem');

export interface SearchableAsset {
  readonly id: string | undefined;
  readonly name: string;
  readonly isEnabled: boolean;
}

/** The switch of one searchable. */
export class SearchableItem {
  readonly id: string | undefined;
  readonly name: ko.Observable<string>;
  readonly enabled: ko.Observable<boolean>;
  /** Each switching puts a copy in its place, with which the next one goes on. */
  searchable: Promise<SearchableModelBase>;

  constructor(
    { id, name, isEnabled }: SearchableAsset,
    searchable: SearchableModelBase,
    private readonly activeSearchHandle: Pick<ActiveSearchHandle, 'enableSearchable' | 'disableSearchable'>,
  ) {
    this.id = id;
    this.name = ko.observable(name);
    this.enabled = ko.observable(isEnabled);
    this.searchable = Promise.resolve(searchable);
  }

  readonly switchState = (): void => {
    // Taken off the handle and called without it, which works because both are arrow functions
    // there.
    const { enableSearchable, disableSearchable } = this.activeSearchHandle;
    this.enabled(!this.enabled());
    // Read after the flip: a switch that was off is now on, so the searchable gets enabled.
    const change = this.enabled() ? enableSearchable : disableSearchable;
    // With two quick presses, the second works on the copy that the first one returned. Without
    // this chain it would pass a searchable that has already been replaced, and fail.
    this.searchable = this.searchable.then((searchable) =>
      change(searchable).catch(async (error) => {
        logger.error(`Switching "${this.name()}" failed`, error);
        // After a failure the switch shows the model's own state again, and the unchanged
        // searchable is passed on so that later presses still work.
        this.enabled(await searchable.isEnabled());
        return searchable;
      }),
    );
  };
}
