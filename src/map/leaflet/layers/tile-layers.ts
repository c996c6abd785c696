import L from 'leaflet';
import type { BoundingBoxConverter, Box, CRSManager } from '../../../geo';
import { InvalidArgument, type PlainObject } from '../../../kernel/checks';
import type { LayerCreator } from '../../legend-display';
import { Map2DRedrawableMixin } from './redrawable';
import { checkHasOneEntry, getOnlySource } from './sources';

/** Layers whose addresses stand in the configuration: tiles by a template, and single images. */

const TemplateTileLayer = Map2DRedrawableMixin(L.TileLayer, 'getTileUrl');

export const createOsmLayer: LayerCreator<L.Layer> = async (cluster) => {
  checkHasOneEntry(cluster);
  const { url, subdomains } = cluster.service!;
  const options = { subdomains: subdomains as string[], minZoom: 0, maxZoom: 19, opacity: cluster.opacity };
  return { displayed: true, layer: new TemplateTileLayer(url!, options), type: 'osm' };
};

/** The settings of the service and the name of the layer fill the places of the configured address. */
export const createHereLayer: LayerCreator<L.Layer> = async (cluster) => {
  checkHasOneEntry(cluster);
  const layerName = await (await getOnlySource(cluster)).getLayerName();
  const { url, tileFormat: format, tileSize: size, tileType: type, ...settings } = cluster.service!;
  const places = { ...settings, format, size, type, layerName };
  const options = { ...places, minZoom: 0, maxZoom: 20, opacity: cluster.opacity };
  return { displayed: true, layer: new TemplateTileLayer(url!, options), type: 'here' };
};

const checkIsText = (name: string, value: unknown): void => {
  if (typeof value !== 'string')
    throw new InvalidArgument(`${name} must be provided and must be a string value`);
};

interface ImageInputs {
  readonly crsManager: Pick<CRSManager, 'getCRS'>;
  readonly boundingBoxConverter: Pick<BoundingBoxConverter, 'convert'>;
}

/** One image file over the ground that its service names. */
export const simpleImageLayerCreator =
  ({ crsManager, boundingBoxConverter }: ImageInputs): LayerCreator<L.Layer> =>
  async (cluster) => {
    checkHasOneEntry(cluster, 'ArgumentError: The cluster contains more than one lengend entry');
    await getOnlySource(cluster);
    const { url, crs, boundingBox } = cluster.service as PlainObject;
    checkIsText('url', url);
    checkIsText('crs', crs);
    if (!Array.isArray(boundingBox))
      throw new InvalidArgument('boundingBox must be provided and must be an array');
    const [west, south, east, north] = await boundingBoxConverter.convert(
      boundingBox as unknown as Box,
      crsManager.getCRS(crs as string),
      crsManager.getCRS({ base: 'EPSG:4326', fixedAxes: 'enu' }),
    );
    const bounds = L.latLngBounds([south, west], [north, east]);
    // Among the tiles, so that the legend's order holds for it, too.
    const options = { opacity: cluster.opacity, pane: 'tilePane' };
    return { displayed: true, layer: L.imageOverlay(url as string, bounds, options), type: 'simpleImage' };
  };
