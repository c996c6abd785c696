export { escapeXml, parseXml, throwIfException } from '../../kernel/xml';
export * from './feature-info';
export * from './geojson';
export * from './gml';
export * from './plain-records';
export * from './repository';
export { readWkt, writeWkt } from './wkt';
