import L from 'leaflet';
import type { PlainObject } from '../../../kernel/checks';
import type { LayerCreator } from '../../display/legend-display';
import { checkHasOneEntry, getOnlySource } from './sources';
import { tileLayerOf } from './tile-layer';

/** Layers whose addresses stand in the configuration as a template. */

const TemplateTileLayer = tileLayerOf(L.TileLayer);

export const createOsmLayer: LayerCreator<L.Layer> = async (cluster) => {
  checkHasOneEntry(cluster);
  const { url, subdomains = [] } = cluster.service!;
  const options = { subdomains, minZoom: 0, maxZoom: 19, opacity: cluster.opacity };
  return { displayed: true, layer: new TemplateTileLayer(url!, options), type: 'osm' };
};

/** The settings of the service and the name of the layer fill the places of the configured address. */
export const createHereLayer: LayerCreator<L.Layer> = async (cluster) => {
  checkHasOneEntry(cluster);
  const layerName = await (await getOnlySource(cluster)).getLayerName();
  const { url, tileFormat: format, tileSize: size, tileType: type, ...settings } = cluster.service!;
  const places: PlainObject = { ...settings, format, size, type, layerName };
  const options = { ...places, minZoom: 0, maxZoom: 20, opacity: cluster.opacity };
  return { displayed: true, layer: new TemplateTileLayer(url!, options), type: 'here' };
};
