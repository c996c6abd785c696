import type { FormatTranslatorRepository } from '../../geo/formats';
import type { Factory } from '../../kernel/factories';
import type { Models } from '../../model/models';
import type { ServiceRecord } from '../../model/services/services';
import type { CapabilitiesDetectorBase, ServiceMetadata } from '../capabilities/capabilities';
import type { createOperationUrlProviderFactory, OperationUrlProvider } from '../operation-addresses';
import type { FormatNegotiator } from './answers';
import type { ConnectionClientProvider } from './connection-clients';

/** What the clients of OGC services work with. */
export interface ClientInputs {
  readonly models: Pick<Models, 'modelManager' | 'crsManager' | 'coordinatesTransformer'>;
  readonly capabilitiesDetectorFactory: Factory<CapabilitiesDetectorBase>;
  readonly operationUrlProviderFactory: ReturnType<typeof createOperationUrlProviderFactory>;
  readonly formatTranslatorRepository: FormatTranslatorRepository;
  readonly formatNegotiator: FormatNegotiator;
  readonly connectionClientProvider: ConnectionClientProvider;
}

/** What a service offers, and where it is called. */
export async function lookUpService(
  serviceAsset: ServiceRecord,
  { models, capabilitiesDetectorFactory, operationUrlProviderFactory }: ClientInputs,
): Promise<{ metadata: ServiceMetadata; addresses: OperationUrlProvider }> {
  const detector = capabilitiesDetectorFactory.create(serviceAsset, capabilitiesDetectorFactory);
  const [metadata, addresses] = await Promise.all([
    models.modelManager.getModel('service', serviceAsset).then((model) => detector.getServiceMetadata(model)),
    operationUrlProviderFactory.create(serviceAsset, detector),
  ]);
  return { metadata, addresses };
}
