/*
 * Turns a hold on a feature into an open attributes panel while the map is in the sub-mode
 * "featureInfo". The panel's module is imported at first use. Hiding asks ifBuilt instead, so that
 * neither a finished tap nor leaving the sub-mode has to load a panel just to close it.
 */
import type { Rooms, SharedParts } from '../../src/app/parts';
import { ModeFilter } from '../../src/interaction/modes/mode-streams';
import { loadOnFirstUse } from '../../src/kernel/first-use';
import { getLogger, logFailure } from '../../src/kernel/logging';
import type { FeatureEvent } from '../../src/map';

const logger = getLogger('Attributes');

/** A long press on a feature opens a panel that edits its attributes. */
export function createAttributes(rooms: Rooms, { featureInfoEventDispatcher }: SharedParts) {
  const { services, data, modes, lifetime } = rooms;
  const panel = loadOnFirstUse(
    lifetime,
    () => import('./attributes-panel'),
    ({ createAttributesPanel }) => createAttributesPanel(rooms),
  );

  async function open({ feature, metadata }: FeatureEvent): Promise<void> {
    // Without metadata there is no class id, and so no source to look up: the hold does nothing.
    if (metadata === undefined) return;
    // The feature's class id serves as the moniker of its source.
    const moniker = metadata.getFeatureClassId();
    const source = await data.featureSourceDescriptionProvider.getByMoniker(moniker);
    const featureTypeMetadata =
      await services.featureTypeMetadataProvider.getFeatureTypeMetadataForSource(source);
    await (await panel()).showPanel([{ feature, moniker, featureTypeMetadata }]);
  }
  const hide = async () => (await panel.ifBuilt())?.hidePanel();
  // What a tap finds is shown in the same place.
  featureInfoEventDispatcher.addEventListener('featureInfoCompleted', hide);

  return {
    mode: { deactivate: hide },
    onHold: ModeFilter(
      modes.activeMapSubmodeHandle,
      'featureInfo',
      lifetime,
    )((event: FeatureEvent) => open(event).catch(logFailure(logger, 'Opening the panel'))),
  };
}
