import { createAttributions } from '../controls/attributions';
import { createLegend } from '../controls/legend';
import { createPosition } from '../controls/position';
import { createSettings } from '../controls/settings';
import { createSideBar } from '../controls/side-bar';
import type { Control, ControlInputs } from '../interaction/control';
import { createFeatureInfo } from '../interaction/feature-info';
import { createBackButtonExit } from '../interaction/modes/back-button-exit';
import { createFeaturePanel } from '../panel';
import { createSearchBar, type Search } from '../search';
import type { View } from '../view/plugins';
import type { Edition } from './edition';

/** All that the user works with. This list is the only place that names them. */
export async function createControls(
  inputs: ControlInputs & { readonly search: Search },
  startSideBarPlugins: readonly View[],
  edition: Edition,
): Promise<Control[]> {
  createAttributions(inputs);
  createBackButtonExit(inputs);
  const readFeaturePanel = await createFeaturePanel(inputs);
  const featureInfo = createFeatureInfo(inputs, readFeaturePanel);
  const controls: Control[] = [
    readFeaturePanel,
    featureInfo,
    createSearchBar(inputs, readFeaturePanel, featureInfo),
    createLegend(inputs),
    createSettings(inputs),
    await createPosition(inputs),
  ];
  const sideBar = createSideBar({
    sideBarPlugins: [
      ...startSideBarPlugins,
      ...controls.flatMap(({ sideBarPlugins = [] }) => sideBarPlugins),
      ...edition.extendedSideBarPlugins,
    ],
  });
  const ofEdition: Control = {
    application: edition.extendedApplicationModeControllerMap,
    mapSubmodes: edition.extendedMapSubmodeControllerManagerProperties,
  };
  return [...controls, sideBar, ofEdition];
}
