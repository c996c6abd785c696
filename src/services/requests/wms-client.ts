/*
 * Turns a tap into a getFeatureInfo request and the answer into features. The description and
 * options are first checked into a `Question`, then the service is looked up and the query
 * written, and the download that comes out sends it and reads the answer. The question travels
 * through all these steps, because the CRS of the view shapes the box and later places the
 * features. Errors before the download exists are passed on as they are, while those inside it are
 * wrapped by `cannotRetrieve`.
 */
import { type Box, type CRSManager, type CrsBase, EmptyGeometry, type Feature, reorderBox } from '../../geo';
import { withoutLogins, withoutQuery } from '../../kernel/addresses';
import { checkThat, InvalidArgument, isObject } from '../../kernel/checks';
import { withQuery } from '../../kernel/http';
import { getLogger, logFailure } from '../../kernel/logging';
import { throwIfExceptionReport } from '../../kernel/xml';
import { leafValues } from '../../model/filters/filter-tree';
import type { ServiceRecord } from '../../model/services/services';
import { boxOf } from '../filters/filter-geometries';
import { asAnswerFormat, asTextOrValue, cannotRetrieve, otherCrsOf } from './answers';
import { type ClientInputs, lookUpService } from './client-inputs';
import type { DescriptionAsset, Download, QueryClient, QueryOptions } from './query-client';
import { serviceCrs } from './service-crs';
import { createWmsQuery, type WmsParameters } from './wms-requests';

const logger = getLogger('WmsClient');

/** A tap on a picture of the view. */
interface Question {
  readonly serviceAsset: ServiceRecord;
  /** Their box stands in the axis order of `crs`. */
  readonly parameters: WmsParameters;
  /**
   * Its code goes into the request, its axes tell how to turn the box, and it helps to place
   * features whose answer names no CRS.
   */
  readonly crs: CrsBase;
  /**
   * A wish only: the negotiation may settle on another format of the service.
   */
  readonly preferredFormat: string;
  readonly outputFormat: string;
}

/**
 * Runs outside any promise, so a bad description or bad options throw at the call itself.
 */
function readQuestion(queryFsd: DescriptionAsset, options: QueryOptions | undefined): Question {
  checkThat(isObject(queryFsd), 'Invalid queryFsd provided');
  const { x, y, queryLayers, source } = queryFsd;
  const serviceAsset = source?.source?.service;
  // The first literal of the filter is taken as the view. Without a filter the list is empty,
  // `view` is undefined and the check below refuses it.
  const [view] = leafValues(source?.filter?.operands ?? [], 'literal');
  checkThat(
    typeof x === 'number' &&
      typeof y === 'number' &&
      Array.isArray(queryLayers) &&
      isObject(serviceAsset) &&
      view !== undefined,
    'Invalid queryFsd provided',
  );
  // The empty object lets missing options reach the check instead of failing on the destructuring.
  // `featureInfoFormat`, `maxFeatures` and `styles` may be left out.
  const { inputCrs, width, height, imageFormat, featureInfoFormat, maxFeatures, styles } = options?.wms ?? {};
  checkThat(
    isObject(inputCrs) &&
      typeof width === 'number' &&
      typeof height === 'number' &&
      typeof imageFormat === 'string',
    'Invalid options provided',
  );
  // The box is still in the order of the view and no `infoFormat` is set; `prepareRead` lays both
  // over these parameters.
  return {
    serviceAsset,
    parameters: {
      layerNames: queryLayers,
      bbox: boxOf(view).box,
      width,
      height,
      crsCode: inputCrs.getCode(),
      styles: (styles ?? []) as readonly string[],
      format: imageFormat,
      x,
      y,
      maxFeatures,
    },
    crs: inputCrs,
    preferredFormat: featureInfoFormat ?? 'text/html',
    outputFormat: options?.format ?? 'internal',
  };
}

/** Version 1.1.1 has the east first; 1.3.0 has the order of the code, whichever one the map was given. */
async function boxFor(version: unknown, { parameters, crs }: Question, crsManager: CRSManager): Promise<Box> {
  checkThat(version === '1.1.1' || version === '1.3.0', 'Cannot convert bbox. Invalid wms version provided');
  // Outside "mapSpace" the box goes out as it is, in either version.
  if (crs.getType() !== 'mapSpace') return parameters.bbox;
  // With the north first in the view, [47, 8, 48, 9] becomes [8, 47, 9, 48] for 1.1.1. For 1.3.0
  // the axes come from the CRS manager by code, since those of the view may have been overridden.
  const axes = version === '1.1.1' ? 'enu' : (await crsManager.getCRS(crs.getCode())).getAxes();
  return reorderBox(parameters.bbox, crs.getAxes(), axes);
}

async function readAnswer(
  body: unknown,
  { infoFormat, formats }: { infoFormat: string | undefined; formats: readonly string[] },
  { serviceAsset, crs, outputFormat }: Question,
  { formatTranslatorRepository, models }: ClientInputs,
): Promise<Feature[]> {
  checkThat(
    outputFormat === 'internal',
    `The only supported output format is "internal" when got "${outputFormat}"`,
  );
  // The answer is searched for an exception report before its format matters. A service may report
  // in XML although JSON was asked for, and its own reason should come first.
  const answer = await asTextOrValue(body, infoFormat);
  throwIfExceptionReport(answer);
  if (infoFormat === undefined) {
    throw new InvalidArgument(`Translation from ${formats.join(', ')} -> ${outputFormat} isn't supported`);
  }
  // The function is called apart from its manager here, so it must not depend on `this`.
  const { getCRS } = models.crsManager;
  // The format takes part in the choice, as a service may write the axes of one code in different
  // orders.
  const asked =
    crs.getType() === 'mapSpace'
      ? await getCRS(serviceCrs(crs.getCode(), serviceAsset, infoFormat).writes)
      : crs;
  const other = otherCrsOf(answer, crs.getCode(), serviceAsset);
  // A CRS named by the answer goes before the one asked for. If it cannot be found, the failure is
  // logged and `answerCrs` stays undefined: the translation then runs with `asked`, but the
  // geometries are dropped, because they would land in the wrong place.
  const answerCrs = other ? await getCRS(other).catch(logFailure(logger, "Finding the answer's CRS")) : asked;
  const translate = formatTranslatorRepository.getTranslator<Feature>(
    asAnswerFormat(infoFormat),
    outputFormat,
  );
  // The attributes are worth showing without their place. The service's ids go: it counts anew for each of its layers.
  return translate(answer, answerCrs ?? asked).map((feature) =>
    feature.copyWith(answerCrs ? feature.getGeometry() : EmptyGeometry, feature.getProperties()),
  );
}

/**
 * Settles all that depends on the metadata, so the download it answers has only to send and read.
 */
async function prepareRead(question: Question, inputs: ClientInputs): Promise<Download> {
  const { metadata, addresses } = await lookUpService(question.serviceAsset, inputs);
  const { endpoints, parameters } = metadata.operationsMetadata?.getFeatureInfo ?? {};
  const formats = parameters?.formats;
  if (
    typeof endpoints?.get !== 'string' ||
    !Array.isArray(formats) ||
    !Array.isArray(metadata.rootLayer?.layers)
  ) {
    throw new Error('InvalidState: Invalid WMS servicesMetadata retrieved');
  }
  const { outputFormat, preferredFormat } = question;
  // Undefined if nothing fits. The request then goes out without INFO_FORMAT, and `readAnswer`
  // fails unless the service reported an error of its own.
  const infoFormat = inputs.formatNegotiator.findMatchingFormat(outputFormat, formats, preferredFormat);
  const bbox = await boxFor(metadata.version, question, inputs.models.crsManager);
  // `boxFor` must run first: it refuses a missing or unknown version, which the assertion here
  // relies on.
  const query = createWmsQuery(metadata.version!, 'getFeatureInfo', {
    ...question.parameters,
    bbox,
    infoFormat,
  });
  const address = await addresses.getUrl('getFeatureInfo', 'get');
  const client = inputs.connectionClientProvider.getConnectionClientForUrl(address);
  // The address's own query may hold a key.
  logger.debug(`Request: ${query}`);
  logger.debug(`Url: ${withoutLogins(withoutQuery(address))}`);
  return async (signal) => {
    try {
      const answer = await client({ path: withQuery(address, query), signal });
      // The `await` has to stay inside the `try`, or failures of reading would miss the wrapping
      // below.
      return { results: await readAnswer(answer, { infoFormat, formats }, question, inputs), final: true };
    } catch (error) {
      throw cannotRetrieve('WMS', error);
    }
  };
}

/** Asks a map service what lies under a pixel of the view. */
export const createWmsClient =
  (inputs: ClientInputs): QueryClient =>
  (queryFsd, options) =>
    prepareRead(readQuestion(queryFsd, options), inputs);
