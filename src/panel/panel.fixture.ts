/*
 * Opens a whole panel for a test and answers helpers that press its buttons and read what it
 * shows. `addPanelPage` supplies the elements, `createPanelContext` the sources, and `openPanel`
 * joins them with a small shell and a back button that the test controls. The styles are loaded
 * too, because the helpers judge by layout what is visible.
 */
import '../view/styles/main.css';
import { Subject } from 'rxjs';
import { onTestFinished } from 'vitest';
import { createDataContext, featureOf } from '../data/data.fixture';
import type { Properties } from '../geo';
import type { ControlInputs } from '../interaction/control';
import type { FeatureWithTypeMetadata } from '../interaction/feature-info/completion';
import type { PlainObject } from '../kernel/checks';
import { EventSourceMixin } from '../kernel/events';
import { I18n } from '../kernel/i18n';
import { ko } from '../view/kit';
import { createFeaturePanel } from '.';

const service = { id: 'maps', type: 'wmsService', url: 'http://maps' };
/**
 * Tests name a source by its layer alone. Features from `found` and references in tests both go
 * through here, so that they agree.
 */
export const monikerOfLayer = (layerName: string) => `{${service.url}}${layerName}`;

/** The elements that the panel and its screens render into. */
export function addPanelPage(): HTMLElement {
  const page = document.createElement('section');
  page.innerHTML = `
    <div id="read-photo-preview"></div><div id="read-video-preview"></div><div id="read-signature-preview"></div>
    <div id="readFeaturesPanelView"></div>`;
  document.body.append(page);
  // Disposes of the bindings and takes the section out of the document, so that the next test
  // doesn't meet the same ids twice.
  onTestFinished(() => void ko.removeNode(page));
  return page;
}

/** What tests ask: the whole panel in the page, over a document with the sources "A" and "B". */
export async function openPanel(more: Partial<ControlInputs> = {}, context = createPanelContext()) {
  const page = addPanelPage();
  const element = page.querySelector<HTMLElement>('#readFeaturesPanelView')!;

  // Sources are looked up in the legend first.
  await context.show();
  const backButtonEventStream = new Subject<void>();
  const platform = { networkConnectionStatusEmitter: new EventSourceMixin('Network') };
  const shell = { platform, i18nControlsTranslator: new I18n({}), i18nCoreTranslator: new I18n({}) };
  // What a test passes in `more` comes last and so wins over the defaults. The cast is needed
  // because only some of the inputs are filled in.
  const inputs = { ...context, shell, backButtonEventStream, ...more } as unknown as ControlInputs;
  const panel = await createFeaturePanel(inputs);

  /** Without metadata, each property is a text. */
  async function found(
    layerName: string,
    id: string,
    properties: Properties = { name: `${layerName}${id}` },
    attributesMetadata?: PlainObject,
  ): Promise<FeatureWithTypeMetadata> {
    const feature = featureOf(id, properties);
    const featureTypeMetadata = await (attributesMetadata
      ? context.models.modelManager.getModel('readWriteFeatureTypeMetadata', { attributesMetadata })
      : context.services.featureTypeMetadataProvider.getFeatureTypeMetadataForFeature(feature));
    return { feature, moniker: monikerOfLayer(layerName), featureTypeMetadata };
  }

  // `offsetParent` is null for an element under `display: none`, but also for one with a fixed
  // position, which these helpers would therefore miss.
  const visible = (selector: string) =>
    [...element.querySelectorAll<HTMLElement>(selector)].filter((part) => part.offsetParent !== null);
  return {
    ...context,
    inputs,
    panel,
    controller: (await panel.prepare()).featureAttributesController,
    element,
    found,
    pressBack: () => backButtonEventStream.next(),
    // Throws when no visible button has this label, so a test can't press something that the user
    // doesn't see.
    press: (label: string) => visible(`button[aria-label="${label}"]`)[0]!.click(),
    values: () => visible('.readonly-attributes-list-item-value').map((value) => value.textContent),
    // Undefined when no page selector is visible, as with a single feature.
    counter: () => visible('.page-selector')[0]?.textContent,
  };
}

/**
 * Each id is also its layer's name. A layer other than these two has no source, which suits tests
 * of unknown ones.
 */
const createPanelContext = () =>
  createDataContext({
    services: [service],
    featureSourceDescriptions: ['A', 'B'].map((id) => ({
      id,
      type: 'wmsLayer',
      service: 'maps',
      layerName: id,
    })),
  });
