import type L from 'leaflet';
import { IdGen } from '../../../kernel/ids';

// biome-ignore lint/suspicious/noExplicitAny: a mix-in takes whatever its class takes.
type RedrawableClass = new (...args: any[]) => L.Layer & { redraw(): unknown };

type AddressMethod = (this: object, ...args: unknown[]) => string;

/** Lets a layer class fetch its images past every cache: their addresses get a parameter that no cache knows. */
export function Map2DRedrawableMixin<C extends RedrawableClass>(
  LayerClass: C,
  urlMethodName: 'getTileUrl' | 'getImageUrl',
) {
  const parameters = new WeakMap<object, string>();

  class RedrawableLayer extends LayerClass {
    redrawWithImageUrlChange(): void {
      parameters.set(this, `${IdGen()}=${Date.now()}`);
      this.redraw();
    }
  }

  const getUrl = LayerClass.prototype[urlMethodName] as AddressMethod;
  const getFreshUrl: AddressMethod = function (...args) {
    const url = getUrl.apply(this, args);
    const parameter = parameters.get(this);
    return parameter === undefined ? url : `${url}${url.includes('?') ? '&' : '?'}${parameter}`;
  };
  Object.defineProperty(RedrawableLayer.prototype, urlMethodName, { value: getFreshUrl });
  return RedrawableLayer;
}
