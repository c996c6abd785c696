import type L from 'leaflet';
import { lastValueFrom, type Observable, Subject, takeUntil, throwError, timeout, toArray } from 'rxjs';
import type { Feature, Wgs84Box } from '../../../geo';
import { errorText } from '../../../kernel/errors';
import { getLogger, logFailure } from '../../../kernel/logging';
import { Turns } from '../../../kernel/turns';
import { monikerForLog } from '../../../model/sources/source-kit';
import type { EastNorthBox } from '../../map-adapter';
import type { LayerStyles } from '../../styles/composers';
import { coversMostOf, firstPause, nextPause, retryEvent, tellFailure, tellRecovery } from '../layer-status';
import { encloseView } from '../widget-crs';
import { type FeatureLayerContext, Map2DFeatureLayer } from './feature-layer';

/** The features of a source within a box. */
export type FeaturesReader = (box: Wgs84Box) => Observable<Feature>;

/** What edits made of features since a read began; null for deleted ones. The read may know nothing of it. */
type Edits = Map<string, Feature | null>;

const logger = getLogger('Map2DReadWriteFeatureLayer');

/** Milliseconds without an answer after which the legend is told, and after which the read has failed. */
const longWait = 30_000;
const longestWait = 300_000;

const silence = (wait: number): Error => new Error(`ConnectionError: no answer within ${wait} ms`);

const contains = (outer: Wgs84Box, inner: Wgs84Box): boolean =>
  inner.south >= outer.south &&
  inner.west >= outer.west &&
  inner.north <= outer.north &&
  inner.east <= outer.east;

const eastNorth = ({ west, south, east, north }: Wgs84Box): EastNorthBox => [west, south, east, north];

/** A vector layer that holds the features of the view: it reads when the view leaves what it has read. */
export class Map2DReadWriteFeatureLayer extends Map2DFeatureLayer {
  private readonly readEnds = new Subject<void>();
  /** Of the read that counts; nothing between reads. */
  private edits: Edits | undefined;
  private cachedBox: Wgs84Box | undefined;
  /** Of the read under way, until that has been told as silent. */
  private awaitedBox: Wgs84Box | undefined;
  /** The view has moved on from that box. */
  private isBehind = false;
  private pause = firstPause;
  private cancelRetry: (() => void) | undefined;
  /** From the first of the reads that have had no answer: a moving map begins one after the other. */
  private cancelWatch: (() => void) | undefined;

  constructor(
    moniker: string,
    styles: LayerStyles,
    context: FeatureLayerContext,
    private readonly readFeatures: FeaturesReader,
  ) {
    super(moniker, styles, context);
  }

  override onAdd(map: L.Map): this {
    super.onAdd(map);
    map.on('moveend', this.followMove, this).on(retryEvent, this.redraw, this);
    this.redraw();
    return this;
  }

  override onRemove(map: L.Map): this {
    map.off('moveend', this.followMove, this).off(retryEvent, this.redraw, this);
    this.endRead();
    this.endWatch();
    return super.onRemove(map);
  }

  /** Reads the view anew. Never fails: a failure is told to the legend. */
  redraw(): Promise<void> {
    this.retryIcons();
    // What lies outside the view goes with this read, so the next move must read again.
    this.cachedBox = undefined;
    return this.map === undefined ? Promise.resolve() : this.reload(encloseView(this.map));
  }

  override insertFeatures(features: readonly Feature[]): Promise<void> {
    for (const feature of features) this.edits?.set(feature.getId()!, feature);
    return super.insertFeatures(features);
  }

  override updateFeatures(features: readonly Feature[]): Promise<void> {
    for (const feature of features) this.edits?.set(feature.getId()!, feature);
    return super.updateFeatures(features);
  }

  override deleteFeaturesByIds(featureIds: readonly string[]): Promise<readonly string[]> {
    for (const id of featureIds) this.edits?.set(id, null);
    return super.deleteFeaturesByIds(featureIds);
  }

  private followMove(): void {
    const view = encloseView(this.map!);
    if (view === undefined || (this.cachedBox !== undefined && contains(this.cachedBox, view))) return;
    this.isBehind =
      this.awaitedBox !== undefined && coversMostOf(eastNorth(this.awaitedBox), eastNorth(view));
    if (this.isBehind) return;
    this.cachedBox = view;
    this.reload(view);
  }

  /** Asks for the latest view, if the map has moved during the wait. */
  private stopAwaiting(): void {
    const { isBehind } = this;
    this.awaitedBox = undefined;
    this.isBehind = false;
    if (isBehind) this.followMove();
  }

  private endRead(): void {
    this.edits = undefined;
    this.awaitedBox = undefined;
    this.isBehind = false;
    this.cancelRetry?.();
    this.readEnds.next();
  }

  /** The read goes on, since a large answer may be on its way. But any move now asks anew. */
  private watchForSilence(): void {
    this.cancelWatch ??= this.context.lifetime.timeout(() => {
      this.endWatch();
      this.cachedBox = undefined;
      tellFailure(this, { error: silence(longWait) });
      this.stopAwaiting();
    }, longWait);
  }

  private endWatch(): void {
    this.cancelWatch?.();
    this.cancelWatch = undefined;
  }

  private reload(view: Wgs84Box | undefined): Promise<void> {
    this.endRead();
    const edits: Edits = new Map();
    this.edits = edits;
    this.awaitedBox = view;
    this.fire('loading');
    this.watchForSilence();
    return this.load(view, edits)
      .catch(logFailure(logger, `Drawing the layer ${monikerForLog(this.moniker)}`))
      .then(() => {
        if (this.edits !== edits) return;
        this.edits = undefined;
        this.endWatch();
        this.fire('load');
        if (this.edits === undefined) this.stopAwaiting();
      });
  }

  private async load(view: Wgs84Box | undefined, edits: Edits): Promise<void> {
    if (view === undefined) return;
    const counts = (): boolean => this.edits === edits;
    const apply = (features: readonly Feature[]): Promise<void> =>
      this.inTurn(async () => {
        if (counts()) await this.keepOnly(this.withEdits(features, edits), new Turns(counts));
      }).catch((error) => {
        if (counts()) throw error;
      });
    let features: Feature[];
    try {
      features = await lastValueFrom(
        this.readFeatures(view).pipe(
          takeUntil(this.readEnds),
          toArray(),
          timeout({ first: longestWait, with: () => throwError(() => silence(longestWait)) }),
        ),
      );
    } catch (error) {
      if (!counts()) return;
      this.cachedBox = undefined;
      if (errorText(error).includes('InterruptedException')) return;
      logger.warn(`A layer ${monikerForLog(this.moniker)} cannot be redrawn: ${errorText(error)}`);
      this.cancelRetry = this.context.lifetime.timeout(() => this.redraw(), this.pause);
      this.pause = nextPause(this.pause);
      await apply([]);
      if (counts()) tellFailure(this, { error });
      return;
    }
    await apply(features);
    if (!counts()) return;
    this.pause = firstPause;
    const error = this.whyNothingIsDrawn();
    if (error === undefined) tellRecovery(this);
    else tellFailure(this, { error });
  }

  private withEdits(features: readonly Feature[], edits: Edits): Map<string, Feature> {
    const byId = new Map<string, Feature>();
    for (const feature of features) byId.set(feature.getId()!, feature);
    for (const [id, edited] of edits) {
      if (edited === null) byId.delete(id);
      else if (byId.has(id) || this.isSettled(id)) byId.set(id, edited);
    }
    return byId;
  }
}
