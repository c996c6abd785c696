import type { ControlInputs } from '../interaction/control';
import { pageElement } from '../view/page-element';
import { createReadFieldKinds } from './attributes/field-kinds';
import { createReadMediaKinds } from './media/media-kinds';
import { connectLayout, type PanelLayout, type PanelModes } from './panel-modes';
import { createPanelParts } from './panel-parts';

/** The panel that shows found features. It only reads, and forgets its features when it is hidden. */
export function createReadPanel(inputs: ControlInputs, panelModes: PanelModes) {
  const { backButtonEventStream, lifetime } = inputs;
  const { featureAttributesController, viewModel } = createPanelParts(inputs, panelModes, {
    typePrefix: 'read',
    createFieldKinds: (parts) => ({ ...createReadFieldKinds(parts), ...createReadMediaKinds(parts.media) }),
    elements: {
      panel: pageElement('readFeaturesPanelView'),
      photo: pageElement('read-photo-preview'),
      video: pageElement('read-video-preview'),
      signature: pageElement('read-signature-preview'),
    },
    showMode: 'halfscreen',
    extendLayouts: ({ clear }) => ({ hidden: [{ activate: clear }] }),
  });
  viewModel.showCounter();
  return {
    featureAttributesController,
    closeStream: connectLayout({ panelModes, viewModel, backButtonEventStream, lifetime }),
    /** Answers at once: a listener of the back button learns what the panel was when the press arrived. */
    getLayout(): PanelLayout {
      if (!viewModel.isVisible()) return 'hidden';
      return viewModel.isFullScreenMode() ? 'fullscreen' : 'halfscreen';
    },
  };
}
