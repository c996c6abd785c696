export type * from './feature-info-helper-data';
export type { FeaturePredicate, FeaturesProvider, FeatureWithMetadata } from './features/features-provider';
export * from './gestures';
export type * from './map-adapter';
export { MapModeDetector } from './map-mode-detector';
export {
  type MapContext,
  type MapCreators,
  type MapMode,
  SwitchingMapAdapter,
} from './switching-map-adapter';
