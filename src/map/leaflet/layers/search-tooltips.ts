/*
 * Opens a pop-up on a marker under the pointer or at a click, and keeps the two kinds apart by one
 * flag for each marker. The content is built once, but the pop-up is bound anew at each opening,
 * because its class and close button depend on what opened it. Closing unbinds it and clears the
 * flag.
 */
import L from 'leaflet';
import type { Feature } from '../../../geo';
import type { Translator } from '../../../kernel/contracts';
import { showMarkup } from '../../../view/markup';

export interface ResultTemplates {
  getTemplateForType(kind: 'tooltip' | 'detailed', feature: Feature): string;
  fillMoreInfoPanel(markup: string): void;
}

const tooltipClass = 'webgis-search-result-marker-tooltip';

/**
 * Makes a value fit for a class name: "Land Parcel" becomes "land-parcel", while null, undefined
 * and objects become "default".
 */
const classWord = (value: unknown): string =>
  String(typeof value === 'object' || value === undefined ? 'default' : value)
    .toLowerCase()
    .replace(/\s+/g, '-');

/** Gives the markers of search results a pop-up: it shows under the pointer, and stays after a click. */
export class Map2DTooltipManager {
  constructor(
    private readonly templateManager: ResultTemplates,
    private readonly i18nCoreTranslator: Translator,
  ) {}

  readonly setTooltip = (feature: Feature, marker: L.Layer): void => {
    const { templateManager } = this;
    // The detailed template is fetched at the click, not in advance.
    const fillMoreInfo = () =>
      templateManager.fillMoreInfoPanel(templateManager.getTemplateForType('detailed', feature));
    const content = this.createContent(feature, fillMoreInfo);
    const { serviceType, type } = feature.getProperties();
    const ofService = `tooltip-${classWord(serviceType)}`;
    let popupByClick = false;

    const open = (byClick: boolean): void => {
      // Closing comes first, since `popupclose` fires at once and clears the flag. Set earlier,
      // the flag would be lost when a click follows a hover, and `mouseout` would close the
      // clicked pop-up.
      marker.closePopup();
      popupByClick = byClick;
      const className = `popup-on-${byClick ? 'click' : 'hover'} ${ofService} ${ofService}-${classWord(type)}`;
      marker.bindPopup(content, { className, closeButton: byClick }).openPopup();
    };
    marker.on({
      mouseover: () => popupByClick || open(false),
      mouseout: () => popupByClick || marker.closePopup(),
      click: () => {
        open(true);
        fillMoreInfo();
      },
      // Also runs after the close button, so that hovering works again.
      popupclose: () => {
        popupByClick = false;
        marker.unbindPopup();
      },
    });
  };

  private createContent(feature: Feature, fillMoreInfo: () => void): HTMLElement {
    const content = L.DomUtil.create('div');
    const tooltip = L.DomUtil.create('div', tooltipClass, content);
    showMarkup(tooltip, this.templateManager.getTemplateForType('tooltip', feature));
    // Looked up once, when the marker gets its content: a panel added to the page later brings no
    // link.
    if (document.getElementById('moreInfo') !== null) {
      const link = L.DomUtil.create('a', `${tooltipClass}-item ${tooltipClass}-item-more-info`, tooltip);
      link.href = '#moreInfo';
      link.textContent = this.i18nCoreTranslator.getTranslation('MapAdapter.Map2D.Map2DAdapter', 'More info');
      link.addEventListener('click', fillMoreInfo);
    }
    return content;
  }
}
