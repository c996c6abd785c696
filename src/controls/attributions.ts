import './attributions.css';
import { merge, startWith, switchMap } from 'rxjs';
import type { BackButton } from '../interaction/modes/back-button';
import type { Listenable } from '../kernel/contracts';
import { eventStream } from '../kernel/events';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import { isEqual } from '../kernel/objects';
import type { LegendEntryModelBase } from '../model/legends/legends';
import { ko } from '../view/kit';
import { parseTemplate } from '../view/markup';
import { escapeStream, pageElement } from '../view/page-element';
import type { ActiveLegendHandle, AttributionModel, AttributionsProvider, LegendEvents } from '../workspace';

export interface AttributionsInputs extends Pick<BackButton, 'claimBackButton'> {
  readonly workspace: {
    readonly activeLegendHandleMain: Listenable<LegendEvents> &
      Pick<ActiveLegendHandle, 'getFlattenedLegendEntries'>;
    readonly attributionsProvider: AttributionsProvider;
  };
  readonly map: {
    getMapAdapter(): Promise<{ getAdapterAttribution(): AttributionModel }>;
  };
  readonly lifetime: Lifetime;
}

/**
 * One line that never grows over the map. It takes the focus when it is tapped, and with it the room to show every
 * credit in full, with links that a finger can hit.
 */
const attributionsTemplate = `
<!-- ko foreach: marks -->
<svg class="floating-attribution here-watermark-attribution" viewBox="0 0 1000 797.975" role="img" aria-label="HERE"
  data-bind="css: { 'here-watermark-attribution-dark': isInDarkMode, 'here-watermark-attribution-bright': !isInDarkMode }">
  <text x="500" y="530" text-anchor="middle" textLength="980" lengthAdjust="spacingAndGlyphs">HERE</text>
</svg>
<!-- /ko -->
<div class="attribution-line" role="group" aria-label="Credits" tabindex="0" data-bind="foreach: texts, visible: texts().length > 0">
  <span class="attribution attribution-string-value" data-bind="html: value"></span>
</div>`;

type Credit = Awaited<ReturnType<AttributionModel['toAsset']>>;

const logger = getLogger('Attributions');

/** Credits the map and the layers that are switched on, each credit once, and follows the legend. */
export function createAttributions({
  workspace: { activeLegendHandleMain: activeLegendHandle, attributionsProvider },
  map,
  claimBackButton,
  lifetime,
}: AttributionsInputs): void {
  const credits = ko.observableArray<Credit>();
  const element = pageElement('attributions');
  element.append(parseTemplate(attributionsTemplate));
  const ofType = (type: Credit['type']) =>
    ko.pureComputed(() => credits().filter((credit) => credit.type === type));
  ko.applyBindings({ texts: ofType('stringValueAttribution'), marks: ofType('hereAttribution') }, element);

  // The open credits cover the map's buttons, and a swipe or the back button moves no focus by itself.
  const close = () => element.querySelector<HTMLElement>(':focus')?.blur();
  const backButtonClaim = claimBackButton(close);
  lifetime.listen(element, 'focusin', () => backButtonClaim.activate?.());
  lifetime.listen(element, 'focusout', () => backButtonClaim.deactivate?.());
  lifetime.subscribe(escapeStream(element), close);
  lifetime.listen(document, 'pointerdown', ({ target }) => element.contains(target as Node) || close());

  /** Other credits are owed all the same when those of one layer cannot be read. */
  const creditsOf = async (entry: LegendEntryModelBase): Promise<readonly AttributionModel[]> => {
    try {
      if (!(await entry.isVisible())) return [];
      return await attributionsProvider.getAttributions(await entry.toAsset());
    } catch (error) {
      logger.warn(`The layer ${entry.getId()} has no credits that can be read`, error);
      return [];
    }
  };
  const readCredits = async (): Promise<Credit[]> => {
    const entries = await activeLegendHandle.getFlattenedLegendEntries();
    const ofLayers = await Promise.all(entries.map(creditsOf));
    const ofMap = (await map.getMapAdapter()).getAdapterAttribution();
    const all = await Promise.all([ofMap, ...ofLayers.flat()].map((attribution) => attribution.toAsset()));
    return all.filter((credit, index) => all.findIndex((other) => isSame(credit, other)) === index);
  };

  const changes = merge(
    eventStream(activeLegendHandle, 'legendChanged'),
    eventStream(activeLegendHandle, 'legendModified'),
  );
  lifetime.subscribe(
    changes.pipe(
      startWith(undefined),
      switchMap(() => readCredits().catch(logFailure(logger, 'Reading the credits'))),
    ),
    (latest) => {
      if (latest) credits(latest);
    },
  );
}

/** One mark is enough, whatever ground it is drawn for. */
const isSame = (credit: Credit, other: Credit): boolean =>
  credit.type === other.type && (!('value' in credit) || isEqual(credit, other));
