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
import type { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import { nextTask } from '../kernel/promises';
import { createFeaturePanel } from '../panel';
import { createSearchBar, type Search } from '../search';
import type { View } from '../view/plugins';
import type { ScriptLoader } from './script-loader';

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

/** Milliseconds for which the first tiles have the network and the processor to themselves. */
const headStart = 500;

/** Gets ready what waits for a first use, so that no tap waits for the network. A failure here is not the user's yet. */
export function prepareControls(
  controls: readonly Control[],
  scripts: ScriptLoader,
  lifetime: Lifetime,
): void {
  const prepareAll = async (): Promise<void> => {
    await scripts.loadAll();
    for (const { prepare } of controls) {
      // The user may be moving the map already.
      await nextTask();
      if (!lifetime.hasEnded) await prepare?.();
    }
  };
  lifetime.timeout(
    () => prepareAll().catch(logFailure(getLogger('controls'), 'Preparing the controls')),
    headStart,
  );
}
