import L from 'leaflet';
import {
  BoundingBox,
  type CoordinatesTransformer,
  type CrsBase,
  converterBetween,
  type Feature,
  MapSpaceCRS,
  Point,
} from '../../../geo';
import { checkThat } from '../../../kernel/checks';
import { errorText } from '../../../kernel/errors';
import type { Lifetime } from '../../../kernel/lifetime';
import { PromiseLocker } from '../../../kernel/locks';
import { getLogger, logFailure } from '../../../kernel/logging';
import type { Pending } from '../../../kernel/promises';
import { atOnce, type Steps, Turns } from '../../../kernel/turns';
import { monikerForLog } from '../../../model/sources/source-kit';
import type { WritableFeatureLayer } from '../../features/appending-strategies';
import type { Map2DWfsLayerManager, RegisteredLayer } from '../../features/layer-registry';
import { FeatureMetadata, type MapGesture, type MapGestures } from '../../gestures';
import type { LayerStyles, StaticStyle } from '../../styles/composers';
import { ShapeCanvas } from '../shape-canvas';
import { crsOf, encloseView, holdInWorld } from '../widget-crs';
import { chooseHandles, giveToNearest, isHandle } from './handles';
import type { FeaturePreprocessor } from './instant-popups';
import { createLabel, type Label } from './labels';
import type { Look, Map2DStyleHelper } from './looks';
import {
  areAlike,
  copyShape,
  createShapes,
  IconMarker,
  isPointShape,
  type PlaceConverter,
  type Shape,
} from './shapes';

/** What all vector layers of a map share. */
export interface FeatureLayerContext {
  /** EPSG:4326 with the latitude first, as the widget takes positions. */
  readonly crs: CrsBase;
  readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometrySync'>;
  readonly layerManager: Map2DWfsLayerManager<Map2DFeatureLayer>;
  readonly styleHelper: Map2DStyleHelper;
  readonly featurePreprocessors: readonly FeaturePreprocessor[];
  readonly eventDispatcherManager: MapGestures['eventDispatcherManager'];
  /** Told when labels may have to come, go or move. */
  readonly placeLabels: () => void;
  readonly lifetime: Lifetime;
}

/** A feature with what shows it. One that cannot be drawn has no shapes, until an edit or a read mends it. */
interface Member {
  /** In the CRS in which it came. Few features are ever asked for, and only those are converted as a whole. */
  readonly feature: Feature;
  readonly shapes: readonly Shape[];
  readonly look?: Look;
  readonly label?: Label | undefined;
  /** A handle that gets its shape once the view reaches it. */
  readonly isSetAside?: boolean;
}

/** One shape that a finger may mean. */
export interface Target {
  readonly layer: Map2DFeatureLayer;
  readonly featureId: string;
  readonly shape: Shape;
}

/** Why the icons of styles could not be had, for one batch: else each of its features would ask and wait anew. */
type IconFaults = Map<StaticStyle, unknown>;

const logger = getLogger('Map2DFeatureLayer');
/** The widget orders icons by their height on the screen. A step of priority outweighs any screen. */
const iconsPerPriority = 10_000;
const dragGestures: readonly MapGesture[] = ['dragstart', 'drag', 'dragend'];

/** Shows features of one source, each by its id. Its changes are carried out one after the other, as asked for. */
export class Map2DFeatureLayer extends L.Layer implements RegisteredLayer, WritableFeatureLayer {
  priority: number | undefined;
  protected map: L.Map | undefined;
  private readonly members = new Map<string, Member>();
  private readonly changes = new PromiseLocker('Map2DFeatureLayer');
  private readonly converted = new WeakMap<Feature, Feature>();
  /** Finding one costs more than using it. */
  private readonly converters = new WeakMap<CrsBase, PlaceConverter>();
  private hasWarned = false;
  /** Why the first feature of the last read was left out. */
  private firstFault: unknown;

  constructor(
    readonly moniker: string,
    private readonly styles: LayerStyles,
    protected readonly context: FeatureLayerContext,
  ) {
    super();
  }

  override onAdd(map: L.Map): this {
    this.map = map;
    this.context.layerManager.addLayer(this);
    map.on('moveend', this.context.placeLabels, this).on('moveend', this.showHandlesInView, this);
    for (const [id, member] of this.members) this.show(id, member);
    this.arrange();
    // Off the map, the layer has heard nothing of the selection.
    this.refreshFeatures([...this.members.keys()]).catch(logFailure(logger, 'Styling the features'));
    this.showHandlesInView();
    return this;
  }

  override onRemove(map: L.Map): this {
    for (const member of this.members.values()) this.hide(member);
    this.map = undefined;
    this.context.layerManager.removeLayer(this);
    map.off('moveend', this.context.placeLabels, this).off('moveend', this.showHandlesInView, this);
    this.context.placeLabels();
    return this;
  }

  getMap(): L.Map | undefined {
    return this.map;
  }

  /** Counts also when it is set before the layer is on a map. */
  setZIndex(zIndex: number): void {
    checkThat(typeof zIndex === 'number', 'zIndex must be an integer');
    if (zIndex === this.priority) return;
    this.priority = zIndex;
    if (this.map === undefined) return;
    for (const { shape } of this.getTargets()) this.liftIcon(shape);
    this.context.layerManager.updateOrder();
    this.context.placeLabels();
  }

  bringToFront(): void {
    for (const { shapes } of this.members.values()) {
      for (const shape of shapes) if (shape instanceof L.Path) shape.bringToFront();
    }
  }

  getFeatures(featureIds?: ReadonlySet<string>): Feature[] {
    return [...this.members]
      .filter(([id, member]) => isDrawn(member) && (featureIds?.has(id) ?? true))
      .map(([, { feature }]) => this.inOwnCrs(feature));
  }

  /** The ids of the features that are drawn. It does not wait for changes under way. */
  async getAllFeatures(): Promise<string[]> {
    return [...this.members.keys()].filter((id) => this.draws(id));
  }

  /** Of the map's view, not of the features. */
  async getBoundingBox(): Promise<BoundingBox> {
    const view = this.map && encloseView(this.map);
    if (view === undefined)
      throw new Error(`InvalidState: The layer ${monikerForLog(this.moniker)} has no view`);
    return new BoundingBox(this.context.crs, [view.south, view.west, view.north, view.east]);
  }

  /** Whether a gesture's feature is this layer's very own: another layer over the same source has its own copy. */
  holds(feature: Feature): boolean {
    const member = this.members.get(feature.getId()!);
    return member !== undefined && this.converted.get(member.feature) === feature;
  }

  getLabels(): Label[] {
    const labels: Label[] = [];
    for (const { label } of this.members.values()) if (label !== undefined) labels.push(label);
    return labels;
  }

  /** From the lowest up. */
  *getTargets(): Iterable<Target> {
    for (const [featureId, { shapes }] of this.members) {
      for (const shape of shapes) yield { layer: this, featureId, shape };
    }
  }

  /** A feature that a read has brought already is replaced. */
  insertFeatures(features: readonly Feature[]): Promise<void> {
    return this.inTurn(() => this.change(features));
  }

  /** Passes over features that the layer does not hold. */
  updateFeatures(features: readonly Feature[]): Promise<void> {
    return this.inTurn(() => this.change(features.filter((feature) => this.members.has(feature.getId()!))));
  }

  /** Passes over ids that the layer does not hold, and answers all. */
  async deleteFeaturesByIds(featureIds: readonly string[]): Promise<readonly string[]> {
    await this.inTurn(() => this.change([], featureIds));
    return featureIds;
  }

  async deleteFeatures(features: readonly Feature[]): Promise<void> {
    await this.deleteFeaturesByIds(features.map((feature) => feature.getId()!));
  }

  deleteAllFeatures(): Promise<void> {
    return this.inTurn(() => this.change([], [...this.members.keys()]));
  }

  /** A feature whose new style cannot be drawn keeps its look. */
  refreshFeatures(featureIds: readonly string[]): Promise<void> {
    return this.inTurn(async () => {
      const features = featureIds.flatMap((id) => this.members.get(id)?.feature ?? []);
      this.commit((await this.prepare(features)).filter(isDrawn), []);
    });
  }

  /** Tells the group of the layer's source, once the widget has handled the pointer's event. */
  fireGestures(gestures: readonly MapGesture[], { featureId, shape }: Target, pointer?: L.LatLng): void {
    const { crs, eventDispatcherManager, lifetime } = this.context;
    const feature = this.members.get(featureId)?.feature;
    const place = isPointShape(shape) ? shape.getLatLng() : pointer;
    if (feature === undefined || place === undefined) return;
    for (const gesture of gestures) {
      const event = {
        feature: this.inOwnCrs(feature),
        metadata: new FeatureMetadata(this.moniker),
        position: new Point(crs, [place.lat, place.lng]),
      };
      const fire = (): void => {
        if (lifetime.hasEnded) return;
        eventDispatcherManager
          .getDispatcherForGroup(this.moniker)
          .fireEvent(gesture, event)
          .catch(logFailure(logger, `A listener of "${gesture}"`));
      };
      // A task of its own would come after the frame, and what follows a dragged point would lag one behind it.
      if (dragGestures.includes(gesture)) queueMicrotask(fire);
      else lifetime.timeout(fire, 0);
    }
  }

  protected retryIcons(): void {
    for (const { shape } of this.getTargets()) if (shape instanceof IconMarker) shape.retry();
  }

  protected inTurn(change: () => Promise<void>): Promise<void> {
    return this.changes.liftToLocked(change)();
  }

  /**
   * To be called in turn: makes these the layer's features, and leaves those alone that it draws already. When it is
   * broken off, the layer holds some of the old ones or some of the new ones, until the next call.
   */
  protected async keepOnly(features: ReadonlyMap<string, Feature>, turns: Turns): Promise<void> {
    this.firstFault = undefined;
    const fresh = [...features.values()].filter((feature) => !this.isSettled(feature.getId()!));
    const goneIds = [...this.members.keys()].filter((id) => !features.has(id));
    const steps = this.handOver(await this.prepare(fresh, turns), goneIds);
    const canvas = this.map?.options.renderer;
    await turns.run(canvas instanceof ShapeCanvas ? canvas.paintAfter(steps) : steps);
  }

  /** Nothing unless the last read has brought features and all were left out. */
  protected whyNothingIsDrawn(): unknown {
    if (this.firstFault === undefined) return undefined;
    return [...this.members.keys()].some((id) => this.isSettled(id)) ? undefined : this.firstFault;
  }

  /** Whether the feature is drawn, or will be as soon as the view reaches it. */
  protected isSettled(featureId: string): boolean {
    return this.draws(featureId) || this.members.get(featureId)?.isSetAside === true;
  }

  private draws(featureId: string): boolean {
    const member = this.members.get(featureId);
    return member !== undefined && isDrawn(member);
  }

  private chooseHandles(handles: readonly Feature[]): Set<Feature> {
    return chooseHandles(handles, this.map, (crs) => this.converterFor(crs));
  }

  /** Only a move of the map takes elements away: an edit must not take one from under the finger. */
  private showHandlesInView(): void {
    this.inTurn(async () => {
      const handles = [...this.members.values()].map(({ feature }) => feature).filter(isHandle);
      const chosen = this.chooseHandles(handles);
      const gone = handles.filter((handle) => !chosen.has(handle) && this.draws(handle.getId()!));
      this.commit([...gone.map(setAside), ...(await this.prepare([...chosen]))], []);
    }).catch(logFailure(logger, 'Showing the handles in view'));
  }

  private converterFor(source: CrsBase): PlaceConverter {
    if (!this.converters.has(source)) {
      const { crs } = this.context;
      checkThat(
        source instanceof MapSpaceCRS && crs instanceof MapSpaceCRS,
        `${source.getCode()} is no CRS of maps`,
      );
      this.converters.set(source, converterBetween(source, crs));
    }
    return this.converters.get(source)!;
  }

  private inOwnCrs(feature: Feature): Feature {
    const { coordinatesTransformer, crs } = this.context;
    if (!this.converted.has(feature))
      this.converted.set(feature, coordinatesTransformer.transformGeometrySync(feature, crs));
    return this.converted.get(feature)!;
  }

  private async change(features: readonly Feature[], goneIds: readonly string[] = []): Promise<void> {
    this.commit(await this.prepare(features), goneIds);
  }

  /** Makes shapes off the map, and gives the page its turn in between. It waits only for features that need it. */
  private async prepare(features: readonly Feature[], turns = new Turns()): Promise<Member[]> {
    const members: Member[] = [];
    const faults: IconFaults = new Map();
    const newHandles = features.filter((feature) => isHandle(feature) && !this.draws(feature.getId()!));
    const [waiting, chosen] = [new Set(newHandles), this.chooseHandles(newHandles)];
    for (const [at, feature] of features.entries()) {
      if (beginsStep(at) && turns.isOver()) await turns.next();
      try {
        const isLeftForLater = waiting.has(feature) && !chosen.has(feature);
        const made = isLeftForLater ? setAside(feature) : this.createMember(feature, faults);
        const member = made instanceof Promise ? await made : made;
        if (member !== undefined) members.push(member);
      } catch (error) {
        const member = this.leaveOut(feature, error);
        if (feature.getId()) members.push(member);
      }
    }
    return members;
  }

  private createMember(feature: Feature, faults: IconFaults): Pending<Member | undefined> {
    const id = feature.getId();
    checkThat(id !== null, 'feature id must be provided');
    checkThat(id !== '', 'feature id must not be empty');
    const { layerManager, styleHelper } = this.context;
    const style = this.styles[layerManager.getFeatureState(this.moniker, id)](feature);
    if (faults.has(style)) throw faults.get(style);
    const look = styleHelper.translate(style);
    if (!(look instanceof Promise)) return this.createShaped(feature, look);
    look.catch((error) => faults.set(style, error));
    return look.then((known) => this.createShaped(feature, known));
  }

  /** Nothing when the layer shows the feature so already. */
  private createShaped(feature: Feature, look: Look): Pending<Member | undefined> {
    const held = this.members.get(feature.getId()!);
    if (held?.feature === feature && held.look === look) return undefined;
    const shapes = createShapes(feature, look, this.converterFor(feature.getCRS()));
    const member = { feature, shapes, look, label: createLabel(feature, look.label, shapes[0]!) };
    return held !== undefined && isDrawn(held) ? member : this.preprocess(member, 0);
  }

  private preprocess(member: Member, step: number): Pending<Member> {
    const preprocessor = this.context.featurePreprocessors[step];
    if (preprocessor === undefined) return member;
    const work = preprocessor(member.shapes[0]!, member.feature);
    return work instanceof Promise
      ? work.then(() => this.preprocess(member, step + 1))
      : this.preprocess(member, step + 1);
  }

  /** In one step, so that no frame shows half of a change. */
  private commit(members: readonly Member[], goneIds: readonly string[]): void {
    atOnce(this.handOver(members, goneIds));
  }

  /** No pause at icons: they are elements, and each frame in between would lay out and paint all that stand. */
  private *handOver(members: readonly Member[], goneIds: readonly string[]): Steps<void> {
    let hasGrown = false;
    try {
      for (const [at, id] of goneIds.entries()) {
        if (beginsStep(at) && !this.members.get(id)?.look?.icon) yield;
        this.drop(id);
      }
      for (const [at, member] of members.entries()) {
        if (beginsStep(at) && !member.look?.icon) yield;
        hasGrown = this.put(member) || hasGrown;
      }
    } finally {
      if (hasGrown) this.arrange();
      else if (members.length + goneIds.length > 0) this.context.placeLabels();
    }
  }

  /** Answers whether the map has got new shapes by it. */
  private put(member: Member): boolean {
    const id = member.feature.getId()!;
    const former = this.members.get(id);
    if (former !== undefined && areAlike(former.shapes, member.shapes)) {
      for (const [at, shape] of former.shapes.entries()) copyShape(shape, member.shapes[at]!, member.look!);
      const label = member.label && { ...member.label, shape: former.shapes[0]! };
      this.members.set(id, { ...member, shapes: former.shapes, label });
      return false;
    }
    if (former !== undefined) this.drop(id);
    this.members.set(id, member);
    if (member.look?.icon)
      for (const shape of member.shapes) this.followDragging({ layer: this, featureId: id, shape });
    this.show(id, member);
    return true;
  }

  private arrange(): void {
    if (this.map === undefined) return;
    this.context.layerManager.updateOrder(this);
    this.context.placeLabels();
  }

  private show(id: string, member: Member): void {
    try {
      for (const shape of member.shapes) {
        this.liftIcon(shape);
        this.map?.addLayer(shape);
      }
    } catch (error) {
      // The map's coordinate system has no place for it.
      this.hide(member);
      this.members.set(id, this.leaveOut(member.feature, error));
    }
  }

  private drop(id: string): void {
    this.hide(this.members.get(id));
    this.members.delete(id);
  }

  private hide(member: Member | undefined): void {
    for (const shape of member?.shapes ?? []) shape.remove();
  }

  private liftIcon(shape: Shape): void {
    if (shape instanceof IconMarker)
      shape.setZIndexOffset(Math.round((this.priority ?? -1) * iconsPerPriority));
  }

  private followDragging(target: Target): void {
    const { shape } = target;
    if (!(shape instanceof IconMarker && shape.options.draggable)) return;
    shape.on('add', () => giveToNearest(shape, this.map!));
    let start = 0;
    for (const gesture of dragGestures) {
      shape.on(gesture, () => {
        const [crs, place] = [crsOf(this.map!), shape.getLatLng()];
        if (gesture === 'dragstart') start = place.lng;
        const held = holdInWorld(crs, place);
        // Data may have longitudes from 0 to 360, which a projected map answers as -180 to 180. The edge is rounded.
        if (Math.abs(start) > 180.000001)
          held.lng = place.lng + (crs.world ? 0 : Math.round((start - place.lng) / 360) * 360);
        if (!held.equals(place)) shape.setLatLng(held);
        this.fireGestures([gesture], target);
      });
    }
  }

  private leaveOut(feature: Feature, error: unknown): Member {
    if (!this.hasWarned) {
      logger.warn(
        `The layer ${monikerForLog(this.moniker)} cannot draw some features, the first of them ${feature.getId()}: ${errorText(error)}`,
      );
    }
    this.hasWarned = true;
    this.firstFault ??= error;
    return { feature, shapes: [] };
  }
}

/** A handful of features is one step, so that a small change never waits. */
const beginsStep = (at: number): boolean => at > 0 && at % 16 === 0;

const setAside = (feature: Feature): Member => ({ feature, shapes: [], isSetAside: true });

const isDrawn = ({ shapes }: Member): boolean => shapes.length > 0;
