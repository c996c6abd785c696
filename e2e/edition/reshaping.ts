import type { Rooms, SharedParts } from '../../src/app/parts';
import { createSideBarButton } from '../../src/controls/side-bar-button';
import type { FeatureReference } from '../../src/data';
import { InternalToGeoJson } from '../../src/geo/formats/geojson';
import { EventBasedFeatureReferenceFactory } from '../../src/interaction/event-feature-reference';
import { ModeFilter } from '../../src/interaction/modes/mode-streams';
import type { Activatable } from '../../src/interaction/modes/modes';
import type { Lifetime } from '../../src/kernel/lifetime';
import type { FeatureEvent } from '../../src/map';
import { showToolBar } from './tool-bar';

/** A row that lets the user reshape the feature that was tapped last. A bar and the back button give the way out. */
export function createReshaping({ data, modes, claimBackButton, lifetime }: Rooms, { editing }: SharedParts) {
  const { editingFeatureHandle, combinedFeatureSetChangeHandle } = data;
  const { editingFeatureGeometryModeController, singleGeometryEditingController } = editing;
  const { setMode } = modes.applicationModeController;
  const leave = () => setMode('map');
  let tapped: FeatureReference | undefined;
  let shown: Lifetime | undefined;

  /** Its own layer does not show a feature while the handle names it, so each way out unsets the handle. */
  const mode: Activatable = {
    async activate() {
      shown = lifetime.child();
      const write = showToolBar({ Done: leave }, shown);
      if (tapped !== undefined) await editingFeatureHandle.loadModel(tapped);
      try {
        await editingFeatureGeometryModeController.activate();
      } catch (error) {
        await editingFeatureHandle.unsetModel();
        write('This feature cannot be reshaped');
        throw error;
      }
      write(tapped === undefined ? 'Tap a feature on the map first' : 'Drag a corner or a midpoint');
      shown.on(await singleGeometryEditingController(), 'is-modified', (_event, isModified) =>
        write(isModified ? 'Changed' : 'Unchanged'),
      );
    },
    async deactivate() {
      shown?.end();
      await editingFeatureGeometryModeController.deactivate();
      const edited = await editingFeatureHandle.unsetModel();
      if (edited !== undefined) await report(edited);
    },
  };

  /** Here a deployment would write the source's pending changes to its store. */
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
