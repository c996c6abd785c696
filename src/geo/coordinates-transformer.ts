/*
 * Converts geo data, bare coordinates and boxes from one coordinate system to another. An
 * extractor chosen by the data's format takes the lines out, a converter chosen by the pair of
 * systems changes them, and the same extractor packs them into a copy. Between two map systems the
 * conversion is done in chunks that share turns with the page; pairs that involve an image go
 * through a factory supplied from outside. The box converter rests on the same path by treating
 * two corners as a small geometry.
 */
import { InvalidArgument, isAbsent } from '../kernel/checks';
import { atOnce, Turns } from '../kernel/turns';
import { coordinateExtractors, type GeometryExtractor } from './coordinate-extractors';
import type { Line, Structure } from './coordinates';
import { type CrsBase, MapSpaceCRS } from './crs';
import { type Box, type GeoData, MultiPoint } from './geometry';
import { type CoordsTransformer, MapSpaceCoordsTransformer } from './map-space-transformer';

export interface TransformerFactory {
  create(source: CrsBase, target: CrsBase): CoordsTransformer;
}

/** What converts between images and the ground. Without it, such conversions fail. */
export interface ImageTransformers {
  readonly groundToImage?: TransformerFactory | undefined;
  readonly imageToGround?: TransformerFactory | undefined;
  readonly imageToImage?: TransformerFactory | undefined;
}

/**
 * Keys are the source type and the target type joined by a space. Two map systems have no entry
 * because they are handled before this table is consulted.
 */
const imagePairs: Readonly<Record<string, keyof ImageTransformers>> = {
  'mapSpace imageSpace': 'groundToImage',
  'imageSpace mapSpace': 'imageToGround',
  'imageSpace imageSpace': 'imageToImage',
};

/** Moves geo data from its coordinate system into another one. */
export class CoordinatesTransformer {
  constructor(private readonly imageTransformers: ImageTransformers = {}) {}

  /** The same structure in the target's coordinates and axis order; the data itself when it is there already. */
  readonly transformGeometry = async <D extends GeoData>(
    geoData: D | Promise<D>,
    targetCrs: CrsBase | Promise<CrsBase>,
    turns = new Turns(),
  ): Promise<D> => {
    const [data, target] = await Promise.all([geoData, targetCrs]);
    // This comes before the format lookup, so data that is already in the target system is
    // returned even when its format has no extractor.
    if (data.getCRS().equalsTo(target)) return data;
    const extractor = extractorFor(data);
    const lines = await turns.run(extractor.extractCoords());
    const transformer = this.transformerFor(data.getCRS(), target);
    // Map conversions work on the lines as they are and can pause. Other converters get the
    // positions of all lines in one call, so a shape costs one request, and the answer is cut up
    // again afterwards.
    const converted =
      transformer instanceof MapSpaceCoordsTransformer
        ? await transformer.batchTransformInChunksAsync(lines, turns)
        : splitLike(lines, await transformer.batchTransform(lines.flat()));
    return (await turns.run(extractor.packCoords(target, converted))) as D;
  };

  /** Bare coordinates, at once. */
  readonly transformSync = <S extends Structure>(source: CrsBase, target: CrsBase, coordinates: S): S =>
    source.equalsTo(target)
      ? coordinates
      : this.transformerFor(source, target).batchTransformSync(coordinates);

  /** The same at once; not between an image and the ground. */
  readonly transformGeometrySync = <D extends GeoData>(data: D, target: CrsBase): D => {
    if (data.getCRS().equalsTo(target)) return data;
    const extractor = extractorFor(data);
    // A list of lines is itself a valid structure, so it can be converted whole and comes back
    // with the same nesting, ready for packing.
    const converted = this.transformSync(data.getCRS(), target, atOnce(extractor.extractCoords()));
    return atOnce(extractor.packCoords(target, converted)) as D;
  };

  readonly hasFormatSupport = (format: string): boolean => Object.hasOwn(coordinateExtractors, format);

  private transformerFor(source: CrsBase, target: CrsBase): CoordsTransformer {
    if (source instanceof MapSpaceCRS && target instanceof MapSpaceCRS) {
      return new MapSpaceCoordsTransformer(source, target);
    }
    const [from, to] = [source.getType(), target.getType()];
    // An unknown pair gives an undefined key, which finds no factory either, so it ends in the
    // same error as a known pair whose factory was not supplied.
    const factory = this.imageTransformers[imagePairs[`${from} ${to}`]!];
    if (factory === undefined) {
      throw new Error(`cannot find transformer for pair: in: ${from}, out: ${to}`);
    }
    return factory.create(source, target);
  }
}

/** Positions that were converted in one list, as the lines that they came from. */
function splitLike(lines: readonly Line[], positions: Line): Line[] {
  // Marks where the next line begins. Lines of 4, 4 and 4 positions take the ranges 0 to 4, 4 to 8
  // and 8 to 12. This needs an answer with one position per input position, in the same order.
  let start = 0;
  return lines.map(({ length }) => {
    start += length;
    return positions.slice(start - length, start);
  });
}

function extractorFor(data: GeoData): GeometryExtractor {
  const format = data.getFormat();
  // An own-property check is needed because a plain object also inherits names: a format called
  // 'toString' would otherwise find a function.
  if (!Object.hasOwn(coordinateExtractors, format)) {
    throw new InvalidArgument(`Unsupported format type '${format}'`);
  }
  return coordinateExtractors[format]!(data as never);
}

/**
 * Requires exactly four numbers and rejects NaN, but lets infinite values through. The order of
 * the corners is not checked.
 */
const isBox = (box: unknown): box is Box =>
  Array.isArray(box) &&
  box.length === 4 &&
  box.every((value) => typeof value === 'number' && !Number.isNaN(value));

/** Converts a box by two of its corners: a box whose edges bend in the target CRS is not enclosed. */
export class BoundingBoxConverter {
  constructor(private readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometry'>) {
    if (isAbsent(coordinatesTransformer)) {
      throw new InvalidArgument('coordinatesTransformer is a mandatory parameter');
    }
  }

  readonly convert = async (
    boundingBox: Box | Promise<Box>,
    inCrs: CrsBase | Promise<CrsBase>,
    outCrs: CrsBase | Promise<CrsBase>,
  ): Promise<Box> => {
    // Promises are awaited before the checks, so a promise that resolves to a bad value is
    // reported like a bad value passed directly.
    const [box, source, target] = await Promise.all([boundingBox, inCrs, outCrs]);
    if (!isBox(box)) throw new InvalidArgument('Missing or invalid the boundingBox parameter');
    if (isAbsent(source)) throw new InvalidArgument('inCrs is a mandatory parameter');
    if (isAbsent(target)) throw new InvalidArgument('outCrs is a mandatory parameter');
    // A box of [10, 20, 0, 5] becomes the positions [10, 20] and [0, 5], which travel together as
    // one line.
    const corners = new MultiPoint(source, [
      [box[0], box[1]],
      [box[2], box[3]],
    ]);
    const [[x1, y1], [x2, y2]] = (
      await this.coordinatesTransformer.transformGeometry(corners, target)
    ).getCoords() as [[number, number], [number, number]];
    // Axis swaps or reversed directions can change which corner is smaller, so the values are
    // sorted per axis. Corners that arrive as [20, 10] and [5, 0] give [5, 0, 20, 10].
    return [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)];
  };
}
