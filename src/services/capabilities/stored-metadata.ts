/*
 * Reads service and endpoint metadata from the service model itself and turns them into plain
 * assets. One factory makes both readers, which differ in the getter they call and the name in
 * their error.
 */
import { isAbsent, isObject } from '../../kernel/checks';
import type { Serialisable } from '../../model/kit';
import type { ServiceModel } from '../../model/services/services';
import type { MetadataSource } from './capabilities';

const readStored =
  (
    name: 'serviceMetadata' | 'endpointMetadata',
    read: (service: ServiceModel) => Promise<Serialisable | null> | undefined,
  ) =>
  async (serviceModel: ServiceModel): Promise<object> => {
    if (!isObject(serviceModel)) throw new Error('InvalidArgument: Invalid serviceModel provided.');
    // The getter is optional on a service; a missing one gives undefined, which is rejected below
    // just like null.
    const metadata = await read(serviceModel);
    if (isAbsent(metadata)) throw new Error(`InvalidArgument: Invalid ${name}Model provided.`);
    return metadata.toAsset();
  };

/** What the configuration holds about its services; fails for those of which it holds nothing. */
export const storedMetadata: MetadataSource = {
  getServiceMetadata: readStored('serviceMetadata', (service) => service.getServiceMetadata?.()),
  getEndpointMetadata: readStored('endpointMetadata', (service) => service.getEndpointMetadata?.()),
};
