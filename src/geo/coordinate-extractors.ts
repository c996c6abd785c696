/*
 * Flattens geo data into a plain list of lines and later pours converted lines back into a copy of
 * the same shape. The lines carry no address: their order is the sole link between taking out and
 * putting back, so both directions must walk the structure identically. One extractor handles the
 * program's own models, the other the features of the vector reader. Both write their work as
 * generators, which leaves it to the caller to run them at once or in turns.
 */
import { mapInSteps, type Steps } from '../kernel/turns';
import {
  type CoordsGeometry,
  FeatureCollectionModelBuilder,
  FeatureModelBuilder,
  GeometryCollectionModelBuilder,
  GeometryModelBuilder,
} from './builders';
import { type Line, linesOf, mapLines, type Structure } from './coordinates';
import type { CrsBase } from './crs';
import { Feature, FeatureCollection, WrappedGeoData } from './feature';
import { type GeoData, type Geometry, GeometryCollection } from './geometry';

/** Takes all coordinates out of one piece of geo data, and puts others into a copy of it. */
export interface GeometryExtractor {
  /** All positions, line by line, in document order. */
  extractCoords(): Steps<Line[]>;
  /** The same structure in another CRS, with these lines in the same order. */
  packCoords(targetCrs: CrsBase, lines: readonly Line[]): Steps<GeoData>;
}

type Internal = Geometry | Feature | FeatureCollection;

/**
 * Walks depth first, features before their geometries and collections before their members. The
 * rebuilding below branches in the same order; a change to one walk without the other would give
 * shapes each other's coordinates.
 */
export function linesOfItem(item: Internal): Line[] {
  if (item instanceof FeatureCollection) return item.getFeatures().flatMap(linesOfItem);
  if (item instanceof Feature) return linesOfItem(item.getGeometry());
  if (item instanceof GeometryCollection) return item.getGeometries().flatMap(linesOfItem);
  return linesOf((item as CoordsGeometry).getCoords());
}

/**
 * The builder starts from the old collection, so what it copies from there is kept and just the
 * features are replaced.
 */
function withFeatures(collection: FeatureCollection, features: readonly Feature[]): FeatureCollection {
  const builder = new FeatureCollectionModelBuilder(collection);
  builder.setFeatures(features);
  return builder.getModel();
}

/**
 * This signature promises the caller the kind of item that was passed in, so a mapped list of
 * features stays a list of features without casts.
 */
function rebuild<I extends Internal>(item: I, crs: CrsBase, next: () => Line): I;
function rebuild(item: Internal, crs: CrsBase, next: () => Line): Internal {
  if (item instanceof FeatureCollection) {
    return withFeatures(
      item,
      item.getFeatures().map((feature) => rebuild(feature, crs, next)),
    );
  }
  if (item instanceof Feature) {
    const builder = new FeatureModelBuilder(item);
    builder.setGeometry(rebuild(item.getGeometry(), crs, next));
    return builder.getModel();
  }
  // A collection gets no CRS of its own here; the target reaches it through its members, which are
  // rebuilt one by one.
  if (item instanceof GeometryCollection) {
    const builder = new GeometryCollectionModelBuilder(item);
    builder.setGeometries(item.getGeometries().map((geometry) => rebuild(geometry, crs, next)));
    return builder.getModel();
  }
  const builder = new GeometryModelBuilder(item as CoordsGeometry);
  // The old line handed over by mapLines is ignored, because next takes no argument and simply
  // gives the following converted line. An empty part, such as a polygon without rings, asks for
  // no line here and yielded none when the lines were taken out, so the count still agrees.
  builder.setCoordinates(mapLines((item as CoordsGeometry).getCoords(), next));
  builder.setCRS(crs);
  return builder.getModel();
}

class InternalGeometryExtractor implements GeometryExtractor {
  private readonly items: readonly Internal[];

  /**
   * A collection is split into its features so that work can pause between them. A lone feature or
   * geometry becomes a list of one.
   */
  constructor(private readonly data: Internal | WrappedGeoData<readonly Internal[]>) {
    if (data instanceof WrappedGeoData) this.items = data.getValue();
    else this.items = data instanceof FeatureCollection ? data.getFeatures() : [data];
  }

  *extractCoords(): Steps<Line[]> {
    // Each item answers a list of lines, so one level of flattening gives a single list of lines
    // and leaves the positions inside them grouped.
    return (yield* mapInSteps(this.items, linesOfItem)).flat();
  }

  *packCoords(targetCrs: CrsBase, lines: readonly Line[]): Steps<GeoData> {
    const next = takeInOrder(lines);
    const rebuilt = yield* mapInSteps(this.items, (item) => rebuild(item, targetCrs, next));
    const { data } = this;
    // The wrapper is made anew because it carries the CRS itself, while its format stays that of
    // the source.
    if (data instanceof WrappedGeoData) return new WrappedGeoData(targetCrs, rebuilt, data.getFormat());
    // Data that is neither wrapped nor a collection was stored as a list of one, so its rebuilt
    // form is the first element.
    return data instanceof FeatureCollection ? withFeatures(data, rebuilt as Feature[]) : rebuilt[0]!;
  }
}

/**
 * The counter lives in the closure and moves on with each call, so one function must serve a whole
 * packing run. Asking for more lines than there are gives undefined, despite the type.
 */
function takeInOrder(lines: readonly Line[]): () => Line {
  let index = 0;
  return () => lines[index++]!;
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

/**
 * Collections may be nested, so this descends until it reaches geometries that have coordinates of
 * their own.
 */
const readerLeaves = (geometry: ReaderGeometry): readonly ReaderGeometry[] =>
  geometry.getType() === 'GeometryCollection' ? geometry.getGeometries().flatMap(readerLeaves) : [geometry];

class ReaderFeatureGeometryExtractor implements GeometryExtractor {
  private readonly features: readonly ReaderFeature[];

  constructor(data: WrappedGeoData<ReaderFeature | readonly ReaderFeature[]>) {
    // Wrapping and then flattening once accepts both forms: a single feature becomes a list of
    // one, and a list stays as it is.
    this.features = [data.getValue()].flat() as ReaderFeature[];
  }

  *extractCoords(): Steps<Line[]> {
    const leaves = this.features.flatMap((feature) => readerLeaves(feature.getGeometry()));
    return (yield* mapInSteps(leaves, (geometry) => linesOf(geometry.getCoordinates()))).flat();
  }

  *packCoords(targetCrs: CrsBase, lines: readonly Line[]): Steps<GeoData> {
    const next = takeInOrder(lines);
    // Setting coordinates changes a reader geometry in place, so the work is done on clones and
    // the caller's features keep their old positions.
    const clones = this.features.map((feature) => feature.clone());
    for (const geometry of clones.flatMap((feature) => readerLeaves(feature.getGeometry()))) {
      geometry.setCoordinates(mapLines(geometry.getCoordinates(), next));
      // Pausing after a whole geometry means that no geometry is left half converted while other
      // work runs.
      yield;
    }
    return new WrappedGeoData(targetCrs, clones, 'readerFeatures');
  }
}

/** The formats in which geo data can be transformed. */
export const coordinateExtractors: Readonly<Record<string, (data: never) => GeometryExtractor>> = {
  internal: (data) => new InternalGeometryExtractor(data),
  readerFeatures: (data) => new ReaderFeatureGeometryExtractor(data),
};
