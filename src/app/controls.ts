import { createAttributions } from '../controls/attributions';
import { createLegend } from '../controls/legend';
import { createPosition } from '../controls/position';
import { createSettings } from '../controls/settings';
import { createSideBar } from '../controls/side-bar';
import type { Control, ControlInputs } from '../interaction/control';
import { createDrawing } from '../interaction/drawing';
import { createEditing } from '../interaction/editing';
import { createFeatureInfo } from '../interaction/feature-info';
import { createBackButtonExit } from '../interaction/modes/back-button-exit';
import { createSelection } from '../interaction/selection';
import { createFeaturePanel } from '../panel';
import { createSearchBar, type Search } from '../search';
import type { View } from '../view/plugins';

export type Controls = Awaited<ReturnType<typeof createControls>>;

/** All that the user works with, in the order in which modes switch them on. */
export async function createControls(
  inputs: ControlInputs & { readonly search: Search },
  startSideBarPlugins: readonly View[],
) {
  createAttributions(inputs);
  createBackButtonExit(inputs);
  const readFeaturePanel = await createFeaturePanel(inputs);
  const featureInfo = createFeatureInfo(inputs, readFeaturePanel);
  const drawing = createDrawing(inputs);
  const controls = {
    drawing,
    readFeaturePanel,
    featureInfo,
    searchBar: createSearchBar(inputs, readFeaturePanel, featureInfo),
    legend: createLegend(inputs),
    settings: createSettings(inputs),
    position: await createPosition(inputs),
    selection: await createSelection(inputs, drawing),
    geometryEditing: createEditing(inputs),
  };
  const rows = Object.values<Control>(controls).flatMap(({ sideBarPlugins = [] }) => sideBarPlugins);
  return { ...controls, sideBar: createSideBar({ sideBarPlugins: [...startSideBarPlugins, ...rows] }) };
}
