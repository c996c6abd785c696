import L from 'leaflet';
import type { LatLng, Wgs84Box } from '../../geo';

/** Places as the widget takes and gives them. */

export const toWidgetLatLng = ({ latitude, longitude }: LatLng): L.LatLng => L.latLng(latitude, longitude);

export const fromWidgetLatLng = ({ lat, lng }: L.LatLng): LatLng => ({ latitude: lat, longitude: lng });

export const toWidgetBounds = ({ south, west, north, east }: Wgs84Box): L.LatLngBounds =>
  L.latLngBounds([south, west], [north, east]);
