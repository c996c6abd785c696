import type { ModelExtensions } from '../../src/app/edition';
import type { Rooms } from '../../src/app/parts';
import { createSideBarButton } from '../../src/controls/side-bar-button';
import { ModeFilter } from '../../src/interaction/modes/mode-streams';
import type { Activatable } from '../../src/interaction/modes/modes';
import type { FeatureEvent } from '../../src/map';
import { nullThenObject } from '../../src/model/argument-checks';
import { byType, field, id, type KindModel, recordKind, reference, type } from '../../src/model/kit';
import { escapeMarkup } from '../../src/view/markup';

/** A notice of the day, which the document names by `noticeOfTheDay`. While it shows, a tap reports a place. */

/** A kind of service: the office that takes the reports. */
const OfficeService = recordKind(
  'OfficeService',
  { type: 'officeService', checks: nullThenObject() },
  { id, type, phone: field<string>() },
);

/** A kind of record, in a category of its own. */
const Notice = recordKind(
  'Notice',
  { checks: nullThenObject() },
  { id, text: field(''), office: reference('service') },
);

declare module '../../src/model/document/model-manager' {
  interface ModelTypes {
    notice: KindModel<typeof Notice>;
  }
}

export const noticeModels: ModelExtensions = {
  extendedAssetsDescription: { notice: { transportContainerName: 'notices' } },
  extendedModelMangerConfigProperties: { notice: Notice },
  extendedServiceFactoryPatterns: byType([OfficeService]),
};

export function createNotices({ shell: { dialogController }, models, modes, lifetime }: Rooms) {
  const readNotice = () => models.modelManager.getModelByAlias('notice', 'noticeOfTheDay');
  const hide = () => dialogController.hideAlertById('notice');
  // The dialogs outlive this map, so what it shows there must be taken away.
  lifetime.add(hide);

  /** The back button leaves a sub-mode of the map by itself. */
  const mode: Activatable = {
    async activate() {
      const text = await (await readNotice()).getText();
      dialogController.showAlert(escapeMarkup(text), 'Notice', 'notice', 'info', false);
    },
    deactivate: hide,
  };

  async function report({ position }: FeatureEvent): Promise<void> {
    const office = OfficeService.expect(await (await readNotice()).getOffice());
    console.info(`Report to ${await office.getPhone()}: ${position.getCoords()}`);
  }

  return {
    row: createSideBarButton('Notice', 'Read the notice of the day', undefined, () =>
      modes.mapModeController.setMode('notice'),
    ),
    mode,
    onTap: ModeFilter(modes.activeMapSubmodeHandle, 'notice', lifetime)(report),
  };
}
