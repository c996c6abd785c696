/*
 * Puts together the opened search bar and links it to the active search, the feature panel and the
 * back button. A picked hit goes into a handle of selected features; its change drives both the
 * zooming and the listener that receives the found features. Steps back come from the bar itself,
 * the back button and the escape key, and end in the same change of view. The caller gets
 * functions to show and hide the bar, and a stream that tells when it was closed.
 */
import { filter, merge, type Observable } from 'rxjs';
import type { ControlInputs } from '../../interaction/control';
import type { FeatureInfoCompletedEventListener, FoundFeatures } from '../../interaction/feature-info';
import { filterStreamByMode } from '../../interaction/modes/mode-streams';
import type { ModeHandle } from '../../interaction/modes/modes';
import type { Screen } from '../../interaction/modes/screen-control';
import { SelectedFeaturesZoomController } from '../../interaction/selection/zoom-to-feature';
import { eventStream } from '../../kernel/events';
import { ActiveModelHandle } from '../../kernel/handles';
import { getLogger, logFailure } from '../../kernel/logging';
import { escapeStream, pageElement } from '../../view/page-element';
import type { ActiveSearchHandle } from '../active-search';
import type { FeatureAndMetadataCollectionModel, FeatureAndMetadataModel } from '../picked-features';
import { TemplateManager } from '../templates/template-manager';
import { SearchBarView } from './view';
import { SearchBarViewModel } from './view-model';

export interface SearchBarInputs extends ControlInputs {
  readonly search: { readonly activeSearchHandleMain: ActiveSearchHandle };
}

/** The feature panel, as far as it shares the back button with the bar. */
export interface Panel {
  readonly featurePanelSubmodeHandle: ModeHandle;
  getLayout(): string;
}

export interface FeatureInfo {
  readonly featureInfoCompletedEventListener: Pick<FeatureInfoCompletedEventListener, 'perform'>;
}

const logger = getLogger('SearchBar');

/** The search bar with its list of hits, and the way of a picked hit into the panel. */
export function createSearchScreen(inputs: SearchBarInputs, panel: Panel, featureInfo: FeatureInfo): Screen {
  const { shell, search, data, backButtonEventStream, lifetime } = inputs;
  const { activeSearchHandleMain } = search;
  const { networkConnectionStatusProvider, networkConnectionStatusEmitter } = shell.platform;

  const selectedFeaturesHandleMain = new ActiveModelHandle<FeatureAndMetadataCollectionModel>();
  // The view is created further down, so this may only be called once the function has got that
  // far; an earlier call would throw.
  const getCoveredTop = (): number => searchBarView.getInputRowHeight();
  SelectedFeaturesZoomController(selectedFeaturesHandleMain, { ...inputs, getCoveredTop });
  lifetime.on(selectedFeaturesHandleMain, 'model-changed', async (_event, picked) => {
    const pairs = await picked.getFeatureAndMetadataCollection();
    // The order of the picked pairs is kept, and the listener gets them all in one call.
    const found = await Promise.all(pairs.map(asFound));
    await featureInfo.featureInfoCompletedEventListener.perform(found);
  });

  const templateManager = new TemplateManager(shell);
  const readTemplates = () =>
    templateManager.initialize().catch(logFailure(logger, 'Reading the descriptor of the result templates'));
  // Read once while building and again at each showing. A failure is only logged, so the bar still
  // opens and the next showing tries again.
  readTemplates();
  const viewModel = new SearchBarViewModel({
    templateManager,
    i18n: shell.i18nControlsTranslator,
    isOnline: networkConnectionStatusProvider.isOnline,
    lifetime,
  });
  const searchBarView = new SearchBarView({
    viewModel,
    activeSearchHandle: activeSearchHandleMain,
    selectedFeaturesHandle: selectedFeaturesHandleMain,
    searchRecordsetProvider: data.searchRecordsetProvider,
    lifetime,
  });
  const element = pageElement('searchBarView');
  searchBarView.render(element);

  // Presses of the back button are filtered first, because the panel listens to the same button.
  const backPresses = pressesPast(panel, viewModel, backButtonEventStream);
  lifetime.subscribe(
    merge(eventStream(viewModel, 'go-back'), backPresses, escapeStream(element)),
    viewModel.changeView,
  );
  // A search is repeated only while the list is in view with a failure message. Results that
  // arrived, or an opened hit, are left alone when the connection returns.
  lifetime.on(networkConnectionStatusEmitter, 'online', () => {
    if (viewModel.failureMessage() !== '' && viewModel.currentTemplate() === 'results') viewModel.searchNow();
  });

  const show = () => {
    readTemplates();
    searchBarView.show();
  };
  // Here "hide" is handed over without its object, as is "changeView" above, so both must stay
  // bound to their instances.
  return { show, hide: searchBarView.hide, closeStream: eventStream(viewModel, 'control-closed') };
}

/**
 * The back button is the panel's alone while that or one of its screens covers the bar, and while it is open beside
 * the list. Only the press that closes a picked hit's panel also leads back to the list.
 */
const pressesPast = (
  panel: Panel,
  bar: SearchBarViewModel,
  presses: Observable<unknown>,
): Observable<unknown> =>
  presses.pipe(
    filterStreamByMode(panel.featurePanelSubmodeHandle, 'none'),
    filter(() => {
      // A hidden panel lets each press through. At half the screen a press counts only while the
      // bar shows "selected"; with "results" it belongs to the panel alone, and at full screen it
      // never reaches the bar. The layout has to be the one from before the panel reacts to this
      // press, so it is read at once.
      const layout = panel.getLayout();
      return layout === 'hidden' || (layout === 'halfscreen' && bar.currentTemplate() === 'selected');
    }),
  );

async function asFound(pair: FeatureAndMetadataModel): Promise<FoundFeatures> {
  const [feature, metadata] = await Promise.all([pair.getFeature(), pair.getMetadata()]);
  // Each pick becomes a result of its own, even if several share a dataset. The metadata must have
  // been built with a dataset, as it is for hits from findHits.
  return { features: [feature], dataset: metadata.getDataset()!, moniker: metadata.getFeatureClassId() };
}
