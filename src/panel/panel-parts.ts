import type { FeatureReference } from '../data';
import type { ControlInputs } from '../interaction/control';
import { type Activatable, ModeControllerManager } from '../interaction/modes/modes';
import { ActiveModelHandle, EntrySetHandle } from '../kernel/handles';
import { AttributesPanel } from './attributes/attributes-panel';
import { createAutoFillResolvers } from './attributes/auto-fill';
import { EnumerationItemsProvider } from './attributes/enumeration-items';
import type { FieldKinds, LookupInputs } from './attributes/field-kinds';
import { FeatureAttributesController, type FeatureProjection } from './feature-attributes-controller';
import { FeaturesPanel } from './features-panel';
import { FeaturesPanelViewModel } from './features-panel-view-model';
import { createMedia, type Media, type ScreenElements } from './media';
import type { PanelLayout, PanelModes } from './panel-modes';

/** What tells one panel from another. */
export interface PanelOptions {
  /** With any but "read", fields get their automatic values and are validated. */
  readonly typePrefix: string;
  readonly createFieldKinds: (parts: LookupInputs & { readonly media: Media }) => FieldKinds;
  /** Empty ones, side by side in the map's section of the page. */
  readonly elements: ScreenElements & { readonly panel: HTMLElement };
  /** The layout in which features are shown at first. */
  readonly showMode: Exclude<PanelLayout, 'hidden'>;
  /** What else each layout switches on, ahead of the panel's own. */
  readonly extendLayouts?: (
    featureAttributesController: FeatureAttributesController,
  ) => Partial<Record<PanelLayout, readonly Activatable[]>>;
}

/**
 * Puts the working parts of a panel into the page. They follow its modes, and keep their edits when it is hidden. Who
 * composes them says what the user's wishes do to the layout (`connectLayout`), and what a "commit" does.
 */
export function createPanelParts(inputs: ControlInputs, panelModes: PanelModes, options: PanelOptions) {
  const { shell, models, data, lifetime } = inputs;
  const { typePrefix, elements } = options;
  const featureAttributesHandle = new EntrySetHandle<FeatureProjection>({
    extractKey: (page) => page.getFeatureReference().getId(),
  });
  const currentFeatureHandle = new ActiveModelHandle<FeatureReference>();
  const featureAttributesController = new FeatureAttributesController({
    featureAttributesHandle,
    currentFeatureHandle,
    modeController: panelModes.featurePanelModeController,
    showFeaturesPanelModeName: options.showMode,
    hideFeaturesPanelModeName: 'hidden',
    combinedFeatureSetChangeHandle: data.combinedFeatureSetChangeHandle,
  });

  const viewModel = new FeaturesPanelViewModel(shell.i18nControlsTranslator);
  const attributesPanel = new AttributesPanel({
    fieldKinds: options.createFieldKinds({
      featuresPanelViewModel: viewModel,
      enumerationItemsProvider: new EnumerationItemsProvider({ models, data }),
      media: createMedia(inputs, panelModes, elements),
    }),
    autoFillResolvers: createAutoFillResolvers(shell.userInfoModelHandle),
    typePrefix,
    i18nCore: shell.i18nCoreTranslator,
    host: {
      attributesWithMetadata: viewModel.currentFeatureAttributesWithMetadata,
      onPropertiesChangedHandler: viewModel.onPropertiesChanged,
      validatedAttributes: viewModel.validatedAttributes,
      waitFor: viewModel.waitFor,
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
  featuresPanel.render(elements.panel);

  const {
    hidden = [],
    halfscreen = [],
    fullscreen = [],
  } = options.extendLayouts?.(featureAttributesController) ?? {};
  const layouts = {
    hidden: [
      ...hidden,
      { activate: viewModel.hide },
      { activate: featureAttributesController.removeFeatures },
    ],
    halfscreen: [...halfscreen, { activate: viewModel.showHalfScreen }],
    fullscreen: [...fullscreen, { activate: viewModel.showFullScreen }],
  };
  new ModeControllerManager(panelModes.featurePanelModeHandle, layouts, 'hidden', lifetime);

  return { featureAttributesController, viewModel };
}
