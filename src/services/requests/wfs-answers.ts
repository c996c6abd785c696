import { type CrsBase, type Feature, type FeatureOrigin, WrappedGeoData } from '../../geo';
import { checkIfIsNonEmptyString } from '../../kernel/checks';
import type { Turns } from '../../kernel/turns';
import { throwIfExceptionReport } from '../../kernel/xml';
import { identifyFeatures } from '../feature-identity';
import { asAnswerFormat, asTextOrValue, type CrsHints, type FormatCrsExtractor } from './answers';
import type { ClientInputs } from './client-inputs';

/** What is known of an answer before it comes. */
export interface ExpectedFeatures {
  readonly answerFormat: string;
  readonly wantedFormat: string;
  readonly extractCrs: FormatCrsExtractor;
  readonly crsHints: CrsHints;
  /** Absent when the features are to stay where they came. */
  readonly targetCrs: CrsBase | undefined;
  readonly origin: FeatureOrigin;
  readonly primaryKeyFieldName: string | null;
}

/** The features of a GetFeature answer, in its order, each with its id and its layer. */
export async function readGetFeatureAnswer(
  body: unknown,
  expected: ExpectedFeatures,
  { formatTranslatorRepository, models }: Pick<ClientInputs, 'formatTranslatorRepository' | 'models'>,
  turns: Turns,
): Promise<Feature[]> {
  const { answerFormat, wantedFormat, targetCrs } = expected;
  const answer = (await asTextOrValue(body, answerFormat, turns)) ?? '';
  if (typeof answer === 'string') checkIfIsNonEmptyString('source', answer);
  throwIfExceptionReport(answer);
  const crs = await expected.extractCrs(answer, expected.crsHints);

  const { hasTranslator, getTranslator, getTranslatorInTurns } = formatTranslatorRepository;
  // Only map services mean a form of their own by "text/xml".
  const format = answerFormat === 'text/xml' ? 'gml3' : asAnswerFormat(answerFormat);
  if (!hasTranslator(format, 'internal') || !hasTranslator('internal', wantedFormat)) {
    throw new Error(`InvalidArgument: Translation from ${answerFormat} -> ${wantedFormat} isn't supported`);
  }
  const read = await getTranslatorInTurns<Feature>(format, 'internal')(turns, answer, crs);
  const moved =
    read.length === 0 || targetCrs === undefined
      ? read
      : (
          await models.coordinatesTransformer.transformGeometry(
            new WrappedGeoData(crs, read, 'internal'),
            targetCrs,
            turns,
          )
        ).getValue();
  const features = await turns.run(identifyFeatures(moved, expected.origin, expected.primaryKeyFieldName));
  return getTranslator<Feature>('internal', wantedFormat)(features);
}
