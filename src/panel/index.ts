import type { FeatureReference } from '../data';
import type { Control, ControlInputs } from '../interaction/control';
import { ActiveModelHandle, EntrySetHandle } from '../kernel/handles';
import { pageElement } from '../view/page-element';
import { AttributesPanel } from './attributes/attributes-panel';
import { createAutoFillResolvers } from './attributes/auto-fill';
import { EnumerationItemsProvider } from './attributes/enumeration-items';
import { createReadFieldKinds } from './attributes/field-kinds';
import { FeatureAttributesController, type FeatureProjection } from './feature-attributes-controller';
import { FeaturesPanel } from './features-panel';
import { FeaturesPanelViewModel } from './features-panel-view-model';
import { createMedia } from './media';
import { createReadMediaKinds } from './media/media-kinds';
import { connectLayout, createPanelModes, type PanelLayout } from './panel-modes';

/** Puts the panel that shows found features into the page. It only reads. */
export async function createFeaturePanel(inputs: ControlInputs) {
  const { shell, models, data, backButtonEventStream, lifetime } = inputs;
  const panelModes = await createPanelModes();
  const featureAttributesHandle = new EntrySetHandle<FeatureProjection>({
    extractKey: (page) => page.getFeatureReference().getId(),
  });
  const currentFeatureHandle = new ActiveModelHandle<FeatureReference>();
  const featureAttributesController = new FeatureAttributesController({
    featureAttributesHandle,
    currentFeatureHandle,
    modeController: panelModes.featurePanelModeController,
    showFeaturesPanelModeName: 'halfscreen',
    hideFeaturesPanelModeName: 'hidden',
    combinedFeatureSetChangeHandle: data.combinedFeatureSetChangeHandle,
  });

  const viewModel = new FeaturesPanelViewModel(shell.i18nControlsTranslator);
  const media = createMedia(inputs, panelModes);
  const attributesPanel = new AttributesPanel({
    fieldKinds: createReadFieldKinds({
      featuresPanelViewModel: viewModel,
      enumerationItemsProvider: new EnumerationItemsProvider({ models, data }),
      mediaKinds: createReadMediaKinds(media),
    }),
    autoFillResolvers: createAutoFillResolvers(shell.userInfoModelHandle),
    typePrefix: 'read',
    host: {
      attributesWithMetadata: viewModel.currentFeatureAttributesWithMetadata,
      onPropertiesChangedHandler: viewModel.onPropertiesChanged,
      validatedAttributes: viewModel.validatedAttributes,
    },
    lifetime,
  });

  const featuresPanel = new FeaturesPanel({
    viewModel,
    attributesPanel,
    featureAttributesController,
    lifetime,
  });
  lifetime.on(featureAttributesHandle, 'entries-added', (_event, pages) =>
    Promise.all(pages.map(featuresPanel.addFeature)),
  );
  lifetime.on(featureAttributesHandle, 'entries-removed', (_event, pages) =>
    featuresPanel.removeFeatures(pages),
  );
  lifetime.on(currentFeatureHandle, 'model-changed', (_event, current) =>
    featuresPanel.setCurrentFeature(current),
  );
  featuresPanel.render(pageElement('readFeaturesPanelView'));
  viewModel.showCounter();

  const closeStream = connectLayout({
    panelModes,
    viewModel,
    featureAttributesController,
    backButtonEventStream,
    lifetime,
  });
  const { clear, hidePanel } = featureAttributesController;
  const control = {
    mapSubmodes: { featureInfo: [{ deactivate: clear }, { deactivate: hidePanel }] },
    featureInfoSubmodes: { none: [{ activate: clear }] },
    triggers: { featureInfoSubmodes: { none: [closeStream] } },
  } as const satisfies Control;
  return {
    ...control,
    ...panelModes,
    featureAttributesController,
    closeStream,
    /** Answers at once: a listener of the back button learns what the panel was when the press arrived. */
    getLayout(): PanelLayout {
      if (!viewModel.isVisible()) return 'hidden';
      return viewModel.isFullScreenMode() ? 'fullscreen' : 'halfscreen';
    },
  };
}
