import type * as GeoJson from 'geojson';
import { type Feature, FeatureCollection, lngLatDefinition } from '../../geo';
import { readableFeatures } from '../../geo/formats/geojson';
import { withoutLogins } from '../../kernel/addresses';
import { isObject, type PlainObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { atOnce } from '../../kernel/turns';
import type { Models } from '../../model/models';
import type { Download, QueryOptions, ResultPage, Services } from '../../services';

/** What all search clients share: the way from a service's hits to a page of features. */

export interface SearchClientInputs {
  readonly models: Pick<Models, 'crsManager' | 'coordinatesTransformer' | 'boundingBoxConverter'>;
  readonly services: Pick<
    Services,
    'formatTranslatorRepository' | 'restClient' | 'qaptDataContractNamespace'
  >;
}

export const emptyPage: ResultPage = { results: [], final: true };

/** In the coordinate system and the format that were asked for. */
export async function pageOfFeatures(
  { results, final }: ResultPage,
  { crs, format = 'internal' }: QueryOptions,
  { models, services }: SearchClientInputs,
): Promise<ResultPage> {
  if (results.length === 0) return { results: [], final };
  const target = crs ?? (await models.crsManager.getCRS(lngLatDefinition));
  const moved = await models.coordinatesTransformer.transformGeometry(new FeatureCollection(results), target);
  const translate = services.formatTranslatorRepository.getTranslator<Feature>('internal', format);
  return { results: translate(moved.getFeatures()), final };
}

/** The same of GeoJSON features, the longitude first. */
export async function pageOfRecords(
  { results, final }: ResultPage<GeoJson.Feature>,
  options: QueryOptions,
  inputs: SearchClientInputs,
): Promise<ResultPage> {
  if (results.length === 0) return { results: [], final };
  const read = inputs.services.formatTranslatorRepository.getTranslator<Feature>('geojson', 'internal');
  const features = read(
    atOnce(readableFeatures(results)),
    await inputs.models.crsManager.getCRS(lngLatDefinition),
  );
  return pageOfFeatures({ results: features, final }, options, inputs);
}

/** Templates and scripts read these by name. */
interface HitProperties {
  readonly name: unknown;
  readonly description: unknown;
  /** With `serviceType`, it chooses the hit's templates. */
  readonly type: unknown;
  /** The service's own record. */
  readonly original: object;
  readonly url?: string;
  readonly serviceType: 'QAPTSearch' | 'CalveraCatalog' | 'HerePlaces';
}

/** Degrees. */
export type LngLatBox = readonly [x1: number, y1: number, x2: number, y2: number];

export const centreOf = ([x1, y1, x2, y2]: LngLatBox): GeoJson.Position => [(x1 + x2) / 2, (y1 + y2) / 2];

export const resultRecord = (
  lngLat: GeoJson.Position,
  properties: HitProperties,
  box: LngLatBox | undefined,
): GeoJson.Feature => ({
  type: 'Feature',
  geometry: { type: 'Point', coordinates: lngLat },
  properties: { ...properties, ...(box && { x1: box[0], y1: box[1], x2: box[2], y2: box[3] }) },
});

/** Services do not always say that their answer is JSON. */
export const readJson = (body: unknown): unknown => (typeof body === 'string' ? JSON.parse(body) : body);

/** The answer's list "results". */
export function resultsOf<R>(answer: unknown): R[] {
  const results = isObject(answer) && (answer as PlainObject).results;
  if (!Array.isArray(results)) throw new Error('InvalidResponse: the answer has no list of results');
  return results;
}

/** A browser's reason may quote the address, with a password ahead of its host and keys in its query. */
const withoutSecrets = (reason: string): string => withoutLogins(reason).replace(/\?\S+/g, '?…');

/** For services whose failure is an empty page. The page says why, so that the user is not told "nothing found". */
export const emptyOnFailure =
  (log: (reason: string) => void, download: Download): Download =>
  (signal) =>
    download(signal).catch((error) => {
      const reason = withoutSecrets(errorText(error));
      if (!signal?.aborted) log(reason);
      return { ...emptyPage, failure: new Error(reason) };
    });
