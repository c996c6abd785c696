import type L from 'leaflet';
import { PictureLoader } from './picture-loader';
import { Map2DRedrawableMixin } from './redrawable';

// biome-ignore lint/suspicious/noExplicitAny: a mix-in takes whatever its class takes.
type TileLayerClass = new (...args: any[]) => L.TileLayer;

/** One of the widget's tile layers, with tiles that come again when they have failed, and anew on a reload. */
export function tileLayerOf<C extends TileLayerClass>(WidgetLayer: C): C {
  class TileLayer extends WidgetLayer {
    private readonly loader = new PictureLoader(this);

    // biome-ignore lint/suspicious/noExplicitAny: see above.
    constructor(...args: any[]) {
      super(...args);
      this.on('tileunload tileabort', (event) => this.loader.drop((event as L.TileEvent).tile));
    }

    getMap(): L.Map {
      return this._map;
    }

    protected override createTile(coords: L.Coords, done: L.DoneCallback): HTMLElement {
      const image = document.createElement('img');
      image.alt = '';
      let address: string | undefined;
      this.loader.load(
        image,
        // The widget writes addresses for the level at which it stands, which a later attempt may have left.
        () => (address ??= this.getTileUrl(coords)),
        (state) => done(state === 'shown' ? undefined : new Error('The tile has failed'), image),
      );
      return image;
    }
  }
  return Map2DRedrawableMixin(TileLayer, 'getTileUrl');
}
