/*
 * Gives the selection mode a bar with the ways to select, to clear and to leave, above a line with
 * the count of selected features and a hint. Events from the selection, from the message handle
 * and from the sub-mode all end in one function that rewrites this line. The subscriptions and the
 * bar hang on a lifetime that activate makes and deactivate ends.
 */
import type { Rooms, SharedParts } from '../../src/app/parts';
import { createSideBarButton } from '../../src/controls/side-bar-button';
import { CreateModeStateStream } from '../../src/interaction/modes/mode-streams';
import type { Activatable } from '../../src/interaction/modes/modes';
import type { Lifetime } from '../../src/kernel/lifetime';
import { escapeMarkup } from '../../src/view/markup';
import { showToolBar } from './tool-bar';

/** A row that leads to the mode "selection". That mode shows nothing by itself, so a bar gives the way out. */
export function createSelecting(
  { data: { selectedFeaturesHandle }, modes, lifetime }: Rooms,
  { featureSelectionController, createGeometryMessageHandle }: SharedParts,
) {
  const { applicationModeController, mapModeController, selectionModeController } = modes;
  let shown: Lifetime | undefined;

  const mode: Activatable = {
    activate() {
      shown = lifetime.child();
      const write = showToolBar(
        {
          Tap: () => selectionModeController.setMode('point'),
          Polygon: () => selectionModeController.setMode('polygon'),
          Clear: featureSelectionController.clear,
          Done: () => applicationModeController.setMode('map'),
        },
        shown,
      );
      let hint = '';
      // Without an argument the last hint stays, so a new count does not wipe it: after 'Tap a
      // feature' and one selection the line reads "1 selected" above the same hint.
      const tell = async (newHint = hint) => {
        // Stored before the wait and read after it, so a call that was already waiting writes the
        // newest hint too.
        hint = newHint;
        const { length } = await selectedFeaturesHandle.getModel();
        write(`${length} selected<br><small>${escapeMarkup(hint)}</small>`);
      };
      shown.on(selectedFeaturesHandle, 'entries-added', () => tell());
      shown.on(selectedFeaturesHandle, 'entries-removed', () => tell());
      shown.on(createGeometryMessageHandle, 'model-changed', (_event, message) => tell(message.getMessage()));
      shown.subscribe(CreateModeStateStream(modes.activeSelectionSubmodeHandle, 'point'), (isOn) => {
        if (isOn) void tell('Tap a feature');
      });
    },
    deactivate: () => shown?.end(),
  };

  async function enter(): Promise<void> {
    // The map remembers its sub-mode, and would come back with the side bar open.
    await mapModeController.resetToInitialState();
    await applicationModeController.setMode('selection');
  }

  return { row: createSideBarButton('Select', 'Select by a tap or a polygon', undefined, enter), mode };
}
