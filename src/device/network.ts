/*
 * Answers whether the device has a connection, and passes on the moments when that changes. The
 * provider compares the plugin's current type with the constant for no connection at each call, so
 * nothing is cached. The emitter depends on the target's events alone and doesn't ask the plugin,
 * so the two share no state.
 */
import { checkIfIsObject, checkIfIsObjectWithMethods } from '../kernel/checks';
import { AnnouncingSource } from '../kernel/events';
import type { Lifetime } from '../kernel/lifetime';
import type { ConnectionTypes, NetworkInformation } from './bridge';

export class NetworkConnectionStatusProvider {
  constructor(
    private readonly networkInformationPlugin: NetworkInformation,
    private readonly connectionTypes: ConnectionTypes,
  ) {
    checkIfIsObject('networkInformationPlugin', networkInformationPlugin);
    checkIfIsObject('connectionTypes', connectionTypes);
  }

  /** A connection of an unknown type counts, too. */
  readonly isOnline = (): boolean => this.networkInformationPlugin.type !== this.connectionTypes.NONE;
}

/**
 * Both events have an empty payload: the name is the whole message.
 */
type NetworkEvents = Record<'online' | 'offline', Record<string, never>>;

/** Announces "online" and "offline" as the target hears them, until the lifetime ends. */
export class NetworkConnectionStatusEmitter extends AnnouncingSource<NetworkEvents> {
  constructor(networkIndicator: EventTarget, lifetime: Lifetime) {
    super('NetworkConnectionStatusEmitter');
    checkIfIsObjectWithMethods('networkIndicator', networkIndicator, ['addEventListener']);
    for (const event of ['online', 'offline'] as const) {
      lifetime.listen(networkIndicator, event, () => {
        this.announce(event, {});
      });
    }
  }
}
