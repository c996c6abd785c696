import L from 'leaflet';
import { lastValueFrom, type Observable, toArray } from 'rxjs';
import type { Feature } from '../../../geo';
import { getLogger, logFailure } from '../../../kernel/logging';
import type { DatasetModelBase } from '../../../model/composed-sources';
import type { LayerCreator } from '../../legend-display';
import { GeoJsonMap2DFactory } from '../features/widget-layers';

/** Reads the first features of a search. */
export interface SearchRecordsetProvider {
  getRecordset(
    dataset: DatasetModelBase,
    format: string,
    maxFeatures: number,
    crsCode: string,
  ): Promise<{ getRecords(): Observable<Feature> }>;
}

const mostResults = 10;
const logger = getLogger('SearchLayer');
const shapes = new GeoJsonMap2DFactory<L.Layer & { toGeoJSON(): unknown }>(L as never);

/** Shows what a search has found, mostly as pins. They come when the layer is on the map already. */
export const searchLayerCreator =
  (searchRecordsetProvider: SearchRecordsetProvider): LayerCreator<L.Layer> =>
  async (cluster) => {
    const dataset = await cluster.getLegendEntries()[0]!.getDataset();
    const recordset = await searchRecordsetProvider.getRecordset(
      dataset,
      'internal',
      mostResults,
      'EPSG:4326',
    );
    const layer = L.featureGroup();
    const showResults = async (): Promise<void> => {
      for (const feature of await lastValueFrom(recordset.getRecords().pipe(toArray()))) {
        const shape = shapes.createFeatureFromInternal(feature);
        if (shape === undefined) continue;
        if (shape instanceof L.Marker) shape.setOpacity(cluster.opacity);
        layer.addLayer(shape);
      }
    };
    layer.once('add', () => {
      showResults()
        .catch(logFailure(logger, 'Reading the search results'))
        .then(() => layer.fire('load'));
    });
    return { displayed: true, layer, type: 'search' };
  };
