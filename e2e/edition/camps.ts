import { lastValueFrom, toArray } from 'rxjs';
import type { Rooms } from '../../src/app/parts';
import { createSideBarButton } from '../../src/controls/side-bar-button';
import { FeatureChunk } from '../../src/data';
import { Point } from '../../src/geo';
import { errorText } from '../../src/kernel/errors';
import { IdGen } from '../../src/kernel/ids';
import { monikerOf } from '../../src/model/sources/source-kit';
import { escapeMarkup } from '../../src/view/markup';

/** Making, reading and writing a feature: a row of the side bar that adds one camp to the source "places". */
export function createCamps({ shell: { dialogController }, models, services, data, lifetime }: Rooms) {
  async function addCamp(): Promise<string> {
    const source = await models.modelManager.getModel('featureSourceDescription', 'places');
    const repository = await data.featureRepositoryProvider.getByMoniker(await monikerOf(source));

    const isName = { valueReference: 'name', literal: 'Camp' };
    const filter = services.filterConverter.createPropertyIsEqualToFilter(isName);
    const found = repository.getFeatures({ toAsset: async () => filter });
    const [camp] = await lastValueFrom(found.pipe(toArray()));
    if (camp !== undefined) return `Camp ${camp.getId()} is there already`;

    // Coordinates stand in the order of their system. This one has the north first.
    const place = new Point(await models.crsManager.getCRS('EPSG:4326'), [50, 15]);
    const featureChunk = new FeatureChunk(place, { name: 'Camp', population: 2 });
    // The id is ours only until the service has given its own.
    const ids = await repository.insertFeature({ featureChunk, id: IdGen() });
    return `The camp has the number ${ids?.remoteId}`;
  }

  /** Nothing tries again by itself, so the user must hear of a failure. */
  async function onTap(): Promise<void> {
    const outcome = await addCamp().catch((error) => `The camp was not stored: ${errorText(error)}`);
    if (!lifetime.hasEnded) dialogController.showAlert(escapeMarkup(outcome), 'Camp');
  }

  return { row: createSideBarButton('Camp', 'Add a camp at 50° N, 15° E', undefined, onTap) };
}
