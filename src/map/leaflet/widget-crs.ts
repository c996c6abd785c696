import L from 'leaflet';
import 'proj4leaflet';
import type { CrsBase, MapSpaceCRS } from '../../geo';
import { getResolutionsForCRS } from '../zoom-levels';

/** The coordinate system as the widget knows it. Tiles of the web's common grid need the widget's own. */
export const createWidgetCrs = (crs: CrsBase): L.CRS =>
  crs.getCode() === 'EPSG:3857'
    ? L.CRS.EPSG3857
    : new L.Proj.CRS(crs.getCode(), (crs as MapSpaceCRS).getProj4Config(), {
        resolutions: getResolutionsForCRS(crs),
      });
