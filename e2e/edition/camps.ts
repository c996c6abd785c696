import type { Rooms } from '../../src/app/parts';
import { createSideBarButton } from '../../src/controls/side-bar-button';
import { FeatureChunk } from '../../src/data';
import { errorText } from '../../src/kernel/errors';
import { IdGen } from '../../src/kernel/ids';
import { monikerOf } from '../../src/model/sources/source-kit';
import { escapeMarkup } from '../../src/view/markup';

/** Writing a feature: a row of the side bar that adds a camp to the source "places", in the middle of the map. */
export function createCamps({ shell: { dialogController }, models, workspace, data, lifetime }: Rooms) {
  async function addCamp(): Promise<string> {
    const source = await models.modelManager.getModel('featureSourceDescription', 'places');
    const repository = await data.featureRepositoryProvider.getByMoniker(await monikerOf(source));
    const camera = await workspace.activeCameraPositionHandleMain.getCameraPosition();
    // The place may stand in any CRS, and the id is ours only until the service has given its own.
    const featureChunk = new FeatureChunk(await camera.getGeoPosition(), { name: 'Camp', population: 2 });
    const ids = await repository.insertFeature({ featureChunk, id: IdGen() });
    return `The camp has the number ${ids?.remoteId}`;
  }

  /** Nothing tries again by itself, so the user must hear of a failure. */
  async function onTap(): Promise<void> {
    const outcome = await addCamp().catch((error) => `The camp was not stored: ${errorText(error)}`);
    if (!lifetime.hasEnded) dialogController.showAlert(escapeMarkup(outcome), 'Camp');
  }

  return { row: createSideBarButton('Camp', 'Add a camp in the middle of the map', undefined, onTap) };
}
