/*
 * Serves one GeoJSON document from memory: GET returns the last text put, or the built-in
 * collection until then and after a reset.
 */
import type { Controls } from './controls';
import { plainText, type Service } from './service';

export const geoJsonFilePath = '/lighthouses.geojson';

/**
 * Coordinates are longitude first, as GeoJSON wants: [18.813, 54.6] is 18.813° east, 54.6° north.
 */
const lighthouse = (id: number, name: string, height: number, coordinates: [number, number]) => ({
  type: 'Feature',
  id,
  properties: { name, height },
  geometry: { type: 'Point', coordinates },
});

const lighthouses = {
  type: 'FeatureCollection',
  name: 'Lighthouses',
  features: [
    lighthouse(1, 'Hel', 41.5, [18.813, 54.6]),
    lighthouse(2, 'Rozewie', 32.7, [18.336, 54.83]),
    lighthouse(3, 'Świnoujście', 64.8, [14.284, 53.916]),
  ],
};

/** One file that is read and replaced whole. A reset forgets what was put. */
export function createGeoJsonFileService(controls: Controls): Service {
  let written: string | undefined;
  controls.onReset(() => {
    written = undefined;
  });
  return async ({ method, path, readText }) => {
    // Checked before the method, so a DELETE on another path gets 404, not 405.
    if (path !== '') return plainText('There is no such file', 404);
    if (method === 'GET')
      return { type: 'application/geo+json', body: written ?? JSON.stringify(lighthouses) };
    if (method !== 'PUT') return plainText('The file takes GET and PUT', 405);
    const text = await readText();
    try {
      // Only a check: the result is dropped, and a throw leaves the earlier text in place.
      JSON.parse(text);
    } catch {
      return plainText('The file must be JSON', 400);
    }
    written = text;
    return plainText('', 204);
  };
}
