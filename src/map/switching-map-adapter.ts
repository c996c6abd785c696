import type { EventHandler, Listenable } from '../kernel/contracts';
import { getLogger } from '../kernel/logging';
import { createDeferred, keepPending } from '../kernel/promises';
import type { ConfigurationModel } from '../model/application/client-configuration';
import type { FeaturesProvider } from './features/features-provider';
import type { MapAdapter, MapAdapterEvents } from './map-adapter';
import type { MapModeDetector } from './map-mode-detector';

export type MapMode = '2D' | '3D';

/** What belongs to one map: its adapter and whatever stands beside it. */
export interface MapContext {
  readonly mapadapter: MapAdapter;
  readonly featuresProvider: FeaturesProvider;
}

/** Builds the map of each mode; a client without 3D has no creator for it. */
export interface MapCreators<C extends MapContext> {
  readonly '2D': () => Promise<C>;
  readonly '3D'?: (() => Promise<C>) | undefined;
}

interface ConfigurationSource {
  getModelByAlias(category: 'configuration', alias: string): Promise<Pick<ConfigurationModel, 'getUse3D'>>;
}

const logger = getLogger('SwitchingMapAdapter');

/** Stands for the map before there is one: chooses its mode once and hands it out as soon as it is built. */
export class SwitchingMapAdapter<C extends MapContext = MapContext> implements Listenable<MapAdapterEvents> {
  private readonly mode = createDeferred<MapMode>();
  private readonly context = createDeferred<C>();

  constructor(
    private readonly modelManager: ConfigurationSource,
    private readonly modeDetector: Pick<MapModeDetector, 'is3DModeSupported'>,
    private readonly creators: MapCreators<C>,
  ) {
    keepPending(this.mode.promise);
    keepPending(this.context.promise);
  }

  /** Builds the map. A failure is what everybody who waits for the map gets. */
  readonly initMapAdapter = async (): Promise<void> => {
    try {
      const { mode, create } = await this.choose();
      this.mode.resolve(mode);
      this.context.resolve(await create());
    } catch (error) {
      logger.error('The map could not be built', error);
      this.mode.reject(error);
      this.context.reject(error);
    }
  };

  readonly getContext = (): Promise<C> => this.context.promise;
  readonly getMapAdapter = async (): Promise<C['mapadapter']> => (await this.getContext()).mapadapter;
  readonly getMapMode = (): Promise<MapMode> => this.mode.promise;
  readonly getMapAdapterInitializedPromise = async (): Promise<void> =>
    (await this.getMapAdapter()).getInitializedPromise();

  /** Listeners may come before the map does. */
  readonly on = <E extends keyof MapAdapterEvents>(
    event: E,
    handler: EventHandler<E, MapAdapterEvents[E]>,
  ): Promise<void> => keepPending(this.getMapAdapter().then((adapter) => adapter.on(event, handler)));

  readonly off = <E extends keyof MapAdapterEvents>(
    event: E,
    handler: EventHandler<E, MapAdapterEvents[E]>,
  ): Promise<void> => keepPending(this.getMapAdapter().then((adapter) => adapter.off(event, handler)));

  private async choose(): Promise<{ mode: MapMode; create: () => Promise<C> }> {
    const configuration = await this.modelManager.getModelByAlias('configuration', 'clientConfiguration');
    const create3D = this.creators['3D'];
    if (create3D !== undefined && configuration.getUse3D()) {
      if (this.modeDetector.is3DModeSupported()) return { mode: '3D', create: create3D };
      logger.warn('3D map adapter is not supported. Using 2D version.');
    }
    return { mode: '2D', create: this.creators['2D'] };
  }
}
