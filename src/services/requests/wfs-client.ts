/*
 * Reads features over WFS in two steps. The call prepares: it looks up the feature type, settles
 * format and CRS, rewrites the filter for the service and writes the request. The download it
 * answers then sends the request and hands the answer to readGetFeatureAnswer together with what
 * was settled before. The newest read of each client id is kept in a map shared by all calls of
 * one client, so that a later call can stop an earlier one at any stage.
 */
import { withoutLogins, withoutQuery } from '../../kernel/addresses';
import { checkIfIsObject, checkThat } from '../../kernel/checks';
import type { Factory } from '../../kernel/factories';
import { type HttpClient, type HttpRequest, withQuery } from '../../kernel/http';
import { getLogger } from '../../kernel/logging';
import { Turns } from '../../kernel/turns';
import type { OperationRecord } from '../capabilities/capabilities';
import type { OperationUrlProvider } from '../operation-addresses';
import { cannotRetrieve, type FormatCrsExtractor, type FormatNegotiator } from './answers';
import type { ClientInputs } from './client-inputs';
import type { DescriptionAsset, QueryClient, QueryOptions } from './query-client';
import type { QueryFsdProcessor } from './query-preparation';
import { inServiceTerms, serviceCrs } from './service-crs';
import { type ExpectedFeatures, readGetFeatureAnswer } from './wfs-answers';
import { chooseCrsName, lookUpFeatureType } from './wfs-feature-types';
import { type GetFeatureOptions, getFeatureDocument, getFeatureQuery, postDocument } from './wfs-requests';

const logger = getLogger('WFSClient');

const preferredFormat = 'text/xml; subtype=gml/3.1.1';
/** Common servers refuse a request whose first line and headers are longer than 8 kB together. */
const longestAddress = 6000;

function chooseFormat(
  wanted: string,
  offered: readonly string[],
  { findMatchingFormat }: FormatNegotiator,
): string {
  // The wanted format comes first, so an answer that suits it directly wins over a detour through
  // "internal". The set avoids asking twice when "internal" itself is wanted.
  const targets = [...new Set([wanted, 'internal'])];
  const format = targets.map((target) => findMatchingFormat(target, offered, preferredFormat)).find(Boolean);
  checkThat(
    format !== undefined,
    `There is no translation path: [${targets.join(', ')}] -> [${offered.join(', ')}]`,
  );
  return format;
}

/** By GET where the service takes it, unless the address would be too long and there is another way. */
async function writeRequest(
  version: string,
  options: GetFeatureOptions,
  { endpoints }: OperationRecord,
  addresses: OperationUrlProvider,
): Promise<{ address: string; request: HttpRequest }> {
  // With neither address given, this branch is taken too, and getUrl then fails with the reason.
  if (endpoints?.get || !endpoints?.post) {
    const address = await addresses.getUrl('getFeature', 'get');
    const path = withQuery(address, getFeatureQuery(version, options));
    if (path.length <= longestAddress || !endpoints?.post) return { address, request: { path } };
  }
  const address = await addresses.getUrl('getFeature', 'post');
  return { address, request: postDocument(address, getFeatureDocument(version, options)) };
}

export interface WfsClientInputs extends ClientInputs {
  readonly prepareQuery: ReturnType<typeof QueryFsdProcessor>;
  readonly formatCrsExtractorFactory: Factory<FormatCrsExtractor>;
  readonly shouldInterruptOnNewRequest: boolean;
}

interface PreparedRead {
  readonly client: HttpClient;
  readonly request: HttpRequest;
  readonly expected: ExpectedFeatures;
}

async function prepareRead(
  query: DescriptionAsset,
  { crs, format: wantedFormat = 'geojson', wfs, omitGeometryTransformation }: QueryOptions,
  inputs: WfsClientInputs,
): Promise<PreparedRead> {
  checkIfIsObject('options.crs', crs);
  const featureType = await lookUpFeatureType(query, inputs);
  const { serviceAsset, addresses, version, entry, offered, naming, primaryKeyFieldName } = featureType;
  const operation = featureType.operationsMetadata.getFeature;
  if (!operation) throw new Error('InvalidState: The service has no getFeature operation');
  // Must come before serviceCrs, because the format of the answer can decide its axis order.
  const answerFormat = chooseFormat(wantedFormat, offered, inputs.formatNegotiator);

  const srsName = chooseCrsName(crs.getCode(), entry);
  const { reads, writes } = serviceCrs(srsName, serviceAsset, answerFormat);
  const { crsManager } = inputs.models;
  const crsOfService = await crsManager.getCRS(reads);
  // The same code without the service's fixed axes. The filter is first brought into the code's
  // own order, say 54 18, and only inServiceTerms below turns it into 18 54 for a service that
  // reads the east first. Taking crsOfService here would lose the order that the swap starts from.
  const crsOfFilter = await crsManager.getCRS(crsOfService.getCode());
  const { filter } = await inputs.prepareQuery(query, crsOfFilter);

  const options = {
    ...naming,
    srsName,
    outputFormat: answerFormat,
    maxFeatures: wfs?.maxFeatures,
    filter: await inServiceTerms(filter, crsOfFilter, crsOfService, srsName),
  };
  const { address, request } = await writeRequest(version, options, operation, addresses);
  // The address's own query may hold a key.
  logger.debug(`Request: ${request.entity ?? request.path.slice(address.length)}`);
  logger.debug(`Url: ${withoutLogins(withoutQuery(address))}`);
  return {
    client: inputs.connectionClientProvider.getConnectionClientForUrl(address),
    request,
    expected: {
      answerFormat,
      wantedFormat,
      extractCrs: inputs.formatCrsExtractorFactory.create({ format: answerFormat }),
      crsHints: { requestCrsDefinition: writes, serviceAsset },
      targetCrs: omitGeometryTransformation ? undefined : crs,
      origin: { layerId: entry.title || naming.typeName, serviceType: 'WFS' },
      primaryKeyFieldName,
    },
  };
}

/** Sends the request, and cancels it with the first of the signals. Not all supported web views can join signals. */
async function send({ client, request }: PreparedRead, signals: readonly AbortSignal[]): Promise<unknown> {
  const controller = new AbortController();
  const cancel = () => controller.abort();
  for (const signal of signals) signal.addEventListener('abort', cancel);
  // A signal that was aborted earlier fires no event any more, so the listeners alone would miss
  // it.
  if (signals.some(({ aborted }) => aborted)) cancel();
  try {
    return await client({ ...request, signal: controller.signal });
  } catch (error) {
    // Tells a cancelled request from a broken connection, as both arrive here as an error of the
    // client.
    if (controller.signal.aborted) throw new Error('InterruptedException: WFS request has been canceled.');
    throw cannotRetrieve('WFS', error);
  } finally {
    // A reader may use one signal for many downloads; without this, each would leave a listener
    // behind.
    for (const signal of signals) signal.removeEventListener('abort', cancel);
  }
}

/** Reads the features of one feature type that match a query, all in one page. */
export function createWfsClient(inputs: WfsClientInputs): QueryClient {
  /** For each client id, what ends its newest read. */
  const newest = new Map<string, AbortController>();

  /** Ends the requester's last read. The signal tells when a still newer one has been asked for. */
  function supersede(clientId: string | undefined): AbortSignal {
    const read = new AbortController();
    // Without a client id the controller is kept nowhere, so its signal never aborts and the read
    // runs undisturbed.
    if (inputs.shouldInterruptOnNewRequest && clientId) {
      newest.get(clientId)?.abort();
      newest.set(clientId, read);
    }
    return read.signal;
  }

  return (query, options) => {
    checkIfIsObject('queryFsdStub', query);
    checkIfIsObject('options', options);
    // Stands before the preparation, so the older read ends at once, even if this one fails later
    // on.
    const superseded = supersede(options.clientId);
    const checkIsNewest = () => {
      if (superseded.aborted) throw new Error('InterruptedException: Newer request pending for WFS service.');
    };
    // The preparation runs once per call. The checks surround the sending because a newer read may
    // come while this one is prepared, waits to be started or is under way.
    return prepareRead(query, options, inputs).then((read) => async (signal) => {
      checkIsNewest();
      const answer = await send(read, signal ? [superseded, signal] : [superseded]);
      checkIsNewest();
      // Lets the reading of a long answer stop between two turns once it is superseded or its
      // reader has gone.
      const turns = new Turns(() => !superseded.aborted && !signal?.aborted);
      // Runs after a failure as well: if a newer read has come, its message replaces whatever
      // error the stopped reading ended with.
      const results = await readGetFeatureAnswer(answer, read.expected, inputs, turns).finally(checkIsNewest);
      return { results, final: true };
    });
  };
}
