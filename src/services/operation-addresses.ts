import { checkIfIsNonEmptyString, InvalidArgument, isAbsent, isObject } from '../kernel/checks';
import { AsyncFactory, type Creator, type Factory } from '../kernel/factories';
import { joinPath, pathSegment } from '../kernel/http';
import { ownAtPath, ownMember } from '../kernel/objects';
import type { ModelManager } from '../model/document/model-manager';
import type { ServiceRecord } from '../model/services/services';
import { type BackendConnectionManager, getClientConfiguration } from './backend-connection-manager';
import type { CapabilitiesDetectorBase, MetadataSource, ServiceMetadata } from './capabilities/capabilities';

type Models = Pick<ModelManager, 'getModel' | 'getModelByAlias'>;

/** Tells where one service is called. */
export interface OperationUrlProvider {
  /** An operation such as "getFeature" and how it is sent, "get" or "post"; of a file, what to do with it alone. */
  getUrl(operationType: string, methodType?: string): Promise<string>;
}

const endpointsOf = ({ operationsMetadata }: ServiceMetadata, operationType: string): unknown =>
  ownMember(ownMember(operationsMetadata, operationType), 'endpoints');

/** The address that the service itself names. */
export class OgcOperationUrlProvider implements OperationUrlProvider {
  constructor(
    protected readonly serviceAsset: ServiceRecord,
    protected readonly capabilitiesDetector: MetadataSource,
    protected readonly modelManager: Models,
  ) {
    for (const [name, value] of Object.entries({ serviceAsset, capabilitiesDetector, modelManager })) {
      if (!isObject(value)) throw new InvalidArgument(`${name} must be an object`);
    }
  }

  async getUrl(operationType: string, methodType: string): Promise<string> {
    for (const [name, value] of Object.entries({ operationType, methodType })) {
      if (typeof value !== 'string') throw new InvalidArgument(`Invalid ${name} provided.`);
    }
    const serviceModel = await this.modelManager.getModel('service', this.serviceAsset);
    const metadata = await this.capabilitiesDetector.getServiceMetadata(serviceModel);
    const endpoints = endpointsOf(metadata, operationType);
    if (!isObject(endpoints)) throw new InvalidArgument(`Endpoints for ${operationType} must be provided`);
    const url = ownMember(endpoints, methodType.toLowerCase());
    if (typeof url === 'string') return url;
    throw new InvalidArgument(`${methodType.toUpperCase()} url for ${operationType} is not defined`);
  }
}

/** The same, or the backend's, which forwards requests that the page may not send to the service. */
export class BackendProxyOgcOperationUrlProvider extends OgcOperationUrlProvider {
  constructor(
    serviceAsset: ServiceRecord,
    capabilitiesDetector: MetadataSource,
    modelManager: Models,
    private readonly backendConnectionManager: Pick<BackendConnectionManager, 'getBackendUrlPromise'>,
    private readonly isSecureOriginProvider: () => boolean,
  ) {
    super(serviceAsset, capabilitiesDetector, modelManager);
  }

  override getUrl(operationType: string, methodType: string): Promise<string> {
    checkIfIsNonEmptyString('operationType', operationType);
    checkIfIsNonEmptyString('methodType', methodType);
    return this.findUrl(operationType, methodType);
  }

  private async findUrl(operationType: string, methodType: string): Promise<string> {
    const serviceModel = await this.modelManager.getModel('service', this.serviceAsset);
    const [{ providesAccessControlHeaders, connectionId }, metadata] = await Promise.all([
      this.capabilitiesDetector.getEndpointMetadata(serviceModel),
      this.capabilitiesDetector.getServiceMetadata(serviceModel),
    ]);
    const url = ownMember(endpointsOf(metadata, operationType), methodType.toLowerCase());
    if (typeof url !== 'string') throw new InvalidArgument(`methodType "${methodType}" is not supported`);
    // Pages from secure addresses may not load from others.
    const isBlocked = this.isSecureOriginProvider() && /^http:/i.test(url);
    return providesAccessControlHeaders === false || isBlocked ? this.proxyUrl(connectionId) : url;
  }

  private async proxyUrl(connectionId: string | undefined): Promise<string> {
    const base = await this.backendConnectionManager.getBackendUrlPromise();
    if (base === undefined || isAbsent(connectionId)) {
      const { id } = this.serviceAsset;
      throw new Error(
        `InvalidState: Only the backend reaches the service ${id}, and it has no connection to it`,
      );
    }
    return joinPath(base, `proxy/${pathSegment(connectionId)}`);
  }
}

const fileMethods = ['get', 'insert', 'delete'] as const;

/** A file is read and written at its own address. */
export class GeoJsonFileOperationUrlProvider implements OperationUrlProvider {
  constructor(private readonly serviceAsset: ServiceRecord) {}

  getUrl(methodType: (typeof fileMethods)[number]): Promise<string> {
    if (!fileMethods.includes(methodType)) throw new InvalidArgument('Invalid methodType provided.');
    return Promise.resolve(this.serviceAsset.url ?? '');
  }
}

interface AddressInputs {
  readonly modelManager: Models;
  readonly backendConnectionManager: Pick<BackendConnectionManager, 'getBackendUrlPromise'>;
  readonly isSecureOriginProvider: () => boolean;
}

/** Chooses by the service's record; `create` takes that and the service's capabilities detector. */
export function createOperationUrlProviderFactory({
  modelManager,
  backendConnectionManager,
  isSecureOriginProvider,
}: AddressInputs) {
  const ogc: Creator<Promise<OperationUrlProvider>> = async (
    serviceAsset: ServiceRecord,
    detector: MetadataSource,
  ) =>
    (await getClientConfiguration(modelManager)).getUseProxy()
      ? new BackendProxyOgcOperationUrlProvider(
          serviceAsset,
          detector,
          modelManager,
          backendConnectionManager,
          isSecureOriginProvider,
        )
      : new OgcOperationUrlProvider(serviceAsset, detector, modelManager);
  const ogcTypes = ['zentroPlatformService', 'wfsService', 'wmsService', 'qaptService', 'wmtsService'];
  return new AsyncFactory<OperationUrlProvider>([
    {
      pattern: [{ type: 'geoJsonFileService' }],
      creator: (serviceAsset: ServiceRecord) => new GeoJsonFileOperationUrlProvider(serviceAsset),
    },
    ...ogcTypes.map((type) => ({ pattern: [{ type }], creator: ogc })),
  ]);
}

interface UtilsInputs {
  readonly modelManager: Models;
  readonly capabilitiesDetectorFactory: Factory<CapabilitiesDetectorBase>;
  readonly operationUrlProviderFactory: ReturnType<typeof createOperationUrlProviderFactory>;
}

/** Single questions about a service of which only the record is at hand. */
export function createServiceMetadataUtils({
  modelManager,
  capabilitiesDetectorFactory,
  operationUrlProviderFactory,
}: UtilsInputs) {
  return {
    /** The path is written like "contents[0].name". */
    getServiceMetadataProperty: async (
      serviceAsset: ServiceRecord,
      propertyPath: string,
    ): Promise<unknown> => {
      const serviceModel = await modelManager.getModel('service', serviceAsset);
      const metadata = await capabilitiesDetectorFactory
        .create(serviceAsset)
        .getServiceMetadata(serviceModel);
      return ownAtPath(metadata, propertyPath.replace(/\[(\d+)\]/g, '.$1'));
    },
    getOperationUrl: async (
      serviceAsset: ServiceRecord,
      operationType: string,
      methodType: string,
    ): Promise<string> => {
      const detector = capabilitiesDetectorFactory.create(serviceAsset);
      const provider = await operationUrlProviderFactory.create(serviceAsset, detector);
      return provider.getUrl(operationType, methodType);
    },
  };
}
