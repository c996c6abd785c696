import type { Control, ControlInputs } from '../interaction/control';
import { createPanelModes } from './panel-modes';
import { createReadPanel } from './read-panel';

/** The read-only panel as a control of the map. An edition composes one of its own from `panel-parts`. */
export async function createFeaturePanel(inputs: ControlInputs) {
  const panelModes = await createPanelModes();
  const panel = createReadPanel(inputs, panelModes);
  const { clear, hidePanel } = panel.featureAttributesController;
  const control = {
    mapSubmodes: { featureInfo: [{ deactivate: clear }, { deactivate: hidePanel }] },
    featureInfoSubmodes: { none: [{ activate: clear }] },
    triggers: { featureInfoSubmodes: { none: [panel.closeStream] } },
  } as const satisfies Control;
  return { ...control, ...panelModes, ...panel };
}
