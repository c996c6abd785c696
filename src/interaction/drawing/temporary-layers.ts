import type { ChangeHandle, Data } from '../../data';
import { checkIfIsFiniteNumber, checkThat } from '../../kernel/checks';
import { monikerKeyExtractor } from '../../kernel/factories';
import { IdGen } from '../../kernel/ids';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger, logFailure } from '../../kernel/logging';
import { keepPending } from '../../kernel/promises';
import { type TransitoryItemFactory, TransitorySetManager } from '../../kernel/transitory-sets';
import type { DisplayedLayer, MapAdapter } from '../../map';
import type { ModelManager } from '../../model/document/model-manager';
import { valueModel } from '../../model/kit';
import { LegendEntryStyleModel } from '../../model/legends/entry-styles';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import { FeatureStyleModel } from '../../model/legends/vector-styles';
import { DatasetModel } from '../../model/sources/composed-sources';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import { InMemoryStoreFsd } from '../../model/sources/vector-sources';
import { LegendEntryModel } from '../../workspace';
import { FeatureSetEditor } from './feature-set-editor';

/** What is drawn over the legend: features that live in memory, each set in a layer of its own. */

export const InMemoryStoreFsdModel = valueModel('InMemoryStoreFsdModel', InMemoryStoreFsd, ['name'], {
  checks: (name) => checkThat(typeof name === 'string', 'name must be provided'),
});

/** Makes entries that stand in no legend, each over a new source, in the configuration's style of that name. */
export function DrawingLegendEntryModelFactory(
  modelManager: Pick<ModelManager, 'getModelByAlias'>,
  primaryStyleAlias: string,
) {
  const styleOf = (alias: string) => keepPending(modelManager.getModelByAlias('vectorStyle', alias));
  const featureStyle = new FeatureStyleModel(styleOf(primaryStyleAlias), styleOf('defaultSelectionStyle'));
  const style = new LegendEntryStyleModel(undefined, undefined, featureStyle);
  return {
    create: (): LegendEntryModelBase => {
      const dataset = new DatasetModel(IdGen(), [new InMemoryStoreFsdModel(IdGen())]);
      return new LegendEntryModel(dataset, true, 1, style, 'Drawing layer');
    },
  };
}

export interface TemporaryLayerInputs {
  readonly data: Pick<Data, 'changeHandleTransitorySetManager'>;
  readonly map: { getMapAdapter(): Promise<Pick<MapAdapter, 'addTemporaryFeatureLayer' | 'removeLayer'>> };
  readonly lifetime: Lifetime;
}

type Placement = [legendEntry: LegendEntryModelBase, zIndex?: number];

/** Answers a source's change handle, whose features are on the map from then on until the source is disposed. */
export type TemporaryLayers = TransitorySetManager<ChangeHandle, FeatureSourceModel, Placement>;

const defaultZIndex = 9999;
const logger = getLogger('TemporaryLayers');

/** Whatever is still on the map goes with the lifetime. */
export function createTemporaryLayers({ data, map, lifetime }: TemporaryLayerInputs): TemporaryLayers {
  const changeHandles = data.changeHandleTransitorySetManager;
  const shown = new Map<ChangeHandle, { source: FeatureSourceModel; layer: DisplayedLayer }>();
  const layers: TemporaryLayers = new TransitorySetManager<ChangeHandle, FeatureSourceModel, Placement>(
    {
      async create(source, legendEntry, zIndex = defaultZIndex) {
        checkIfIsFiniteNumber('optionalZIndex', zIndex);
        const layer = await (await map.getMapAdapter()).addTemporaryFeatureLayer(legendEntry, zIndex);
        const changeHandle = await changeHandles.getItem(source);
        shown.set(changeHandle, { source, layer });
        if (lifetime.hasEnded) disposeAll();
        return changeHandle;
      },
      async dispose(changeHandle, source) {
        await (await map.getMapAdapter()).removeLayer(shown.get(changeHandle)!.layer);
        shown.delete(changeHandle);
        await changeHandles.disposeItem(source);
      },
    },
    monikerKeyExtractor,
  );
  function disposeAll(): void {
    for (const { source } of shown.values()) {
      layers.disposeItem(source).catch(logFailure(logger, 'Removing a temporary layer'));
    }
  }
  lifetime.add(disposeAll);
  return layers;
}

/** For a `TransitorySetManager` that keeps one editor, and its layer, for each source. */
export const FeatureSetEditorTransitoryFactory = (
  temporaryLayers: TemporaryLayers,
): TransitoryItemFactory<FeatureSetEditor, FeatureSourceModel, Placement> => ({
  create: async (source, ...placement) =>
    new FeatureSetEditor(await temporaryLayers.getItem(source, ...placement)),
  dispose: (_editor, source) => temporaryLayers.disposeItem(source),
});

/** Editors over the one temporary layer of a legend entry. */
export class FeatureSetEditorFactory {
  constructor(
    private readonly legendEntry: LegendEntryModelBase,
    private readonly temporaryLayers: TemporaryLayers,
  ) {}

  /** The first call puts the layer on the map. */
  readonly create = async (zIndex?: number): Promise<FeatureSetEditor> =>
    new FeatureSetEditor(
      await this.temporaryLayers.getItem(await this.getSource(), this.legendEntry, zIndex),
    );

  /** Takes the layer off the map and forgets its features. */
  readonly dispose = async (): Promise<void> => this.temporaryLayers.disposeItem(await this.getSource());

  private async getSource(): Promise<FeatureSourceModel> {
    const [source] = await (await this.legendEntry.getDataset()).getSources();
    checkThat(source !== undefined, 'legendEntry must have a source');
    return source;
  }
}
