import { onFirstUse } from '../../kernel/first-use';
import { ActiveModelHandle } from '../../kernel/handles';
import { pageElement } from '../../view/page-element';
import { SimpleButtonViewModel } from '../../view/templates';
import type { Control, ControlInputs } from '../control';
import type { RemovalFlag } from './geometry-manipulator';

export type EditingInputs = Pick<ControlInputs, 'models' | 'data' | 'temporaryLayers' | 'lifetime'> & {
  readonly map: Pick<ControlInputs['map'], 'getContext'>;
};

/** The editing of one feature's geometry. No mode leads to it unless an edition lists its mode controller. */
export function createEditing({ models, data, map, temporaryLayers, lifetime }: EditingInputs) {
  const isRemoveVertexEnabledHandle = new ActiveModelHandle<RemovalFlag>();
  const controller = onFirstUse(lifetime, async () => {
    const { SingleGeometryEditingController } = await import('./editing-controller');
    const { featuresProvider } = await map.getContext();
    const inputs = { models, data, featuresProvider, temporaryLayers, isRemoveVertexEnabledHandle };
    return new SingleGeometryEditingController(inputs);
  });

  const removeVertexButtonViewModel = new SimpleButtonViewModel();
  removeVertexButtonViewModel.render(pageElement('remove-vertex-button'));
  removeVertexButtonViewModel.hide();
  lifetime.on(isRemoveVertexEnabledHandle, 'model-changed', (_event, { isRemoveVertexEnabled }) =>
    isRemoveVertexEnabled === true ? removeVertexButtonViewModel.show() : removeVertexButtonViewModel.hide(),
  );
  lifetime.on(removeVertexButtonViewModel, 'clicked', () => controller.ifBuilt()?.removeActiveVertex());

  const control = {
    drag: (event) => controller.ifBuilt()?.updateVertexPosition(event),
    dragend: () => controller.ifBuilt()?.commitUpdateVertexPosition(),
  } satisfies Control;
  return {
    ...control,
    editing: {
      singleGeometryEditingController: controller,
      editingFeatureGeometryModeController: {
        activate: async () => (await controller()).startEditing(),
        deactivate: async () => controller.ifBuilt()?.endEditing(),
      },
      isRemoveVertexEnabledHandle,
    },
  };
}
