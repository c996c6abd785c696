/*
 * Sends a geoprocessing request and turns the answer into one point for each point asked about.
 * ProcessExecutor resolves the process to its asset, a factory picks the client by what the asset
 * provides, and the client builds the body, sends it and reads the answer. The memo of answers is
 * handed in from outside, so requests stay shared when executors and clients are made anew for
 * each call. Any failure, in sending or in reading, reaches the caller as a rejected promise.
 */
import { withoutLogins, withoutQuery } from '../../kernel/addresses';
import { Factory } from '../../kernel/factories';
import { bodyOnly, convertMime, createHttpClient, failFromStatus, timeoutAfter } from '../../kernel/http';
import type { PromiseMemo } from '../../kernel/memoizator';
import { ownAtPath } from '../../kernel/objects';
import type { Pending } from '../../kernel/promises';
import type { Point } from '../geometry';
import { GeoprocessingClientHelper, type ProcessAddress } from './geoprocessing-inputs';

/** The geoprocessing server runs a model for each request, and answers its outputs. */

export interface ProcessAsset extends ProcessAddress {
  /**
   * Together with provides, this is what the factory's patterns are compared with.
   */
  readonly type?: string | undefined;
  readonly provides?: string | undefined;
}

export interface ProcessModel {
  toAsset(): Promise<ProcessAsset>;
}

/** What the server has answered, by request. */
export type ProcessAnswers = PromiseMemo<string, unknown>;

/** Milliseconds. Equal calls share a request, so a silent one must end. */
const patience = 300_000;
const httpClient = bodyOnly(createHttpClient(convertMime(), timeoutAfter(patience), failFromStatus()));

/**
 * Replaces every failure, a timeout or a bad status alike, by one message. The address in it goes
 * without its query, which may hold the service's key, and without logins.
 */
async function send(path: string, entity: object): Promise<unknown> {
  try {
    // The await is needed: a promise returned without it would reject outside this try, and the
    // catch would never run.
    return await httpClient({ path, entity, headers: { 'Content-Type': 'application/json; charset=utf-8' } });
  } catch {
    const url = withoutLogins(withoutQuery(path));
    throw new Error(`RemoteCallFailed: Execution of the process has failed. url: ${url}`);
  }
}

/** Answers what makes the client of a process. Equal calls share one request, unless it or its reading has failed. */
export const SyncClientFactory =
  <A extends unknown[], R>(
    buildAddress: (process: ProcessAsset) => string,
    buildRequest: (...args: A) => object,
    checkArguments: (...args: A) => unknown,
    readAnswer: (answer: unknown, ...args: A) => R,
  ) =>
  (process: ProcessAsset, answers: ProcessAnswers) => {
    const address = buildAddress(process);
    return async (...args: A): Promise<R> => {
      // Runs before the body is built and the memo is asked, so refused arguments cause no
      // request.
      checkArguments(...args);
      const body = buildRequest(...args);
      // Reading is part of what is remembered, so an answer that can't be read is not kept, and
      // callers with equal requests get the same result object, which they must not change.
      const ask = async () => readAnswer(await send(address, body), ...args);
      // The key holds the address and the body, not the arguments. Whatever readAnswer takes from
      // the arguments must therefore show in the body, as the number of points does, or calls
      // could share a wrong reading.
      return (await answers.get(JSON.stringify([address, body]), ask)) as R;
    };
  };

export type Conversion = [imageFile: string | null, points: readonly Point[], elevationFile: string | null];

export interface ConvertedPoint {
  readonly x: number;
  readonly y: number;
  readonly z: number | undefined;
}

/** The answer's positions belong to the points by their order alone, so none may be missing. */
function readPoints(answer: unknown, ...[, points]: Conversion): ConvertedPoint[] {
  const features = ownAtPath(answer, 'Outputs.0.Data.Value.features');
  if (!Array.isArray(features) || features.length !== points.length) {
    throw new Error(
      `InvalidResponse: The process has not answered one position for each of ${points.length} points`,
    );
  }
  return features.map((feature) => {
    const coordinates = ownAtPath(feature, 'geometry.coordinates');
    // Coordinates that are not a list become an empty one, so x is undefined and the next check
    // refuses the answer.
    const [x, y, z] = Array.isArray(coordinates) ? coordinates : [];
    // Number.isFinite converts nothing, so the text "3" is refused as well as null and NaN.
    if (!Number.isFinite(x) || !Number.isFinite(y)) {
      throw new Error('InvalidResponse: The process has answered a position without two numbers');
    }
    // The height is optional: a missing or unusable one becomes undefined and does not fail the
    // answer.
    return { x, y, z: Number.isFinite(z) ? z : undefined };
  });
}

const { createGeoprocessingUrl, createFileInput, createFeatureSetIn } = GeoprocessingClientHelper;

/** Serves both directions: the process's model decides which. */
export const ImageToGroundClient = SyncClientFactory(
  createGeoprocessingUrl,
  (...[imageFile, points, elevationFile]: Conversion) => ({
    Method: 'Synchronous',
    Inputs: [
      createFileInput('Raster Filename In', imageFile),
      createFileInput('Elevation Filename In', elevationFile),
      createFeatureSetIn('Feature Set In', points),
    ],
  }),
  () => {},
  readPoints,
);

/**
 * Both directions use the same client, and differ only in the asset whose model name goes into the
 * address.
 */
const clientFactory = new Factory<ReturnType<typeof ImageToGroundClient>>(
  ['imageToGround', 'groundToImage'].map((provides) => ({
    pattern: [{ provides, type: 'geoprocessingServiceProcess' }],
    creator: ImageToGroundClient,
  })),
);

export class ProcessExecutor {
  constructor(private readonly answers: ProcessAnswers) {}

  /**
   * A property and not a method, so it keeps its executor when it is passed on alone.
   */
  readonly execute = async (
    process: Pending<ProcessModel>,
    ...conversion: Conversion
  ): Promise<ConvertedPoint[]> =>
    clientFactory.create(await (await process).toAsset(), this.answers)(...conversion);
}
