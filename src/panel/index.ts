/*
 * Puts a light control in front of a panel whose code is imported and built on first use.
 * showPanel waits for that code, while hiding, clearing and asking for the layout work only on a
 * panel that is already built. The wishes they share decide whether a waiting showPanel may still
 * open it.
 */
import { Subject } from 'rxjs';
import type { Control, ControlInputs } from '../interaction/control';
import type { FeatureShower } from '../interaction/feature-info/completion';
import { loadOnFirstUse } from '../kernel/first-use';
import { LatestRun } from '../kernel/latest-run';
import { createPanelModes, type PanelLayout } from './panel-modes';

/** The read-only panel as a control of the map. An edition composes one of its own from `panel-parts`. */
export async function createFeaturePanel(inputs: ControlInputs) {
  const { lifetime } = inputs;
  const panelModes = await createPanelModes();
  // Made before the panel exists, so that the control can name it as a trigger at once; the built
  // panel's closeStream feeds it later.
  const closed = new Subject<void>();
  const panel = loadOnFirstUse(
    lifetime,
    () => import('./read-panel'),
    ({ createReadPanel }) => {
      const built = createReadPanel(inputs, panelModes);
      lifetime.subscribe(built.closeStream, () => closed.next());
      return built;
    },
  );

  /** Features that wait for the panel's code don't open it when it has been hidden or cleared since. */
  const wishes = new LatestRun();
  const showPanel: FeatureShower['showPanel'] = async (features) => {
    const isLatest = wishes.begin();
    const { featureAttributesController } = panel.ifBuilt() ?? (await panel());
    if (isLatest()) await featureAttributesController.showPanel(features);
  };
  const withdrawing = (operation: 'hidePanel' | 'clear') => async () => {
    // Comes before the check for a built panel, as a showPanel may be waiting for the import just
    // then.
    wishes.overtake();
    await panel.ifBuilt()?.featureAttributesController[operation]();
  };
  const [hidePanel, clear] = [withdrawing('hidePanel'), withdrawing('clear')];

  const control = {
    prepare: panel,
    mapSubmodes: { featureInfo: [{ deactivate: clear }, { deactivate: hidePanel }] },
    featureInfoSubmodes: { none: [{ activate: clear }] },
    triggers: { featureInfoSubmodes: { none: [closed] } },
  } as const satisfies Control;
  return {
    ...control,
    ...panelModes,
    featureAttributesController: { showPanel, hidePanel },
    // A panel that isn't built yet takes no room.
    getLayout: (): PanelLayout => panel.ifBuilt()?.getLayout() ?? 'hidden',
  };
}
