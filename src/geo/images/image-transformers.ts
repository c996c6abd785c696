/*
 * Makes the transformers between ground and image, in both directions, and between two images. The
 * spaces of both CRSes are checked when a transformer is created, before it sees any position.
 * Ground and image are related by the server through askServer, with WGS 84 as the only ground
 * system exchanged, so those two transformers work asynchronously and convert to or from the
 * caller's CRS on the page. Between images only the order of axes changes, which needs no request
 * and works synchronously too.
 */
import { PromiseMemo } from '../../kernel/memoizator';
import { AxisOrderMapperCreator, type Position } from '../axes';
import { type Line, mapPositions } from '../coordinates';
import type { ImageTransformers } from '../coordinates-transformer';
import { type CrsBase, type ImageSpaceCRS, lngLatDefinition, type MapSpaceCRS } from '../crs';
import type { CRSManager } from '../crs-manager';
import { Point } from '../geometry';
import { type CoordsTransformer, converterBetween } from '../map-space-transformer';
import type { ConvertedPoint, ProcessModel } from './geoprocessing';

/** Between the pixels of an image and the ground, which only the geoprocessing server can relate. */

interface ProcessHandle {
  getModel(): Promise<ProcessModel | undefined>;
}

/** Each holds the process of its direction, and is waited for until it does. Without one, that direction fails. */
export interface ProcessHandles {
  readonly activeGroundToImageHandleMain?: ProcessHandle | undefined;
  readonly activeImageToGroundHandleMain?: ProcessHandle | undefined;
}

/**
 * The keys are the beginnings of the CRS types: "map" stands for "mapSpace". expectSpace relies on
 * this both for its check and for its cast.
 */
type Spaces = { map: MapSpaceCRS; image: ImageSpaceCRS };

function expectSpace<S extends keyof Spaces>(
  space: S,
  crs: CrsBase,
  role: 'inCrs' | 'outCrs',
  direction: string,
): Spaces[S] {
  if (crs.getType() === `${space}Space`) return crs as Spaces[S];
  throw new Error(`Only ${space} space CRSes are supported as ${role} in ${direction}CoordinatesTransformer`);
}

/**
 * The interface demands a synchronous method, but an answer from the server can't be waited for
 * there, so it throws the given message.
 */
const asyncOnly = (
  refusal: string,
  batchTransform: (positions: Line) => Promise<Line>,
): CoordsTransformer => ({
  batchTransform,
  batchTransformSync() {
    throw new Error(refusal);
  },
});

export function createImageTransformers(
  crsManager: Pick<CRSManager, 'getCRS'>,
  handles: ProcessHandles,
): ImageTransformers {
  // One memo for both directions, for as long as these transformers live. Their requests can't be
  // mixed up, since the key holds the address and the body.
  const answers = new PromiseMemo<string, unknown>();
  // Asked for only when positions are transformed, so creating a transformer needs no wait.
  const getWgs84 = async () => (await crsManager.getCRS(lngLatDefinition)) as MapSpaceCRS;

  async function askServer(
    handleName: keyof ProcessHandles,
    image: ImageSpaceCRS,
    points: readonly Point[],
  ): Promise<ConvertedPoint[]> {
    // A handle that is absent and one that yields no model both end as undefined, and so in the
    // same error.
    const process = await handles[handleName]?.getModel();
    if (process === undefined) throw new Error(`InvalidState: There is no process in ${handleName}`);
    // Loaded on demand, so the client code is fetched only once a conversion has a process to run.
    const { ProcessExecutor } = await import('./geoprocessing');
    return new ProcessExecutor(answers).execute(
      process,
      image.getImageFileUri(),
      points,
      image.getElevationFileUri(),
    );
  }

  function groundToImage(source: CrsBase, target: CrsBase): CoordsTransformer {
    const ground = expectSpace('map', source, 'inCrs', 'GroundToImage');
    const image = expectSpace('image', target, 'outCrs', 'GroundToImage');
    // The server's pixels are read as east, then south. For an image with other axes this puts
    // them in its own order.
    const toImageAxes = AxisOrderMapperCreator('esu', image.getAxes());
    return asyncOnly('InvalidOperation: This transfomer is async only', async (positions) => {
      const wgs84 = await getWgs84();
      const toWgs84 = converterBetween(ground, wgs84);
      // The order of the positions must be kept, because the answer is matched to them by order
      // alone.
      const points = positions.map((position) => new Point(wgs84, toWgs84(position)));
      const pixels = await askServer('activeGroundToImageHandleMain', image, points);
      // An image position has two numbers here, and a height in the answer is dropped.
      return pixels.map(({ x, y }) => toImageAxes([x, y]));
    });
  }

  function imageToGround(source: CrsBase, target: CrsBase): CoordsTransformer {
    const image = expectSpace('image', source, 'inCrs', 'ImageToGround');
    const ground = expectSpace('map', target, 'outCrs', 'ImageToGround');
    return asyncOnly('This transfomer is async only', async (positions) => {
      // The points carry the image's CRS, which makes the feature set go out with pixel axes and
      // without a CRS.
      const points = positions.map((position) => new Point(image, position));
      // The two don't depend on each other and run side by side. If either fails, the whole batch
      // fails.
      const [places, wgs84] = await Promise.all([
        askServer('activeImageToGroundHandleMain', image, points),
        getWgs84(),
      ]);
      // A missing height is left out and not written as undefined, so that the position has two or
      // three real numbers for the conversion.
      return places
        .map(({ x, y, z }): Position => (z === undefined ? [x, y] : [x, y, z]))
        .map(converterBetween(wgs84, ground));
    });
  }

  return {
    groundToImage: { create: groundToImage },
    imageToGround: { create: imageToGround },
    imageToImage: { create: imageToImage },
  };
}

/** Only the axes change: no file is compared. */
function imageToImage(source: CrsBase, target: CrsBase): CoordsTransformer {
  const convert: (position: Position) => Position = AxisOrderMapperCreator(
    expectSpace('image', source, 'inCrs', 'ImageToImage').getAxes(),
    expectSpace('image', target, 'outCrs', 'ImageToImage').getAxes(),
  );
  // The synchronous form takes nested coordinates and keeps their structure, while the other takes
  // one flat list of positions.
  return {
    batchTransformSync: (coordinates) => mapPositions(coordinates, convert),
    batchTransform: async (positions) => positions.map(convert),
  };
}
