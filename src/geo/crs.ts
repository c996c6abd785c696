import { isAbsent } from '../kernel/checks';
import { Factory } from '../kernel/factories';
import { cloneObject, isEqual } from '../kernel/objects';
import type { AxisOrder } from './axes';

/** What callers ask the CRS manager for. A code text stands for a definition with that base alone. */
export interface CrsDefinition {
  readonly base: string;
  /** Forces the axis order, whatever the coordinate system has by itself. */
  readonly fixedAxes?: AxisOrder | null | undefined;
  readonly imageFileUri?: string | null | undefined;
  readonly elevationFileUri?: string | null | undefined;
  readonly extentInCrsUnits?: readonly number[] | undefined;
}

/** Degrees of WGS 84, in either order. */
export const latLngDefinition = { base: 'EPSG:4326', fixedAxes: 'neu' } as const;
export const lngLatDefinition = { base: 'EPSG:4326', fixedAxes: 'enu' } as const;

export interface Wgs84Box {
  readonly north: number;
  readonly east: number;
  readonly south: number;
  readonly west: number;
}

export interface CrsUnit {
  readonly name: string;
  readonly fromMetersRatio: number;
}

interface MapSpaceInfo {
  readonly code: string;
  readonly name: string;
  readonly wGS84BBox: Wgs84Box;
  readonly proj4Config: string;
  readonly isGeographic: boolean;
  readonly unit: CrsUnit;
}

/** A record of the configuration document's list "crses", also what CRS files and the backend answer. */
export interface CrsAsset extends MapSpaceInfo {
  readonly id?: string;
  /** Directions: 0 is north, 1 east, 2 south. */
  readonly axes: readonly { readonly direction: number; readonly label: string }[];
}

export interface ImageSpaceInfo {
  readonly code: string;
  readonly name?: string | undefined;
  readonly axes: AxisOrder;
  readonly imageFileUri: string | null;
  readonly elevationFileUri: string | null;
  readonly extentInCrsUnits?: readonly number[] | undefined;
}

/** What a CRS provider answers, and what the CRS factory makes a value of. */
export interface CrsCreationInfo<I = unknown> {
  readonly definition: {
    readonly type: 'mapCrs' | 'imageCrs';
    readonly version: string;
    readonly crsInfo: I;
  };
  readonly crsCodeDef: CrsDefinition;
}

function notImplemented(): never {
  throw new Error('NotImplemented');
}

/** A coordinate system: an immutable value, compared with `equalsTo`. */
export abstract class CrsBase {
  abstract getCode(): string;
  /** The definition for which the CRS manager answers this same value. */
  abstract getDefinition(): CrsDefinition;
  abstract getName(): string;
  abstract getAxes(): AxisOrder;
  abstract getUnit(): CrsUnit | 'pixel';
  abstract getType(): 'mapSpace' | 'imageSpace';
  abstract equalsTo(other: CrsBase | null | undefined): boolean;

  getExtentInCrsUnits(): readonly number[] | undefined {
    return notImplemented();
  }

  getWgs84BBox(): Wgs84Box {
    return notImplemented();
  }

  getIsGeographic(): boolean {
    return notImplemented();
  }
}

/** A geographic or projected coordinate system. */
export class MapSpaceCRS extends CrsBase {
  private readonly info: MapSpaceInfo & { readonly axes: AxisOrder };

  constructor({
    code,
    name,
    axes,
    wGS84BBox,
    proj4Config,
    isGeographic,
    unit,
  }: MapSpaceInfo & { axes: AxisOrder }) {
    super();
    this.info = { code, name, axes, wGS84BBox, proj4Config, isGeographic, unit };
  }

  getCode(): string {
    return this.info.code;
  }

  getDefinition(): CrsDefinition {
    return { base: this.info.code, fixedAxes: this.info.axes };
  }

  getName(): string {
    return this.info.name;
  }

  getAxes(): AxisOrder {
    return this.info.axes;
  }

  override getWgs84BBox(): Wgs84Box {
    return this.info.wGS84BBox;
  }

  /** The same system with its axes in another order. */
  withAxes(axes: AxisOrder): MapSpaceCRS {
    return axes === this.info.axes ? this : new MapSpaceCRS({ ...this.info, axes });
  }

  /** The definition for the projection library, which works in east, north order whatever the axes are. */
  getProj4Config(): string {
    return this.info.proj4Config;
  }

  override getIsGeographic(): boolean {
    return this.info.isGeographic;
  }

  getUnit(): CrsUnit {
    return this.info.unit;
  }

  getType(): 'mapSpace' {
    return 'mapSpace';
  }

  equalsTo(other: CrsBase | null | undefined): boolean {
    return this === other || (other instanceof MapSpaceCRS && isEqual(this.info, other.info));
  }
}

/** Degrees, for what must not depend on a provider of coordinate systems. */
export const wgs84 = (axes: AxisOrder): MapSpaceCRS =>
  new MapSpaceCRS({
    code: 'EPSG:4326',
    name: 'WGS 84',
    axes,
    wGS84BBox: { north: 90, east: 180, south: -90, west: -180 },
    proj4Config: '+proj=longlat +ellps=WGS84 +datum=WGS84 +no_defs',
    isGeographic: true,
    unit: { name: 'DMSH', fromMetersRatio: 0.0174532925199433 },
  });

/** The pixel grid of one image file. */
export class ImageSpaceCRS extends CrsBase {
  private readonly info: ImageSpaceInfo;

  constructor({ code, name, axes, imageFileUri, elevationFileUri, extentInCrsUnits }: ImageSpaceInfo) {
    super();
    this.info = { code, name, axes, imageFileUri, elevationFileUri, extentInCrsUnits };
  }

  getCode(): string {
    return this.info.code;
  }

  getDefinition(): CrsDefinition {
    const { code, axes, imageFileUri, elevationFileUri, extentInCrsUnits } = this.info;
    return { base: code, fixedAxes: axes, imageFileUri, elevationFileUri, extentInCrsUnits };
  }

  getName(): string {
    return this.info.name ?? this.info.code;
  }

  getAxes(): AxisOrder {
    return this.info.axes;
  }

  override getExtentInCrsUnits(): readonly number[] | undefined {
    return this.info.extentInCrsUnits;
  }

  getImageFileUri(): string | null {
    return this.info.imageFileUri;
  }

  getElevationFileUri(): string | null {
    return this.info.elevationFileUri;
  }

  getUnit(): 'pixel' {
    return 'pixel';
  }

  getType(): 'imageSpace' {
    return 'imageSpace';
  }

  equalsTo(other: CrsBase | null | undefined): boolean {
    return this === other || (other instanceof ImageSpaceCRS && isEqual(this.info, other.info));
  }
}

function refuseFixedAxes(reason: string): never {
  throw new Error(
    `A CRS with fixed axes is being created but the value of 'fixedAxes' is invalid (${reason})`,
  );
}

function axesOfAsset({ axes }: CrsAsset): AxisOrder {
  const order = (['neu', 'enu'] as const)[axes?.[0]?.direction ?? -1];
  if (order === undefined) throw new Error('Only CRSes with north or east first axis are supported now.');
  return order;
}

function MapSpaceCRSCreator({ definition, crsCodeDef }: CrsCreationInfo<CrsAsset>): MapSpaceCRS {
  const { fixedAxes } = crsCodeDef;
  if (!isAbsent(fixedAxes)) {
    if (typeof fixedAxes !== 'string') refuseFixedAxes('not a string');
    if (!/^[ne]/.test(fixedAxes)) refuseFixedAxes('only north or east first axis is supported now');
  }
  const info = cloneObject(definition.crsInfo);
  return new MapSpaceCRS({ ...info, axes: fixedAxes ?? axesOfAsset(info) });
}

function ImageSpaceCRSCreator({ definition, crsCodeDef }: CrsCreationInfo<ImageSpaceInfo>): ImageSpaceCRS {
  const { fixedAxes } = crsCodeDef;
  const info = cloneObject(definition.crsInfo);
  if (fixedAxes === undefined) return new ImageSpaceCRS(info);
  if (typeof fixedAxes !== 'string') refuseFixedAxes('not a string');
  return new ImageSpaceCRS({ ...info, axes: fixedAxes });
}

export const crsFactory = new Factory<CrsBase>([
  { pattern: [{ definition: { type: 'mapCrs', version: '1.0.0' } }], creator: MapSpaceCRSCreator },
  { pattern: [{ definition: { type: 'imageCrs', version: '1.0.0' } }], creator: ImageSpaceCRSCreator },
]);
