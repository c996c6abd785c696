import type { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import { LegendEntryStyleModel } from '../model/legends/entry-styles';
import { flattenLegendEntries } from '../model/legends/legends';
import type { DatasetModelBase } from '../model/sources/composed-sources';
import { type ActiveLegendHandle, LegendEntryModel, type LegendModifier } from '../workspace';
import type { ActiveSearchHandle } from './active-search';

const logger = getLogger('SimpleSearchController');

/** Keeps the results of the search in the legend, as its last entry, which the map shows as pins. */
export function SimpleSearchController(
  searchHandle: ActiveSearchHandle,
  legendHandle: Pick<ActiveLegendHandle, 'openTransaction'>,
  lifetime: Lifetime,
): void {
  /** Read and written inside the legend's transactions only, so that quick searches take their turns. */
  let shown: DatasetModelBase | null = null;

  async function replace(dataset: DatasetModelBase | null): Promise<void> {
    const { modifier, transaction } = await legendHandle.openTransaction({ holder: 'the search results' });
    try {
      if (shown !== null) await removeEntryOf(shown, modifier);
      shown = dataset;
      if (dataset === null) return;
      const style = new LegendEntryStyleModel('pins');
      await modifier.insertLegendEntryAfter(new LegendEntryModel(dataset, true, 1, style, 'Search results'));
    } finally {
      await transaction.commit();
    }
  }

  const show = (dataset: DatasetModelBase | null) =>
    replace(dataset).catch(logFailure(logger, 'Showing the search results'));
  lifetime.on(searchHandle, 'searchResultChanged', (_event, { resultDataset }) => show(resultDataset));
  lifetime.on(searchHandle, 'searchFilterCleared', () => show(null));
}

/** Edits of the legend replace an entry by a copy, but its dataset stays. */
async function removeEntryOf(dataset: DatasetModelBase, modifier: LegendModifier): Promise<void> {
  const entries = await flattenLegendEntries(await (await modifier.getModel()).getLegendEntries());
  for (const entry of entries.reverse()) {
    const own = await entry.getDataset().catch(() => undefined);
    if (own?.getId() !== dataset.getId()) continue;
    await modifier.removeLegendEntry(entry);
    return;
  }
  logger.debug('SimpleSearchController did not find previous search result in a legend.');
}
