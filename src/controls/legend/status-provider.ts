/*
 * Joins the map adapters into one source of layer status. The constructor waits for the adapters
 * and announces their status events again under the same names, while the queries await the same
 * promise, so an early question is answered once every map is there. If one adapter fails to
 * arrive, each query rejects.
 */
import { checkThat } from '../../kernel/checks';
import type { Listenable } from '../../kernel/contracts';
import { AnnouncingSource } from '../../kernel/events';
import type { Lifetime } from '../../kernel/lifetime';
import { logFailure } from '../../kernel/logging';
import type { MapAdapter, MapAdapterEvents, NoDisplayReason } from '../../map';
import type { LegendEntryModelBase } from '../../model/legends/legends';

/**
 * Both the event type and the subscriptions are derived from this list.
 */
const statusEvents = [
  'legendentryloading',
  'legendentryload',
  'alllegendentriesloaded',
  'legendentriesdisplaychanged',
] as const;

export type LegendStatusEvents = Pick<MapAdapterEvents, (typeof statusEvents)[number]>;

type StatusSource = Listenable<MapAdapterEvents> &
  Pick<MapAdapter, 'getNoDisplayReason' | 'getNoDisplayDetail' | 'isLegendEntryLoading'>;

/** Passes on what the maps tell of the legend's layers: which are loading, which are shown, and why not. */
export class LegendStatusProvider extends AnnouncingSource<LegendStatusEvents> {
  private readonly adapters: Promise<readonly StatusSource[]>;

  constructor(maps: readonly { getMapAdapter(): Promise<StatusSource> }[], lifetime: Lifetime) {
    checkThat(maps.length > 0, 'No switchingMapAdapters provided');
    super('LegendStatusProvider');
    this.adapters = Promise.all(
      maps.map(async (map) => {
        const adapter = await map.getMapAdapter();
        // Each adapter is followed as soon as it arrives, without waiting for the others.
        for (const event of statusEvents) {
          lifetime.on(adapter, event, (_event, payload) => this.announce(event, payload));
        }
        return adapter;
      }),
    );
    // Only logs: the promise kept in the field stays rejected for the queries.
    this.adapters.catch(logFailure(this.logger, 'Waiting for the map'));
  }

  /** The reason of the first map that has one. */
  readonly getNoDisplayReason = async (entry: LegendEntryModelBase): Promise<NoDisplayReason | null> =>
    (await this.adapters).map((adapter) => adapter.getNoDisplayReason(entry)).find(Boolean) ?? null;

  /**
   * The first detail that isn't empty counts.
   */
  readonly getNoDisplayDetail = async (entry: LegendEntryModelBase): Promise<string | undefined> =>
    (await this.adapters).map((adapter) => adapter.getNoDisplayDetail(entry)).find(Boolean);

  /**
   * One map that still loads the entry is enough.
   */
  readonly isLoading = async (entry: LegendEntryModelBase): Promise<boolean> =>
    (await this.adapters).some((adapter) => adapter.isLegendEntryLoading(entry));
}
