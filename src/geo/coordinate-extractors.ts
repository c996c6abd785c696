import type { Position } from './axes';
import {
  type CoordsGeometry,
  FeatureCollectionModelBuilder,
  FeatureModelBuilder,
  GeometryCollectionModelBuilder,
  GeometryModelBuilder,
} from './builders';
import { forEachPosition, mapPositions, type Structure } from './coordinates';
import type { CrsBase } from './crs';
import { Feature, FeatureCollection, WrappedGeoData } from './feature';
import { type GeoData, type Geometry, GeometryCollection } from './geometry';

/** Takes all positions out of one piece of geo data, and puts others into a copy of it. */
export interface GeometryExtractor {
  /** All positions in document order. */
  extractCoords(): Position[];
  /** The same structure in another CRS, with these positions in the same order. */
  packCoords(targetCrs: CrsBase, positions: readonly Position[]): GeoData;
}

type Internal = Geometry | Feature | FeatureCollection;

function forEachCoords(item: Internal, visit: (coordinates: Structure) => void): void {
  if (item instanceof FeatureCollection) for (const each of item.getFeatures()) forEachCoords(each, visit);
  else if (item instanceof Feature) forEachCoords(item.getGeometry(), visit);
  else if (item instanceof GeometryCollection) {
    for (const each of item.getGeometries()) forEachCoords(each, visit);
  } else visit((item as CoordsGeometry).getCoords());
}

function rebuild<I extends Internal>(item: I, crs: CrsBase, next: () => Position): I;
function rebuild(item: Internal, crs: CrsBase, next: () => Position): Internal {
  if (item instanceof FeatureCollection) {
    const builder = new FeatureCollectionModelBuilder(item);
    builder.setFeatures(item.getFeatures().map((feature) => rebuild(feature, crs, next)));
    return builder.getModel();
  }
  if (item instanceof Feature) {
    const builder = new FeatureModelBuilder(item);
    builder.setGeometry(rebuild(item.getGeometry(), crs, next));
    return builder.getModel();
  }
  if (item instanceof GeometryCollection) {
    const builder = new GeometryCollectionModelBuilder(item);
    builder.setGeometries(item.getGeometries().map((geometry) => rebuild(geometry, crs, next)));
    return builder.getModel();
  }
  const builder = new GeometryModelBuilder(item as CoordsGeometry);
  builder.setCoordinates(mapPositions((item as CoordsGeometry).getCoords(), next));
  builder.setCRS(crs);
  return builder.getModel();
}

class InternalGeometryExtractor implements GeometryExtractor {
  private readonly items: readonly Internal[];

  constructor(private readonly data: Internal | WrappedGeoData<readonly Internal[]>) {
    this.items = data instanceof WrappedGeoData ? data.getValue() : [data];
  }

  extractCoords(): Position[] {
    const found: Position[] = [];
    for (const item of this.items) {
      forEachCoords(item, (coordinates) => forEachPosition(coordinates, (position) => found.push(position)));
    }
    return found;
  }

  packCoords(targetCrs: CrsBase, positions: readonly Position[]): GeoData {
    const next = takeInOrder(positions);
    const rebuilt = this.items.map((item) => rebuild(item, targetCrs, next));
    return this.data instanceof WrappedGeoData
      ? new WrappedGeoData(targetCrs, rebuilt, this.data.getFormat())
      : rebuilt[0]!;
  }
}

function takeInOrder(positions: readonly Position[]): () => Position {
  let index = 0;
  return () => positions[index++]!;
}

/** Features of the platform's vector reader, which change in place. */
export interface ReaderFeature {
  getGeometry(): ReaderGeometry;
  clone(): ReaderFeature;
}
export interface ReaderGeometry {
  getType(): string;
  getCoordinates(): Structure;
  setCoordinates(coordinates: Structure): void;
  getGeometries(): readonly ReaderGeometry[];
}

const readerLeaves = (geometry: ReaderGeometry): readonly ReaderGeometry[] =>
  geometry.getType() === 'GeometryCollection' ? geometry.getGeometries().flatMap(readerLeaves) : [geometry];

class ReaderFeatureGeometryExtractor implements GeometryExtractor {
  private readonly features: readonly ReaderFeature[];

  constructor(data: WrappedGeoData<ReaderFeature | readonly ReaderFeature[]>) {
    this.features = [data.getValue()].flat() as ReaderFeature[];
  }

  extractCoords(): Position[] {
    const found: Position[] = [];
    for (const geometry of this.features.flatMap((feature) => readerLeaves(feature.getGeometry()))) {
      forEachPosition(geometry.getCoordinates(), (position) => found.push(position));
    }
    return found;
  }

  packCoords(targetCrs: CrsBase, positions: readonly Position[]): GeoData {
    const next = takeInOrder(positions);
    const clones = this.features.map((feature) => feature.clone());
    for (const geometry of clones.flatMap((feature) => readerLeaves(feature.getGeometry()))) {
      geometry.setCoordinates(mapPositions(geometry.getCoordinates(), next));
    }
    return new WrappedGeoData(targetCrs, clones, 'readerFeatures');
  }
}

/** The formats in which geo data can be transformed. */
export const coordinateExtractors: Readonly<Record<string, (data: never) => GeometryExtractor>> = {
  internal: (data) => new InternalGeometryExtractor(data),
  readerFeatures: (data) => new ReaderFeatureGeometryExtractor(data),
};
