import L from 'leaflet';
import type { LatLng, Wgs84Box } from '../../geo';

/** Places as the widget takes and gives them. */

export const toWidgetLatLng = ({ latitude, longitude }: LatLng): L.LatLng => L.latLng(latitude, longitude);

export const fromWidgetLatLng = ({ lat, lng }: L.LatLng): LatLng => ({ latitude: lat, longitude: lng });

/**
 * A box to fit the view to. The widget would measure it from north-west to south-east, which is another length where
 * north is not up: only the two given corners are those of the box on the map.
 */
export function toWidgetBounds({ south, west, north, east }: Wgs84Box): L.LatLngBounds {
  const bounds = L.latLngBounds([south, west], [north, east]);
  return Object.assign(bounds, { getNorthWest: bounds.getSouthWest, getSouthEast: bounds.getNorthEast });
}
