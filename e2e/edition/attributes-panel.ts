/*
 * Adds a panel to the page whose text and number fields take input, and writes what the user
 * accepts. The shared panel parts supply the layouts and the other kinds of field; this code swaps
 * two kinds and gives the panel a stream of its own for the back button. On 'commit' the
 * controller hands over monikers, and each goes through writeChanges before one alert tells the
 * outcome.
 */
import { Subject } from 'rxjs';
import type { Rooms } from '../../src/app/parts';
import { errorText } from '../../src/kernel/errors';
import {
  createFieldHelpers,
  createReadFieldKinds,
  type FieldKind,
} from '../../src/panel/attributes/field-kinds';
import { createReadMediaKinds } from '../../src/panel/media/media-kinds';
import { connectLayout, createPanelModes } from '../../src/panel/panel-modes';
import { createPanelParts, type PanelOptions } from '../../src/panel/panel-parts';
import { escapeMarkup } from '../../src/view/markup';
import { pageElement } from '../../src/view/page-element';
import { writeChanges } from './reshaping';

/**
 * Keeps the helper it is given and sets only the template, so the value still passes through the
 * same helper. The input is disabled while isReadOnly holds.
 */
const editable = (createHelper: FieldKind['createHelper']): FieldKind => ({
  template: `<input type="text" data-bind="value: value, disable: isReadOnly, attr: { 'aria-label': title }">`,
  createHelper,
});

/** Edits texts and numbers, shows all else as the shipped panel does, and saves what its user accepts. */
export async function createAttributesPanel(rooms: Rooms) {
  const { shell, data, lifetime } = rooms;
  const panelModes = await createPanelModes();
  const panel = document.createElement('div');
  pageElement('readFeaturesPanelView').after(panel);
  lifetime.add(() => panel.remove());
  const options: PanelOptions = {
    typePrefix: 'edit',
    showMode: 'fullscreen',
    elements: {
      panel,
      photo: pageElement('edit-photo-preview'),
      video: pageElement('edit-video-preview'),
      signature: pageElement('edit-signature-preview'),
    },
    createFieldKinds(parts) {
      const { text, number } = createFieldHelpers(parts);
      const shown = { ...createReadFieldKinds(parts), ...createReadMediaKinds(parts.media) };
      // These two come after the spread, so they win over whatever it holds under the same names.
      return { ...shown, text: editable(text), number: editable(number) };
    },
  };

  // While the panel is open, its presses are nobody else's: two would leave the app.
  const presses = new Subject<void>();
  const claim = rooms.claimBackButton(() => presses.next());
  // The later key replaces the stream spread from rooms, so the panel hears only presses that the
  // claim passes on.
  const inputs = { ...rooms, backButtonEventStream: presses };
  const { featureAttributesController, viewModel } = createPanelParts(inputs, panelModes, {
    ...options,
    extendLayouts: () => ({ halfscreen: [claim], fullscreen: [claim] }),
  });
  connectLayout({ ...inputs, panelModes, viewModel });

  viewModel.showAcceptClearButtons();
  lifetime.on(featureAttributesController, 'commit', async (_event, monikers) => {
    // First, lest a second tap save again. What could not be saved is there when the panel opens again.
    await featureAttributesController.hidePanel();
    // The sources are written side by side. Promise.all rejects with the first failure, so the
    // alert names one error even when several writes fail, while the others run on.
    const outcome = await Promise.all(monikers.map((moniker) => writeChanges(data, moniker))).then(
      () => 'The attributes are saved',
      (error) => `The attributes were not saved: ${errorText(error)}`,
    );
    if (!lifetime.hasEnded) shell.dialogController.showAlert(escapeMarkup(outcome), 'Attributes');
  });
  return featureAttributesController;
}
