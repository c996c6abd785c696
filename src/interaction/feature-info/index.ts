import { checkThat, isObject } from '../../kernel/checks';
import { EventDispatcher } from '../../kernel/events';
import { getLogger, logFailure } from '../../kernel/logging';
import type { FeatureEvent } from '../../map';
import type { DatasetModelBase } from '../../model/composed-sources';
import type { Workspace } from '../../workspace';
import type { Control, ControlInputs } from '../control';
import { ModeFilter } from '../modes/mode-streams';
import { FeatureInfoCompletedEventListener, type FeatureShower } from './completion';
import { FeatureInfoRecordsetsProvider, type FeatureInfoResultsCollection, readSources } from './request';

export type { FeatureInfoCompletedEventListener, FoundFeatures } from './completion';
export type { FeatureInfoResult, FeatureInfoResultsCollection } from './request';

export interface FeatureInfoPanel {
  readonly featureAttributesController: FeatureShower;
  getLayout(): string;
}

export type FeatureInfo = ReturnType<typeof createFeatureInfo>;

const logger = getLogger('FeatureInfo');

/** Lets a tap ask all displayed layers what stands there, and shows their answers in the panel. */
export function createFeatureInfo(
  { services, workspace, data, map, modes, lifetime }: ControlInputs,
  panel: FeatureInfoPanel,
) {
  const { featureInfoModeController } = modes;
  const featureInfoModeFilter = ModeFilter(modes.activeMapSubmodeHandle, 'featureInfo', lifetime);
  const featureInfoRecordsetsProvider = new FeatureInfoRecordsetsProvider(map, data);
  const featureInfoCompletedEventListener = new FeatureInfoCompletedEventListener(
    services.featureTypeMetadataProvider,
    panel.featureAttributesController,
    (dataset) => nameInLegend(dataset, workspace),
  );
  const featureInfoEventDispatcher = new EventDispatcher<{
    featureInfoCompleted: FeatureInfoResultsCollection;
  }>();

  /** Scripts hear the answers to every tap; the panel shows only those to the last one. */
  let latestTap: { results?: FeatureInfoResultsCollection } = {};

  async function ask({ feature, position, metadata }: FeatureEvent): Promise<void> {
    checkThat(isObject(feature), 'feature must be an object');
    checkThat(isObject(position), 'position must be an object');
    const tap: typeof latestTap = {};
    latestTap = tap;
    const sources = await featureInfoRecordsetsProvider.getFeatureInfoRecordsets(feature, position, metadata);
    tap.results = await readSources(sources, lifetime);
    await featureInfoEventDispatcher.fireEvent('featureInfoCompleted', tap.results);
  }

  async function show(results: FeatureInfoResultsCollection): Promise<void> {
    if (results !== latestTap.results) return;
    try {
      await featureInfoCompletedEventListener.perform(results);
    } finally {
      // The sub-mode follows the panel, so that the back button leaves the app when there is nothing to close.
      await featureInfoModeController.setMode(
        panel.getLayout() === 'hidden' ? 'none' : 'featureInfoSelected',
      );
    }
  }
  featureInfoEventDispatcher.setDefaultEventListener('featureInfoCompleted', featureInfoModeFilter(show));

  const control = {
    tap: featureInfoModeFilter((event: FeatureEvent) =>
      ask(event).catch(logFailure(logger, 'Answering a tap')),
    ),
    mapSubmodes: { featureInfo: [{ deactivate: () => featureInfoModeController.setMode('none') }] },
  } as const satisfies Control;
  return {
    ...control,
    /** A listener that answers something truthy keeps the panel as it is. */
    featureInfoEventDispatcher,
    /** Shows any features in the panel, whatever the mode. */
    featureInfoCompletedEventListener,
  };
}

/** Nothing for a dataset that no entry shows, such as that of a search. */
async function nameInLegend(dataset: DatasetModelBase, { activeLegendHandleMain, nameProvider }: Workspace) {
  const entries = await activeLegendHandleMain.getFlattenedLegendEntries();
  const datasets = await Promise.all(entries.map((entry) => entry.getDataset().catch(() => undefined)));
  const id = dataset.getId();
  const entry = entries[datasets.findIndex((shown) => shown === dataset || (id && shown?.getId() === id))];
  return entry && nameProvider.getName(entry);
}
