/*
 * Prepares one request for the features that meet an area, and answers a function that sends it.
 * The client checks its arguments and hands over to prepareRead, which takes the area out of the
 * filter, puts it east first and builds the whole body. Each call of the resulting download sends
 * that same body with its caller's own signal, then translates the answer. No state is shared
 * between reads.
 */
import type { CrsBase, Feature } from '../../geo';
import { appendPath } from '../../kernel/addresses';
import { checkIfIsObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import type { HttpClient } from '../../kernel/http';
import type { GeometryRecord } from '../../model/filters/filter-tree';
import type { QaptLegendEntry } from '../../model/sources/raster-sources';
import { asTextOrValue } from './answers';
import type { ClientInputs } from './client-inputs';
import type { DescriptionAsset, Download, QueryClient } from './query-client';

interface QaptClientInputs extends Pick<ClientInputs, 'models' | 'formatTranslatorRepository'> {
  readonly restClient: HttpClient;
  readonly qaptDataContractNamespace: string;
}

/** A "qaptFeature": a query over a published layer, and the service's own legend items that are asked. */
type Question = DescriptionAsset & { readonly qaptLegendEntries?: readonly QaptLegendEntry[] };

async function prepareRead(
  { source, qaptLegendEntries = [] }: Question,
  crs: CrsBase,
  inputs: QaptClientInputs,
): Promise<Download> {
  const { models, formatTranslatorRepository, restClient, qaptDataContractNamespace } = inputs;
  const service = source?.source?.service;
  // Only the value of the filter's first operand counts as the area. A filter without operands
  // leaves it undefined, which the check below turns into an error before anything is sent.
  const [operand] = source?.filter?.operands ?? [];
  const area = operand && 'value' in operand ? (operand.value as GeometryRecord) : undefined;
  checkIfIsObject('service', service);
  checkIfIsObject('area', area);
  const CrsId = crs.getCode();
  // The base stays the same, so the transformation below changes only the order of the axes: where
  // the map has the latitude first, [54, 18] goes out as [18, 54].
  const eastFirst = await models.crsManager.getCRS({ base: CrsId, fixedAxes: 'enu' });
  const Coordinates = models.coordinatesTransformer.transformSync(crs, eastFirst, area.coordinates);
  const request = {
    path: appendPath(String(service.url), '/v1.0/Stateless/GetFeatures'),
    headers: { 'Content-Type': 'application/json; charset=utf-8' },
    entity: {
      applicationID: service.application,
      sourceItems: qaptLegendEntries.map(({ Id, LegendId }) => ({
        __type: `GetFeaturesSourceLegendItem:${qaptDataContractNamespace}`,
        Id,
        LegendId,
        Options: { CrsId, Mode: 1, Properties: [{ Key: 'simplifyTolerance', Value: '0' }] },
      })),
      filters: [
        {
          __type: `SpatialFilter:${qaptDataContractNamespace}`,
          Buffer: 0,
          Geometry: { Coordinates, CrsId, Properties: [], Type: 4 },
          Operator: 2,
        },
      ],
    },
  };
  return async (signal) => {
    const answer = await restClient({ ...request, signal }).catch((cause) => {
      throw new Error(`ConnectionError: Cannot retrive features from QAPT service. ${errorText(cause)}`, {
        cause,
      });
    });
    const translate = formatTranslatorRepository.getTranslator<Feature>(
      'qaptFeatureInfoResponse',
      'internal',
    );
    // The answer is read in the CRS of the options, the same one whose code went out with the
    // request.
    return { results: await translate(await asTextOrValue(answer), crs), final: true };
  };
}

/** Asks a published map what lies in an area. Its features have attributes only. */
export const QaptFeatureInfoClient =
  (inputs: QaptClientInputs): QueryClient =>
  (queryFsdStub, options) => {
    // These checks throw at the call itself, while those in prepareRead reject its promise.
    checkIfIsObject('queryFsdStub', queryFsdStub);
    checkIfIsObject('options', options);
    checkIfIsObject('options.crs', options.crs);
    return prepareRead(queryFsdStub, options.crs, inputs);
  };
