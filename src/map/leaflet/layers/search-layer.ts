import L from 'leaflet';
import type { Subscription } from 'rxjs';
import type { SearchRecordsetProvider } from '../../../data';
import { type CrsBase, type Feature, isNearAreaOf, latLngDefinition } from '../../../geo';
import type { LayerCreator } from '../../display/legend-display';
import { GeoJsonMap2DFactory } from '../features/widget-layers';
import { tellFailure } from '../layer-status';
import type { Map2DTooltipManager } from './search-tooltips';

/** Asked of each source. Search services have limits of their own. */
const mostResults = 10;
const shapes = new GeoJsonMap2DFactory<L.Layer & { toGeoJSON(): unknown }>(L as never);

function isFarAway(shape: L.Layer, crs: CrsBase): boolean {
  const box = L.featureGroup([shape]).getBounds();
  if (!box.isValid()) return false;
  return !isNearAreaOf(crs, {
    west: box.getWest(),
    south: box.getSouth(),
    east: box.getEast(),
    north: box.getNorth(),
  });
}

/** Shows what a search finds as it arrives: points as pins, anything else as its shape. */
export const searchLayerCreator =
  (
    searchRecordsetProvider: Pick<SearchRecordsetProvider, 'getRecordset'>,
    tooltipManager?: Pick<Map2DTooltipManager, 'setTooltip'>,
  ): LayerCreator<L.Layer> =>
  async (cluster) => {
    const dataset = await cluster.getLegendEntries()[0]!.getDataset();
    const recordset = await searchRecordsetProvider.getRecordset(
      dataset,
      'internal',
      mostResults,
      latLngDefinition,
    );
    const layer = L.featureGroup();
    const show = (feature: Feature): void => {
      const shape = shapes.createFeatureFromInternal(feature);
      if (shape === undefined || isFarAway(shape, cluster.crs)) return;
      if (shape instanceof L.Marker) {
        // The list names the hits for keys and screen readers, and a pin without a pop-up must not swallow a drag.
        L.setOptions(shape, {
          opacity: cluster.opacity,
          keyboard: false,
          interactive: !!tooltipManager,
          alt: '',
        });
      }
      tooltipManager?.setTooltip(feature, shape);
      layer.addLayer(shape);
    };
    let reading: Subscription | undefined;
    let isComplete = false;
    // A map that is built anew takes the layer off and puts it on again.
    layer.on('add', () => {
      if (isComplete) return;
      layer.clearLayers();
      reading = recordset.getRecords().subscribe({
        next: show,
        error: (error) => tellFailure(layer, { error }),
        complete: () => {
          isComplete = true;
          layer.fire('load');
        },
      });
    });
    layer.on('remove', () => reading?.unsubscribe());
    return { displayed: true, layer, type: 'search' };
  };
