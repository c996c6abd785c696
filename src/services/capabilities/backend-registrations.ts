import { isAbsent, type PlainObject } from '../../kernel/checks';
import type { HttpClient } from '../../kernel/http';
import { PromiseMemo } from '../../kernel/memoizator';
import type { QaptServiceModel, ServiceModel, WmtsServiceModel } from '../../model/services/services';
import type { AddressedService } from '../../model/sources/source-kit';
import type { EndpointMetadata, MetadataSource, OperationRecord, ServiceMetadata } from './capabilities';

/** What the backend found out about a service, and how it reaches it from now on. */
export interface Registration extends EndpointMetadata {
  readonly serviceMetadata: ServiceMetadata;
}

interface RegistrationAnswer extends Registration {
  readonly error?: string | null;
}

interface ListedOperation {
  readonly get?: string;
  readonly post?: string;
  readonly formats?: readonly string[];
}

const withFormats = (operation: ListedOperation | null): OperationRecord =>
  operation === null
    ? {}
    : {
        endpoints: { get: operation.get, post: operation.post },
        parameters: { formats: operation.formats },
      };
const endpointsAlone = (endpoints: ListedOperation | null): OperationRecord => ({ endpoints });

/** How each kind of service is described to the backend, and how the backend lists its operations. */
const kinds = {
  wms: {
    describe: async (service: AddressedService) => ({ url: await service.getUrl(), version: '1.1.1' }),
    readOperation: withFormats,
  },
  wfs: {
    describe: async (service: AddressedService) => ({ url: await service.getUrl(), version: '1.1.0' }),
    readOperation: endpointsAlone,
  },
  wmts: {
    describe: async (service: WmtsServiceModel) => ({
      url: await service.getCapabilitiesUrl(),
      version: '1.0.0',
    }),
    readOperation: withFormats,
  },
  qapt: {
    describe: async (service: QaptServiceModel) => ({
      url: await service.getUrl(),
      application: await service.getApplication(),
    }),
    readOperation: endpointsAlone,
  },
};

export interface BackendRegistrations extends MetadataSource {
  register(serviceModel: ServiceModel): Promise<Registration>;
}

/**
 * Registers the services of one kind with the backend, each once and none behind another. One that failed is tried
 * again with the next question: the network, or the service, may be back by then.
 */
export function createBackendRegistrations(
  kind: keyof typeof kinds,
  backendClient: HttpClient,
): BackendRegistrations {
  const { describe, readOperation } = kinds[kind];

  const send = async (description: PlainObject): Promise<Registration> => {
    const answer = (await backendClient({
      method: 'PUT',
      path: `connection/${kind}`,
      headers: { 'Content-Type': 'application/json; charset=utf-8' },
      entity: { ...description, auth: { type: 'none' } },
    })) as RegistrationAnswer;
    if (!isAbsent(answer.error)) throw new Error(answer.error);
    const { operationsMetadata } = answer.serviceMetadata;
    const operations = Object.entries(operationsMetadata ?? {}).map(([name, operation]) => [
      name,
      readOperation(operation as ListedOperation | null),
    ]);
    return {
      ...answer,
      serviceMetadata: { ...answer.serviceMetadata, operationsMetadata: Object.fromEntries(operations) },
    };
  };
  const registrations = new PromiseMemo<string, Registration>();
  const register = async (serviceModel: ServiceModel): Promise<Registration> => {
    const description = await describe(serviceModel as never);
    // A service without an id, or with that of another, is known by its description.
    return registrations.get(JSON.stringify([serviceModel.getId(), description]), () => send(description));
  };

  return {
    register,
    getServiceMetadata: async (serviceModel) => (await register(serviceModel)).serviceMetadata,
    getEndpointMetadata: async (serviceModel) => {
      const { providesAccessControlHeaders, connectionId } = await register(serviceModel);
      return { providesAccessControlHeaders, connectionId };
    },
  };
}
