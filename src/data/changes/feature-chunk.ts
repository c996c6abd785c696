import type { Feature, Geometry, Properties } from '../../geo';

/** A part of a feature: the unit of every creation and update. */
export class FeatureChunk {
  constructor(
    private readonly geometry: Geometry | null,
    private readonly properties?: Properties,
  ) {}

  /** Null when it stays as it is. */
  getGeometry(): Geometry | null {
    return this.geometry;
  }

  /** Those that change; null removes one. */
  getProperties(): Properties | undefined {
    return this.properties;
  }
}

/** A whole feature serves as well. */
export type Chunk = Pick<FeatureChunk, 'getGeometry' | 'getProperties'>;

/** The feature with the chunk laid over it; a null stays a value here. */
export const withChunk = (feature: Feature, chunk: Chunk, id = feature.getId()): Feature =>
  feature.copyWith(
    chunk.getGeometry() ?? feature.getGeometry(),
    { ...feature.getProperties(), ...chunk.getProperties() },
    id,
  );
