import { withoutLogins } from '../../kernel/addresses';
import type { ModelOf } from '../document/model-manager';
import { field, kept, requiredReference } from '../kit';
import { KvsService, type ServiceModel } from '../services/services';

/** What the descriptions of feature sources share: their service, and the texts that identify them. */

/** A service that is found at an address. */
export interface AddressedService extends ServiceModel {
  getUrl(): Promise<string | undefined>;
}

/** Any description. Descriptions hold others, so the kinds know it by its category alone. */
export type FeatureSourceModel = ModelOf<'featureSourceDescription'>;

export const service = requiredReference('service').of<AddressedService>();
export const layerName = field<string>();

interface WithService {
  getService(): Promise<AddressedService>;
}

export const serviceUrl = async (model: WithService): Promise<string | undefined> =>
  (await model.getService()).getUrl();

/** What tells a service from others: its address. A storage has none, nor have features in memory. */
export const serviceIdentity = async (model: ServiceModel): Promise<string | undefined> =>
  KvsService.is(model) ? model.getMoniker() : ((await model.getUrl?.()) ?? model.getId());

export const layerMoniker = async (
  model: WithService & { getLayerName(): Promise<string | undefined> },
): Promise<string> => `{${await serviceIdentity(await model.getService())}}${await model.getLayerName()}`;

export const getMonikerByLayer = { getMoniker: kept(layerMoniker) };
export const getMonikerByService = {
  getMoniker: kept(async (model: WithService) => (await serviceUrl(model)) as string),
};

/** A source without a moniker cannot be told apart by one, nor can what is made of it. */
export function monikerOf(source: FeatureSourceModel): Promise<string> {
  if (source.getMoniker === undefined) throw new Error('The feature source has no moniker');
  return source.getMoniker();
}

/** For the log: a moniker may hold its service's address, and that address's query a key. */
export const monikerForLog = (moniker: string): string => withoutLogins(moniker).replace(/\?[^}]*/g, '');
export const quoteMoniker = (moniker: string): string => `"${monikerForLog(moniker)}"`;
