import type L from 'leaflet';
import { firstPause, nextPause, retryEvent, tellFailure, tellRecovery } from '../layer-status';
import { findFault, type PictureFault } from './picture-faults';

/** Nothing where there is no picture, and nothing wrong with that. The signal tells when it is no longer wanted. */
export type AddressFinder = (signal: AbortSignal) => string | undefined | Promise<string | undefined>;

export type PictureState = 'loading' | 'shown' | 'empty' | 'failed';

interface Load {
  readonly image: HTMLImageElement;
  readonly findAddress: AddressFinder;
  /** Called again for each further attempt. */
  readonly onSettled: (state: PictureState) => void;
  attempt?: AbortController;
  state: PictureState;
  /** Known at once where there was no address. An image does not tell why it failed. */
  fault?: PictureFault | undefined;
}

/** Milliseconds in which a picture must begin to arrive. It may stand in a row with the others of its server. */
const longestSilence = 60_000;

/** Fills the images of one layer, asks again for those that fail, and tells the legend what the view lacks. */
export class PictureLoader {
  private readonly loads = new Map<HTMLElement, Load>();
  private map: L.Map | undefined;
  private pause = firstPause;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private inquiry: AbortController | undefined;

  constructor(private readonly layer: L.Layer & { getMap(): L.Map }) {
    const events = {
      [retryEvent]: () => this.retry(this.findAll('failed')),
      moveend: () => this.judgeSoon(),
    };
    layer.on('add', () => {
      this.map = layer.getMap().on(events);
    });
    layer.on('remove', () => {
      this.map?.off(events);
      this.map = undefined;
      this.inquiry?.abort();
      clearTimeout(this.retryTimer);
      this.retryTimer = undefined;
    });
  }

  load(image: HTMLImageElement, findAddress: AddressFinder, onSettled: Load['onSettled']): void {
    const load: Load = { image, findAddress, onSettled, state: 'loading' };
    this.loads.set(image, load);
    this.attempt(load);
  }

  drop(image: HTMLElement): void {
    this.loads.get(image)?.attempt?.abort();
    this.loads.delete(image);
  }

  private attempt(load: Load): void {
    const attempt = new AbortController();
    Object.assign(load, { attempt, state: 'loading', fault: undefined });
    const settle = (state: PictureState, fault?: PictureFault): void => {
      if (attempt.signal.aborted) return;
      attempt.abort();
      Object.assign(load, { state, fault });
      load.onSettled(state);
      this.judge();
    };
    const request = async (): Promise<void> => {
      const found = load.findAddress(attempt.signal);
      const address = typeof found === 'string' ? found : await found;
      if (address === undefined) settle('empty');
      else if (!attempt.signal.aborted) fill(load.image, address, attempt.signal, settle);
    };
    request().catch((error) => settle('failed', { error }));
  }

  /** After the layer has followed the move. */
  private judgeSoon(): void {
    queueMicrotask(() => this.judge());
  }

  /** Once nothing is on its way any more. */
  private judge(): void {
    if (this.map === undefined || this.findAll('loading').length > 0) return;
    this.inquiry?.abort();
    const failed = this.findAll('failed');
    if (failed.length === 0) this.pause = firstPause;
    else this.retryLater();
    const lacking = failed.find(this.isInView);
    if (lacking === undefined) tellRecovery(this.layer);
    else this.inquire(lacking);
  }

  /** One picture speaks for all. Holes in a layer that has others to show are the edge of its data. */
  private async inquire(load: Load): Promise<void> {
    this.inquiry = new AbortController();
    const { signal } = this.inquiry;
    const fault = load.fault ?? (await findFault(load.image.src, signal));
    if (signal.aborted || load.state !== 'failed') return;
    load.fault = fault;
    if (fault.isHole && this.findAll('shown').some(this.isInView)) tellRecovery(this.layer);
    else tellFailure(this.layer, fault);
  }

  private retryLater(): void {
    this.retryTimer ??= setTimeout(() => {
      this.retryTimer = undefined;
      this.pause = nextPause(this.pause);
      this.retry(this.findAll('failed').filter(this.isInView));
    }, this.pause);
  }

  private retry(loads: readonly Load[]): void {
    for (const load of loads) this.attempt(load);
  }

  private findAll(wanted: PictureState): Load[] {
    return [...this.loads.values()].filter(({ state }) => state === wanted);
  }

  private readonly isInView = ({ image }: Load): boolean => {
    const view = this.map!.getContainer().getBoundingClientRect();
    const { left, top, right, bottom } = image.getBoundingClientRect();
    return left < view.right && right > view.left && top < view.bottom && bottom > view.top;
  };
}

function fill(
  image: HTMLImageElement,
  address: string,
  ended: AbortSignal,
  settle: (state: PictureState, fault?: PictureFault) => void,
): void {
  const timer = setTimeout(() => {
    if (image.naturalWidth > 0) return;
    settle('failed', { error: new Error(`ConnectionError: no answer within ${longestSilence} ms`) });
    // Frees its connection.
    image.removeAttribute('src');
  }, longestSilence);
  ended.addEventListener('abort', () => clearTimeout(timer));
  image.onload = () => settle('shown');
  image.onerror = () => settle('failed');
  image.src = address;
}
