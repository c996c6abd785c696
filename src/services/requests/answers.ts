import { type CRSManager, type CrsBase, type CrsDefinition, crsCodeOf } from '../../geo';
import { type FormatTranslatorRepository, parseGeoJson } from '../../geo/formats';
import { checkIfIsArray, checkIfIsNonEmptyString } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { Factory, type FactoryPattern } from '../../kernel/factories';
import { decodeText, HttpError } from '../../kernel/http';
import { ownAtPath } from '../../kernel/objects';
import { Turns } from '../../kernel/turns';
import { throwIfExceptionReport } from '../../kernel/xml';
import type { ServiceRecord } from '../../model/services/services';
import { serviceCrs } from './service-crs';

/** What all clients do about answers: choose their format, find their CRS, and tell when they are failures. */

export class FormatNegotiator {
  constructor(private readonly repository: Pick<FormatTranslatorRepository, 'hasTranslator'>) {}

  /** The first of a service's formats that can be translated into the wanted one, the preferred ones first. */
  readonly findMatchingFormat = (
    outputFormat: string,
    availableInputFormats: readonly string[],
    preferredInputFormats: string | readonly string[] = [],
  ): string | undefined => {
    checkIfIsNonEmptyString('outputFormat', outputFormat);
    checkIfIsArray('availableInputFormats', availableInputFormats);
    const preferred = [preferredInputFormats]
      .flat()
      .filter((format) => availableInputFormats.includes(format));
    return [...preferred, ...availableInputFormats].find((format) =>
      this.repository.hasTranslator(format, outputFormat),
    );
  };
}

export interface CrsHints {
  /** The CRS that was asked for, in the axis order in which the service is known to write. */
  readonly requestCrsDefinition: CrsDefinition;
  readonly serviceAsset: ServiceRecord;
}

/** Tells in which CRS the coordinates of an answer stand. */
export type FormatCrsExtractor = (data: unknown, hints: CrsHints) => Promise<CrsBase>;

/** Services choose the CRS of a JSON answer themselves, and name it. Nothing where it is the one that was asked for. */
export function otherCrsOf(
  answer: unknown,
  askedCode: string,
  serviceAsset: ServiceRecord,
): CrsDefinition | undefined {
  const named = ownAtPath(answer, 'crs.properties.name');
  if (typeof named !== 'string' || crsCodeOf(named) === askedCode) return undefined;
  return serviceCrs(named, serviceAsset, 'json').writes;
}

/** Chooses by `{ format }`. Unless an extension knows better, an answer is in the CRS that it names or was asked for. */
export function createFormatCrsExtractorFactory(
  crsManager: Pick<CRSManager, 'getCRS'>,
  extendedPatterns: readonly FactoryPattern<FormatCrsExtractor>[],
): Factory<FormatCrsExtractor> {
  const asNamed: FormatCrsExtractor = (data, { requestCrsDefinition: asked, serviceAsset }) =>
    crsManager.getCRS(otherCrsOf(data, asked.base, serviceAsset) ?? asked);
  return new Factory([...extendedPatterns, { creator: () => asNamed }]);
}

/** Our "geojson" is single objects; a service that offers it means a whole answer. */
export const asAnswerFormat = (offered: string): string =>
  offered === 'geojson' ? 'application/json' : offered;

/** Services label texts and JSON in ways of their own, so that they arrive as bytes, and JSON as a text. */
export async function asTextOrValue(body: unknown, format = '', turns = new Turns()): Promise<unknown> {
  const answer = body instanceof Blob ? decodeText(await body.arrayBuffer(), body.type) : body;
  if (typeof answer !== 'string' || !/json/i.test(format)) return answer;
  try {
    return await turns.run(parseGeoJson(answer));
  } catch (error) {
    if (!turns.isWanted()) throw error;
    // Whoever reads it tells what it is instead.
    return answer;
  }
}

/** A refusal tells its reason in its body, which says more than the status. */
function reasonOf(failure: unknown): string {
  try {
    if (failure instanceof HttpError) throwIfExceptionReport(failure.response?.entity);
    return errorText(failure);
  } catch (report) {
    return `${errorText(failure)}: ${errorText(report)}`;
  }
}

export const connectionError = (message: string, cause: unknown): Error =>
  new Error(`ConnectionError: ${message} ${reasonOf(cause)}`, { cause });

export const cannotRetrieve = (service: 'WFS' | 'WMS', cause: unknown): Error =>
  connectionError(`Cannot retrive features from ${service} service.`, cause);
