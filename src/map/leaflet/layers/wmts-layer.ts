import type L from 'leaflet';
import { pathSegment } from '../../../kernel/http';
import type { LayerRecord } from '../../../services';
import type { LayerCreator } from '../../display/legend-display';
import type { PictureLayerOptions } from './picture-layer';
import { Map2DRedrawableMixin } from './redrawable';
import type { Tile } from './tile-grid';
import {
  describeTiledLayer,
  type TileMatrixInputs,
  TileMatrixLayer,
  type TileMatrixSet,
} from './tile-matrix-layer';
import { withParameters } from './with-parameters';

interface WmtsSource {
  /** May have the place "{s}" for one of the subdomains. */
  readonly url: string;
  readonly subdomains: readonly string[];
  /** For a service that names its tiles by paths. */
  readonly template: string | undefined;
  readonly layer: string;
  readonly style: string;
  readonly format: string;
}

const placeholder = /\{(\w+)\}/g;
/** What a template can be filled with. Further dimensions, such as a time, have defaults only in a query. */
const places = ['layer', 'style', 'tilematrixset', 'tilematrix', 'tilerow', 'tilecol'] as const;
type Place = (typeof places)[number];

/** The tiles of a web map tile service, version 1.0.0. */
class Map2DWmtsLayer extends TileMatrixLayer {
  constructor(
    private readonly source: WmtsSource,
    set: TileMatrixSet,
    options: PictureLayerOptions,
  ) {
    super(set, options);
  }

  override getTileUrl({ matrix, column, row }: Tile): string {
    const { url, subdomains, template, layer, style, format } = this.source;
    const values: Record<Place, string> = {
      layer,
      style,
      tilematrixset: this.set.id,
      tilematrix: matrix.identifier,
      tilerow: String(row),
      tilecol: String(column),
    };
    if (template !== undefined) {
      return template.replace(placeholder, (_, name: string) =>
        pathSegment(values[name.toLowerCase() as Place]),
      );
    }
    const address = url.replace('{s}', subdomains[(column + row) % subdomains.length] ?? '');
    return withParameters(address, {
      service: 'WMTS',
      request: 'GetTile',
      version: '1.0.0',
      format,
      ...values,
    });
  }
}

const WmtsLayer = Map2DRedrawableMixin(Map2DWmtsLayer, 'getTileUrl');

export const wmtsLayerCreator =
  (inputs: TileMatrixInputs): LayerCreator<L.Layer> =>
  async (cluster) => {
    const { set, layerInfo, name } = await describeTiledLayer<LayerRecord>(cluster, inputs);
    const subdomains = [...(cluster.service!.subdomains ?? [])];
    const format = chooseFormat(cluster.style.image.format as string, layerInfo);
    const source = {
      url: cluster.service!.url!,
      subdomains,
      // Whoever lists subdomains in the configuration wants them used.
      template: subdomains.length > 1 ? undefined : findTemplate(layerInfo, format),
      layer: name,
      style: layerInfo.styles?.[0] || 'default',
      format,
    };
    const layer = new WmtsLayer(source, set, { minZoom: 0, maxZoom: 26, opacity: cluster.opacity });
    return { displayed: true, layer, type: 'wmts' };
  };

/** Tiles are made beforehand: a format that the layer does not list would only be refused. */
const chooseFormat = (wanted: string, { formats }: LayerRecord): string =>
  formats?.includes(wanted) === false ? (formats[0] ?? wanted) : wanted;

const canBeFilled = (template: string): boolean =>
  [...template.matchAll(placeholder)].every(([, name]) => places.includes(name!.toLowerCase() as Place));

const findTemplate = ({ resources }: LayerRecord, wanted: string): string | undefined =>
  resources?.find(
    ({ resourceType, format, template }) =>
      resourceType === 'tile' && format === wanted && canBeFilled(template),
  )?.template;
