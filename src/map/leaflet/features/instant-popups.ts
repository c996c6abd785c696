import type L from 'leaflet';
import type { Feature, Properties } from '../../../geo';
import { Factory, type FactoryPattern } from '../../../kernel/factories';
import type { Pending } from '../../../kernel/promises';
import { showMarkup } from '../../../view/markup';

/** Sees the shape of each feature before it goes onto the map; of several shapes, the first. */
export type FeaturePreprocessor = (shape: L.Layer, feature: Feature) => Pending<void>;

/** Answers markup, or an element of its own making. */
export type PopupContentResolver = (properties: Properties) => Pending<string | HTMLElement>;

/** Opens a pop-up at each feature whose property `instantPopup` asks for one, where a row fits its properties. */
export function Map2DInstantPopupFeaturePreprocessor(
  patterns: readonly FactoryPattern<PopupContentResolver>[],
): FeaturePreprocessor {
  const resolvers = new Factory<PopupContentResolver>([...patterns]);
  async function bindPopup(shape: L.Layer, properties: Properties, className: string): Promise<void> {
    const content = await resolvers.create(properties)(properties);
    const options = { autoPan: false, closeButton: false, className };
    shape.bindPopup(
      typeof content === 'string' ? showMarkup(document.createElement('div'), content) : content,
      options,
    );
    shape.once('add', () => shape.openPopup());
  }
  return (shape, feature) => {
    const properties = feature.getProperties();
    const request = properties.instantPopup as { type?: unknown; cssClassName?: unknown } | null | undefined;
    if (typeof request?.type !== 'string' || !resolvers.matches(properties)) return undefined;
    return bindPopup(shape, properties, String(request.cssClassName ?? ''));
  };
}
