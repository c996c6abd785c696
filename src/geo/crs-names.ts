/**
 * The code in a name as services write it: "EPSG:4326", "urn:ogc:def:crs:EPSG::4326",
 * "http://www.opengis.net/def/crs/EPSG/0/4326" or "http://www.opengis.net/gml/srs/epsg.xml#4326".
 */
export function crsCodeOf(srsName: string): string {
  if (/crs:?84$/i.test(srsName)) return 'CRS:84';
  const [, number] = /epsg.*?(\d+)$/i.exec(srsName) ?? [];
  return number === undefined ? srsName : `EPSG:${number}`;
}
