import type { Rooms, SharedParts } from '../../src/app/parts';
import { createSideBarButton } from '../../src/controls/side-bar-button';
import type { Data, FeatureReference, FeatureSetChangeHandle } from '../../src/data';
import { InternalToGeoJson } from '../../src/geo/formats/geojson';
import { EventBasedFeatureReferenceFactory } from '../../src/interaction/event-feature-reference';
import { ModeFilter } from '../../src/interaction/modes/mode-streams';
import type { Activatable } from '../../src/interaction/modes/modes';
import { errorText } from '../../src/kernel/errors';
import type { Lifetime } from '../../src/kernel/lifetime';
import { SerialQueue } from '../../src/kernel/queues';
import type { FeatureEvent } from '../../src/map';
import { escapeMarkup } from '../../src/view/markup';
import { showToolBar } from './tool-bar';

/** Writes all that is pending in a source. Answers whether more has changed meanwhile. */
export async function writeChanges(data: Data, moniker: string): Promise<boolean> {
  const repository = await data.featureRepositoryProvider.getByMoniker(moniker);
  // Only sources in memory have another kind.
  const changes = (await data.featureSetChangeHandleProvider.getByMoniker(moniker)) as FeatureSetChangeHandle;
  const revision = changes.getCurrentRevision();
  const updates = changes.getUpdatedFeatureChunks(revision);
  const updated = await repository.updateFeatures(
    updates.map(({ featureId, chunk }) => ({ id: featureId, featureChunk: chunk })),
  );
  await repository.deleteFeatures(changes.getDeletedFeatureIds(revision));
  // Last: after a failure all is sent again, and only new features would then be stored twice.
  const inserted = await repository.insertFeatures(
    changes.getCreatedFeatures(revision).map((feature) => ({ id: feature.getId()!, featureChunk: feature })),
  );
  changes.persistRevision(revision, inserted ?? [], updated ?? []);
  return changes.canUndo();
}

/** A row that lets the user reshape the feature that was tapped last. A bar and the back button give the way out. */
export function createReshaping(
  { shell: { dialogController }, data, modes, claimBackButton, lifetime }: Rooms,
  { editing }: SharedParts,
) {
  const { editingFeatureHandle, combinedFeatureSetChangeHandle } = data;
  const { editingFeatureGeometryModeController } = editing;
  const { setMode } = modes.applicationModeController;
  const leave = () => setMode('map');
  const saves = new SerialQueue();
  let tapped: FeatureReference | undefined;
  let shown: Lifetime | undefined;
  let write: (markup: string) => void;

  /** Its own layer does not show a feature while the handle names it, so each way out unsets the handle. */
  const mode: Activatable = {
    async activate() {
      shown = lifetime.child();
      write = showToolBar({ Save: save, Done: leave }, shown);
      if (tapped !== undefined) await editingFeatureHandle.loadModel(tapped);
      try {
        await editingFeatureGeometryModeController.activate();
      } catch (error) {
        await editingFeatureHandle.unsetModel();
        write('This feature cannot be reshaped');
        throw error;
      }
      write(tapped === undefined ? 'Tap a feature on the map first' : 'Drag a corner or a midpoint');
      if (tapped === undefined) return;
      const changes = await data.featureSetChangeHandleProvider.getByMoniker(tapped.getMoniker());
      shown.on(changes, 'features-updated', () => write('Changed'));
    },
    async deactivate() {
      shown?.end();
      await editingFeatureGeometryModeController.deactivate();
      const edited = await editingFeatureHandle.unsetModel();
      if (edited !== undefined) await report(edited);
    },
  };

  async function save(): Promise<void> {
    const moniker = tapped?.getMoniker();
    if (moniker === undefined) return;
    write('Saving');
    // A silent service gets most of an hour before the write fails.
    const endWait = lifetime.timeout(() => tell('The service takes long to save the changes'), 30_000);
    try {
      // In turn, so that the second of two quick taps finds nothing left to write.
      const hasMore = await saves.run(() => writeChanges(data, moniker));
      write(hasMore ? 'Changed' : 'Saved');
    } catch (error) {
      write('Not saved');
      tell(`The changes were not saved: ${errorText(error)}`);
    } finally {
      endWait();
    }
  }

  /** In an alert, since the bar may be gone by then. */
  function tell(text: string): void {
    if (!lifetime.hasEnded) dialogController.showAlert(escapeMarkup(text), 'Reshape');
  }

  /** The feature as edited, whether it was saved or not. */
  async function report(reference: FeatureReference): Promise<void> {
    const feature = await combinedFeatureSetChangeHandle.getReducedFeatureAtLatestRevision(reference);
    if (feature !== null) console.info(`Reshaped: ${JSON.stringify(InternalToGeoJson([feature])[0])}`);
  }

  async function enter(): Promise<void> {
    // The map remembers its sub-mode, and would come back with the side bar open.
    await modes.mapModeController.resetToInitialState();
    await setMode('editFeatureGeometry');
  }

  return {
    row: createSideBarButton('Reshape', 'Move the corners of the feature tapped last', undefined, enter),
    controllers: [mode, claimBackButton(leave)],
    /** Handles are features too, but none to reshape. */
    onTap: ModeFilter(
      modes.activeApplicationModeHandle,
      'map',
      lifetime,
    )((event: FeatureEvent) => {
      if (event.metadata !== undefined) tapped = EventBasedFeatureReferenceFactory.create(event);
    }),
  };
}
