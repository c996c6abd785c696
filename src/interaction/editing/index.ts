/*
 * Wires the editing of one geometry to the page's removal button and to the map's drag events. The
 * editing controller, with its module and the map context, is loaded on first use; the drag
 * handlers, the button and deactivation reach only a controller that is already built, so before
 * that they do nothing. The handle of the removal flag is shared by the controller and the
 * returned object.
 */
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
  // The callback reads removeVertexButtonViewModel, which is declared further down. That works
  // because it runs at the first call of the controller, when createEditing has already set the
  // button up.
  const controller = onFirstUse(lifetime, async () => {
    const { SingleGeometryEditingController } = await import('./editing-controller');
    const { featuresProvider, widget } = await map.getContext();
    return new SingleGeometryEditingController({
      models,
      data,
      featuresProvider,
      temporaryLayers,
      isRemoveVertexEnabledHandle,
      widget,
      offerRemoval: removeVertexButtonViewModel.isVisible,
      lifetime,
    });
  });

  const removeVertexButtonViewModel = new SimpleButtonViewModel();
  removeVertexButtonViewModel.render(pageElement('remove-vertex-button'));
  removeVertexButtonViewModel.hide();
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
