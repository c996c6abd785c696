/*
 * Makes geometries by the name of their type, and copies geometries, features and collections with
 * some parts replaced. A builder takes its starting values from an existing model, its setters
 * replace them, and getModel makes a new model, so the source stays as it was. Copies of single
 * geometries go through the factory for types with coordinates, and the dimension helper uses the
 * other factory to rebuild what it has cut or padded. The setters check nothing; bad values come
 * to light in getModel at the earliest.
 */
import {
  checkIfFactoryIsValid,
  checkIfIsFiniteNumber,
  checkIfIsObjectWithMethods,
  InvalidArgument,
  isObject,
} from '../kernel/checks';
import {
  AsyncFactory,
  Factory,
  type FactoryPattern,
  SkipFirstArgumentNewModelCreator,
} from '../kernel/factories';
import type { Position } from './axes';
import { mapPositions, type Structure } from './coordinates';
import type { CrsBase } from './crs';
import type { CrsRequest } from './crs-manager';
import {
  type Feature,
  FeatureCollection,
  type FeatureId,
  type FeatureOrigin,
  MetadataDecoratedFeature,
  type Properties,
} from './feature';
import {
  type CoordinatesOf,
  type CoordsType,
  EmptyGeometry,
  type Geometry,
  GeometryCollection,
  geometryKinds,
  Point,
} from './geometry';

/** A geometry that has coordinates, the empty one included. */
export interface CoordsGeometry extends Geometry {
  getCoords(): Structure;
}

/** Makes a geometry of a type known by name. */
export interface GeometryFactory {
  /**
   * With a literal type name the compiler checks the shape of the coordinates. The overload below
   * serves names known only at run time, where that check falls away.
   */
  create<T extends CoordsType>(stub: { type: T }, crs: CrsBase, coordinates: CoordinatesOf[T]): Geometry;
  create(stub: { type: string }, crs: CrsBase, coordinates: Structure): Geometry;
}

/**
 * Built from the table of kinds, so a kind added there reaches both factories. The stub serves to
 * find the row and is then skipped: constructors get the CRS and the coordinates.
 */
const rows: readonly FactoryPattern<Geometry>[] = Object.entries(geometryKinds).map(([type, Kind]) => ({
  pattern: [{ type }],
  creator: SkipFirstArgumentNewModelCreator<Geometry>(Kind),
}));

/**
 * "PointZ" makes an ordinary Point, whose third coordinate is the height. There is no wildcard
 * row, so an unknown name throws.
 */
export const geometryFactory: GeometryFactory = new Factory<Geometry>([
  ...rows,
  { pattern: [{ type: 'PointZ' }], creator: SkipFirstArgumentNewModelCreator<Geometry>(Point) },
]);

/** For every type that a geometry with coordinates can have, the empty one included. */
export const coordsGeometryFactory: GeometryFactory = new Factory<Geometry>([
  ...rows,
  { pattern: [{ type: 'Empty' }], creator: () => EmptyGeometry },
]);

/**
 * Has to run before the first getter is called on the seed; otherwise a missing model would end in
 * a TypeError without the builder's message.
 */
function checkSeed(seed: unknown, message: string): void {
  if (!isObject(seed)) throw new InvalidArgument(message);
}

/** Copies a geometry with other coordinates. The CRS is always given anew, with them. */
export class GeometryModelBuilder {
  /**
   * Has no setter: new coordinates need the nesting that the source's type asks for.
   */
  private readonly type: string;
  private coordinates: Structure;
  /**
   * Stays undefined until setCRS is called, even though the source geometry may have a CRS.
   */
  private crs: CrsBase | undefined;

  constructor(geometryModel: CoordsGeometry) {
    checkSeed(geometryModel, 'Invalid geometryModel provided.');
    this.type = geometryModel.getType();
    this.coordinates = geometryModel.getCoords();
  }

  setCoordinates(coordinates: Structure): void {
    this.coordinates = coordinates;
  }

  setCRS(crs: CrsBase): void {
    this.crs = crs;
  }

  /**
   * The cast lets a CRS that was not set through to the geometry's constructor, where a Point
   * throws "CRS not provided". A copy of the empty geometry needs none, because its creator
   * ignores both arguments.
   */
  getModel(): Geometry {
    return coordsGeometryFactory.create({ type: this.type }, this.crs as CrsBase, this.coordinates);
  }
}

/**
 * Takes no CRS, unlike the builder above: the geometries of the collection are passed on as they
 * are, and setGeometries replaces the whole list.
 */
export class GeometryCollectionModelBuilder {
  private geometries: readonly Geometry[];

  constructor(geometryModel: GeometryCollection) {
    checkSeed(geometryModel, 'Invalid geometryModel provided.');
    this.geometries = geometryModel.getGeometries();
  }

  setGeometries(geometries: readonly Geometry[]): void {
    this.geometries = geometries;
  }

  getModel(): GeometryCollection {
    return new GeometryCollection(this.geometries);
  }
}

/**
 * Holds the three replaceable parts and hands them to the source's own copyWith, so the source
 * decides how the copy is made.
 */
export class FeatureModelBuilder {
  private geometry: Geometry;
  private properties: Properties | null;
  private id: FeatureId;

  constructor(private readonly featureModel: Feature) {
    checkSeed(featureModel, 'Invalid featureModel provided');
    this.geometry = featureModel.getGeometry();
    this.properties = featureModel.getProperties();
    this.id = featureModel.getId();
  }

  setId(id: FeatureId): void {
    this.id = id;
  }

  setGeometry(geometry: Geometry): void {
    this.geometry = geometry;
  }

  /**
   * Null is a value here and not a request to keep the old properties: it replaces them.
   */
  setProperties(properties: Properties | null): void {
    this.properties = properties;
  }

  getModel(): Feature {
    return this.featureModel.copyWith(this.geometry, this.properties, this.id);
  }
}

/**
 * Collects the origin of a feature step by step. The feature itself is passed on unchanged and
 * wrapped.
 */
export class MetadataDecoratedFeatureModelBuilder {
  private metadata: Partial<FeatureOrigin>;

  constructor(
    private readonly feature: Feature,
    metadata?: Partial<FeatureOrigin>,
  ) {
    if (!isObject(feature)) throw new InvalidArgument('feature must be provided');
    // Missing metadata is no error, as the setters can still supply both parts.
    this.metadata = isObject(metadata) ? metadata : {};
  }

  setLayerId(layerId: string): void {
    // A new object each time, so that the metadata handed to the constructor is not changed for
    // its owner.
    this.metadata = { ...this.metadata, layerId };
  }

  setServiceType(serviceType: string): void {
    this.metadata = { ...this.metadata, serviceType };
  }

  /** Fails while the layer or the kind of service is not known. */
  getModel(): MetadataDecoratedFeature {
    return new MetadataDecoratedFeature(this.feature, this.metadata as FeatureOrigin);
  }
}

/**
 * Starts with the source's features; setFeatures replaces the list and doesn't add to it.
 */
export class FeatureCollectionModelBuilder {
  private features: readonly Feature[];

  constructor(featureCollectionModel: FeatureCollection) {
    checkSeed(featureCollectionModel, 'Invalid featureCollectionModel provided.');
    this.features = featureCollectionModel.getFeatures();
  }

  setFeatures(features: readonly Feature[]): void {
    this.features = features;
  }

  getModel(): FeatureCollection {
    return new FeatureCollection(this.features);
  }
}

/** A configured position: a CRS value, or the code of one, and at least two numbers in its axis order. */
export interface GeoPosition {
  readonly type?: 'point';
  readonly crs?: CrsBase | Promise<CrsBase> | undefined;
  readonly crsCode?: CrsRequest | undefined;
  readonly coords: readonly number[];
}

/**
 * Asks for the one method that is needed, so a plain object with getCRS will do in place of a
 * whole manager.
 */
interface CrsSource {
  getCRS(request: CrsRequest): Promise<CrsBase>;
}

/** Answers the creator of points from configured positions. Heights are dropped. */
export const PointCreator =
  (crsManager: CrsSource) =>
  async ({ crs, crsCode, coords }: GeoPosition): Promise<Point> =>
    new Point(await (crs ?? crsManager.getCRS(crsCode as CrsRequest)), [coords[0]!, coords[1]!]);

/**
 * The name has to be written "point", in lower case: "Point" finds no match here, and create
 * throws before any promise exists.
 */
export const createAsyncGeometryFactory = (crsManager: CrsSource): AsyncFactory<Point> =>
  new AsyncFactory<Point>([{ pattern: [{ type: 'point' }], creator: PointCreator(crsManager) }]);

/** Finds and changes the number of values per position. */
export class GeometryDimensionHelper {
  constructor(private readonly factory: GeometryFactory) {
    checkIfFactoryIsValid('geometryFactory', factory);
  }

  /**
   * Follows the first element down until it is no longer an array: [[1, 2, 3], [4, 5, 6]] leads to
   * [1, 2, 3] and answers 3. Later positions are not looked at, so the first one speaks for all.
   * An empty list ends the loop at once and answers 0.
   */
  readonly detectGeometryDimension = (geometry: CoordsGeometry): number => {
    checkIfIsObjectWithMethods('geometry', geometry, ['getCoords']);
    let level: Structure = geometry.getCoords();
    while (Array.isArray(level[0])) level = level[0];
    return level.length;
  };

  /** Cuts longer positions, and pads shorter ones with zeros. */
  readonly fixGeometryCoordinatesDimension = (geometry: CoordsGeometry, dimension: number): Geometry => {
    checkIfIsObjectWithMethods('geometry', geometry, ['getCoords', 'getCRS']);
    checkIfIsFiniteNumber('dimension', dimension);
    // With dimension 2, [1, 2, 3] becomes [1, 2]; with dimension 3, [4, 5] becomes [4, 5, 0]. A
    // height of null turns into 0 as well.
    const fit = (position: Position): Position =>
      Array.from({ length: dimension }, (_, index) => position[index] ?? 0) as unknown as Position;
    const coordinates = mapPositions(geometry.getCoords(), fit);
    // Type and CRS come from the original, so only the length of the positions changes.
    return this.factory.create({ type: geometry.getType() }, geometry.getCRS(), coordinates);
  };
}

/**
 * One instance can serve everyone, as it holds nothing but the factory. Its functions are bound to
 * it and keep working when taken out by destructuring.
 */
export const geometryDimensionHelper = new GeometryDimensionHelper(geometryFactory);
