import type { BlobStore } from '../../data';
import type { Activatable } from '../../interaction/modes/modes';
import type { ActiveModelHandle } from '../../kernel/handles';
import { ko } from '../../view/kit';
import { type BlobAttributeModel, type FieldFile, giveFile } from './blob-attribute';
import type { MediaAlerts } from './media-alerts';
import type { PreviewScreen } from './preview-screen';

export interface EditModeInputs {
  /** The field whose screen is open, whatever its kind. */
  readonly blobAttributeModelHandle: ActiveModelHandle<BlobAttributeModel>;
  readonly submodeController: { setMode(modeName: string): Promise<unknown> };
  readonly blobStore: Pick<BlobStore, 'commit' | 'get'>;
  readonly alerts: MediaAlerts;
}

/** Opens the screen of the sub-mode for a tapped field. */
export const PhotoFieldController = (inputs: EditModeInputs, modeName: string) => ({
  async insertPhoto(attribute: BlobAttributeModel): Promise<void> {
    await inputs.blobAttributeModelHandle.loadModel(attribute);
    await inputs.submodeController.setMode(modeName);
  },
});

/** Shows the field's file while the sub-mode lasts, and at its end gives the field what the user left there. */
export function EditPhotoModeController(
  { blobAttributeModelHandle, blobStore, alerts }: EditModeInputs,
  screen: PreviewScreen,
): Activatable {
  // Not read from the handle again: a tap that slips in before the screen covers the panel loads another field.
  let opened: BlobAttributeModel | undefined;
  /** The field's own file, as the user has seen it. */
  let shownSrc: string | null = null;
  let following: ko.Computed | undefined;

  /** A file that was still on its way at the tap shows when it arrives, unless the user is making another. */
  function follow({ state, src }: FieldFile): void {
    screen.fileState(state());
    if (screen.mode.peek() === 'edit') return;
    shownSrc = src();
    screen.src(shownSrc);
  }

  return {
    async activate() {
      // An empty handle would wait for its first field, and all sub-modes with it.
      if (await blobAttributeModelHandle.hasModel()) opened = await blobAttributeModelHandle.getModel();
      if (opened === undefined) return;
      const { src, mode, blobData: field } = opened;
      shownSrc = src;
      screen.show({ value: src, mode, title: field.title });
      following = ko.computed(() => follow(field.metadata));
    },
    /** Whatever fails, the screen closes. */
    async deactivate() {
      if (opened === undefined) return;
      following?.dispose();
      try {
        const path = await screen.getValue();
        if (path !== shownSrc) await giveFile(blobStore, opened, path);
      } catch (error) {
        alerts.tellNotStored(error);
      }
      if ((await blobAttributeModelHandle.getModel()) === opened) await blobAttributeModelHandle.unsetModel();
      opened = undefined;
      screen.hide();
    },
  };
}
