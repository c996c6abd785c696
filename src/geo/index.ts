export * from './axes';
export * from './crs';
export * from './feature';
export * from './geometry';
export { GeometryHelper } from './geometry-helper';
