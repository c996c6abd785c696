import { isAbsent } from '../kernel/checks';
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

/** Where a feature comes from. A feature that knows it is chosen its result template by these. */
export interface FeatureOrigin {
  /** The title of the layer or feature type. */
  readonly layerId: string;
  readonly serviceType: string;
  readonly [further: string]: unknown;
}

export interface MetadataDecorated {
  getLayerId(): string;
  getServiceType(): string;
  getMetadata(): FeatureOrigin;
}

/** Makes the builders of features that carry their origin. */
export interface DecoratedFeatureBuilderFactory {
  create(feature: Feature, metadata: FeatureOrigin): { getModel(): Feature & MetadataDecorated };
}
