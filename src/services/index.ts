import { createFormatTranslators, parseGeoJson, type TranslatorEntry } from '../geo/formats';
import type { FactoryPattern } from '../kernel/factories';
import {
  bodyOnly,
  convertMime,
  createHttpClient,
  failFromStatus,
  type HttpClient,
  type HttpResponse,
  timeoutAfter,
} from '../kernel/http';
import { turnsUntil } from '../kernel/turns';
import type { Models } from '../model/models';
import { BackendConnectionManager } from './backend-connection-manager';
import type { CapabilitiesDetectorBase } from './capabilities/capabilities';
import { createCapabilitiesDetectors } from './capabilities/capabilities-detectors';
import { WmsQuobeCapabilitiesDetector } from './capabilities/image-server-detector';
import { defaultIdProvider } from './feature-identity';
import { FeatureTypeMetadataProvider } from './feature-type-metadata';
import { FilterConverter } from './filters/filter-converter';
import { wfs110FilterSerializer, wfs200FilterSerializer } from './filters/filter-serializers';
import { createImageProvider, type ImageProviderMap } from './image-providers';
import { createOperationUrlProviderFactory, createServiceMetadataUtils } from './operation-addresses';
import {
  createFormatCrsExtractorFactory,
  type FormatCrsExtractor,
  FormatNegotiator,
} from './requests/answers';
import { type ConnectionClientEntry, ConnectionClientProvider } from './requests/connection-clients';
import { createGeoJsonFileClients } from './requests/geojson-file-clients';
import { QaptFeatureInfoClient } from './requests/qapt-client';
import type { DescriptionAsset } from './requests/query-client';
import { QueryFsdProcessor } from './requests/query-preparation';
import { createWfsClient } from './requests/wfs-client';
import { getWfsFeatureTypeMetadata } from './requests/wfs-feature-types';
import { createWmsClient } from './requests/wms-client';

export type { BackendConnectionManager } from './backend-connection-manager';
export type * from './capabilities/capabilities';
export type { HereCapabilitiesDetector } from './capabilities/here-detector';
export type {
  Footprint,
  ImageLayer,
  WmsQuobeCapabilitiesDetector,
} from './capabilities/image-server-detector';
export { checkIfFeatureTypeSupportsCrs, findFeatureTypeByTypeName } from './capabilities/ogc-detectors';
export { InternalFeatureIdProvider, identifyFeatures } from './feature-identity';
export type { FeatureTypeMetadataProvider } from './feature-type-metadata';
export type { FilterConverter } from './filters/filter-converter';
export type { ImageProvider, ImageProviderMap } from './image-providers';
export type { OperationUrlProvider } from './operation-addresses';
export type * from './requests/query-client';
export { foldInnerQueries, foldQueries } from './requests/query-preparation';
export { findFeatureType } from './requests/wfs-feature-types';

export interface ServicesInputs {
  readonly models: Pick<Models, 'modelManager' | 'crsManager' | 'coordinatesTransformer'>;
  /** Reads and writes JSON, fails from status 400 and answers whole responses. */
  readonly backendRestClient: HttpClient<HttpResponse>;
  readonly isSecureOriginProvider?: () => boolean;
  /** For further kinds of service; one that is built in cannot be replaced. */
  readonly extendedCapabilitiesDetectorFactoryPatterns?: readonly FactoryPattern<CapabilitiesDetectorBase>[];
  readonly extendedFormatTranslatorRepositoryPatterns?: readonly TranslatorEntry[];
  readonly extendedImageProviderMap?: ImageProviderMap;
  /** Asked before the client that serves all other addresses. */
  readonly extendedConnectionClientMatchers?: readonly ConnectionClientEntry[];
  readonly extendedFormatCrsExtractorFactoryPatterns?: readonly FactoryPattern<FormatCrsExtractor>[];
  /** Whether a WFS read ends the last one with the same client id. */
  readonly shouldInterruptOnNewRequest?: boolean;
  /** The publishing service names each kind of record in a request by its contract, a colon and this. */
  readonly qaptDataContractNamespace?: string | undefined;
}

const isPageSecure = (): boolean => location.protocol === 'https:';
/** Fifty minutes: large answers of slow services may take their time, and users can cancel. */
const restTimeout = 3_000_000;

/** What talks to map servers, for one configuration load. */
export function createServices({
  models,
  backendRestClient,
  isSecureOriginProvider = isPageSecure,
  extendedCapabilitiesDetectorFactoryPatterns = [],
  extendedFormatTranslatorRepositoryPatterns = [],
  extendedImageProviderMap = {},
  extendedConnectionClientMatchers = [],
  extendedFormatCrsExtractorFactoryPatterns = [],
  shouldInterruptOnNewRequest = true,
  qaptDataContractNamespace = '',
}: ServicesInputs) {
  const { modelManager, crsManager, coordinatesTransformer } = models;
  /** Answers bodies: JSON as values, anything else as text or bytes. */
  const restClient = bodyOnly(
    createHttpClient(
      convertMime((text, signal) => turnsUntil(signal).run(parseGeoJson(text))),
      timeoutAfter(restTimeout),
      failFromStatus(),
    ),
  );
  const backendConnectionManager = new BackendConnectionManager(modelManager, backendRestClient);
  const wmsQuobeCapabilitiesDetector = new WmsQuobeCapabilitiesDetector(crsManager, coordinatesTransformer);
  const detectors = createCapabilitiesDetectors({
    backendClient: backendConnectionManager.client,
    wmsQuobeCapabilitiesDetector,
    extendedCapabilitiesDetectorFactoryPatterns,
  });
  const operationUrlProviderFactory = createOperationUrlProviderFactory({
    modelManager,
    backendConnectionManager,
    isSecureOriginProvider,
  });
  const serviceMetadataUtils = createServiceMetadataUtils({
    modelManager,
    capabilitiesDetectorFactory: detectors.capabilitiesDetectorFactory,
    operationUrlProviderFactory,
  });
  const filterConverter = new FilterConverter(models);
  const prepareQuery = QueryFsdProcessor(filterConverter);
  const formatTranslatorRepository = createFormatTranslators(extendedFormatTranslatorRepositoryPatterns);
  const formatNegotiator = new FormatNegotiator(formatTranslatorRepository);
  const clientInputs = {
    models,
    capabilitiesDetectorFactory: detectors.capabilitiesDetectorFactory,
    operationUrlProviderFactory,
    formatTranslatorRepository,
    formatNegotiator,
    connectionClientProvider: new ConnectionClientProvider(extendedConnectionClientMatchers, restClient),
  };
  const wfsClient = createWfsClient({
    ...clientInputs,
    prepareQuery,
    formatCrsExtractorFactory: createFormatCrsExtractorFactory(
      crsManager,
      extendedFormatCrsExtractorFactoryPatterns,
    ),
    shouldInterruptOnNewRequest,
  });
  return {
    ...detectors,
    wfsClient,
    /** Its code comes with the first write. */
    createWfsWriter: async (description: DescriptionAsset) =>
      (await import('./requests/wfs-writer')).createWfsWriter(description, {
        ...clientInputs,
        filterConverter,
      }),
    wfs110FilterSerializer,
    wfs200FilterSerializer,
    wfsFeatureTypeMetadataProvider: { get: getWfsFeatureTypeMetadata },
    wmsClient: createWmsClient(clientInputs),
    qaptFeatureInfoClient: QaptFeatureInfoClient({ ...clientInputs, restClient, qaptDataContractNamespace }),
    ...createGeoJsonFileClients(clientInputs),
    formatNegotiator,
    filterConverter,
    prepareQuery,
    defaultIdProvider,
    imageProvider: createImageProvider(extendedImageProviderMap),
    restClient,
    qaptDataContractNamespace,
    formatTranslatorRepository,
    backendConnectionManager,
    wmsQuobeCapabilitiesDetector,
    operationUrlProviderFactory,
    serviceMetadataUtils,
    featureTypeMetadataProvider: new FeatureTypeMetadataProvider(modelManager),
  };
}

export type Services = ReturnType<typeof createServices>;
