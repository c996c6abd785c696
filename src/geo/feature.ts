import { hasMethod, InvalidArgument, isAbsent } from '../kernel/checks';
import type { CrsBase } from './crs';
import { EmptyGeometry, GeoData, type Geometry } from './geometry';
import { GeometryHelper } from './geometry-helper';

export type Properties = Record<string, unknown>;
export type FeatureId = string | number | null | undefined;

/** An immutable feature. A feature without a place has the `EmptyGeometry`. */
export class Feature extends GeoData {
  private readonly properties: Properties;
  private readonly id: string | null;

  constructor(
    private readonly geometry: Geometry,
    properties?: Properties | null,
    id?: FeatureId,
  ) {
    super();
    this.properties = properties ?? {};
    if (!GeometryHelper.isValidFeature(geometry, this.properties, id)) {
      throw new Error('InvalidParameter: Feature is invalid');
    }
    this.id = isAbsent(id) ? null : String(id);
  }

  getGeometry(): Geometry {
    return this.geometry;
  }

  getProperties(): Properties {
    return this.properties;
  }

  getId(): string | null {
    return this.id;
  }

  getCRS(): CrsBase {
    return this.geometry.getCRS();
  }

  /** The feature with other contents. Kinds that know more about themselves keep it. */
  copyWith(geometry: Geometry, properties?: Properties | null, id?: FeatureId): Feature {
    return new Feature(geometry, properties, id);
  }

  getFormat(): 'internal' {
    return 'internal';
  }

  getValue(): this {
    return this;
  }

  getType(): 'Feature' {
    return 'Feature';
  }
}

/** At least one feature. Its CRS is that of the first one that has a place. */
export class FeatureCollection extends GeoData {
  constructor(private readonly features: readonly Feature[]) {
    super();
    if (!GeometryHelper.isValidFeatureCollection(features)) {
      throw new Error('InvalidParameter: FeatureCollection is invalid');
    }
  }

  getFeatures(): readonly Feature[] {
    return this.features;
  }

  getCRS(): CrsBase {
    const located = this.features.find((feature) => feature.getGeometry() !== EmptyGeometry);
    return (located ?? this.features[0]!).getCRS();
  }

  getFormat(): 'internal' {
    return 'internal';
  }

  getValue(): this {
    return this;
  }

  getType(): 'FeatureCollection' {
    return 'FeatureCollection';
  }
}

/** Data of any format, a list of features for instance, together with its CRS. */
export class WrappedGeoData<V = unknown> extends GeoData {
  constructor(
    private readonly crs: CrsBase,
    private readonly value: V,
    private readonly format: string,
  ) {
    super();
  }

  getCRS(): CrsBase {
    return this.crs;
  }

  getValue(): V {
    return this.value;
  }

  getFormat(): string {
    return this.format;
  }
}

/** Where a feature comes from: its result template is chosen by these. */
export interface FeatureOrigin {
  /** The title of the layer or feature type. */
  readonly layerId: string;
  readonly serviceType: string;
  readonly [further: string]: unknown;
}

const isNonEmptyText = (value: unknown): boolean => typeof value === 'string' && value !== '';

/** A feature that knows which layer it was read from, and whose copies know it too. */
export class MetadataDecoratedFeature extends Feature {
  constructor(
    feature: Feature,
    private readonly metadata: FeatureOrigin,
    id?: FeatureId,
  ) {
    if (!['getGeometry', 'getProperties', 'getId'].every((method) => hasMethod(feature, method))) {
      throw new InvalidArgument('feature must be provided and must be valid');
    }
    if (!isNonEmptyText(metadata?.layerId) || !isNonEmptyText(metadata.serviceType)) {
      throw new InvalidArgument('metadata must be provided and must be valid');
    }
    super(feature.getGeometry(), feature.getProperties(), id ?? feature.getId());
  }

  getLayerId(): string {
    return this.metadata.layerId;
  }

  getServiceType(): string {
    return this.metadata.serviceType;
  }

  getMetadata(): FeatureOrigin {
    return this.metadata;
  }

  override copyWith(geometry: Geometry, properties?: Properties | null, id?: FeatureId): Feature {
    return new MetadataDecoratedFeature(super.copyWith(geometry, properties, id), this.metadata);
  }
}
