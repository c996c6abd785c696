import { hasMethod } from '../../kernel/checks';
import type { TypeNameModel } from '../attributes/feature-type-metadata';
import { kept, type ModelSource } from '../kit';
import { type AddressedService, serviceIdentity } from './source-kit';

/** A feature type of a service. */
export interface ServedType {
  getTypeName(): Promise<TypeNameModel>;
  getService(): Promise<AddressedService>;
}

interface TypeIdentity {
  readonly name: string;
  readonly service: string | undefined;
}

async function identify(type: ServedType): Promise<TypeIdentity> {
  const typeName = await type.getTypeName();
  // A broken service fails where it is asked. Its type still has a name.
  const service = await type
    .getService()
    .then(serviceIdentity)
    .catch(() => undefined);
  return { name: `{${await typeName.getNamespace()}}${await typeName.getLocalName()}`, service };
}

/**
 * A feature type is known by "{namespace}name", which several services may use. The first of them keeps it, since
 * scripts name it so; the others get "#2", "#3" behind it, which no type's name can hold.
 */
export class TypeMonikers {
  private readonly servicesByName = new Map<string, TypeIdentity['service'][]>();

  /** The configured types come first, in their order; any other when it is first asked for. */
  constructor(configured: readonly TypeIdentity[] = []) {
    for (const identity of configured) this.enter(identity);
  }

  async monikerOf(type: ServedType): Promise<string> {
    return this.enter(await identify(type));
  }

  private enter({ name, service }: TypeIdentity): string {
    const services = this.servicesByName.get(name) ?? [];
    this.servicesByName.set(name, services);
    if (!services.includes(service)) services.push(service);
    const place = services.indexOf(service) + 1;
    return place === 1 ? name : `${name}#${place}`;
  }
}

/** Those of one configuration load. */
export const typeMonikersOf = kept(async (modelManager: ModelSource): Promise<TypeMonikers> => {
  const sources: readonly unknown[] =
    (await modelManager.getConfiguredModels?.('featureSourceDescription')) ?? [];
  const types = sources.filter((source) => hasMethod(source, 'getTypeMonikers')) as unknown as ServedType[];
  const identities = await Promise.all(types.map((type) => identify(type).catch(() => undefined)));
  return new TypeMonikers(identities.filter((identity) => identity !== undefined));
});
