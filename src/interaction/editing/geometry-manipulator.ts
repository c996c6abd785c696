import { FeatureChunk } from '../../data';
import { LineString, Point, type Position } from '../../geo';
import { type Line, linesOf } from '../../geo/coordinates';
import { checkIfIsString, checkThat } from '../../kernel/checks';
import { Factory } from '../../kernel/factories';
import { getLogger, logFailure } from '../../kernel/logging';
import { DerivedFeatures, type FeatureWriter, type Recipe } from './derived-features';
import {
  canRemoveVertex,
  type EditableGeometry,
  editableTypes,
  insertVertex,
  isRing,
  midpointOf,
  moveVertex,
  removeVertex,
  verticesOf,
} from './vertex-edits';

export interface RemovalFlag {
  readonly isRemoveVertexEnabled?: boolean;
}

/** Where a manipulator shows its geometry, and where it tells whether a vertex may go. */
export interface ManipulatorOutputs {
  readonly vertices: FeatureWriter;
  readonly edges: FeatureWriter;
  readonly fill: FeatureWriter;
  readonly isRemoveVertexEnabledHandle: { loadModel(flag: RemovalFlag): Promise<unknown> };
}

/** A vertex is its own two ends. */
type Handle = readonly [type: 'solid' | 'ghost', isActive: boolean, from: Position, to: Position];

const logger = getLogger('GeometryManipulator');

/**
 * Shows one geometry as handles that can be dragged, with its edges and its fill. A "solid" handle is a vertex; a
 * "ghost" lies halfway between two, and becomes a vertex when it is touched. It knows nothing of the map.
 */
export class GeometryManipulator {
  private readonly handles: DerivedFeatures<Handle>;
  private readonly edges: DerivedFeatures<Line>;
  private readonly fill: DerivedFeatures<[polygon: EditableGeometry]>;
  /**
   * Of the handles along the geometry: vertex n at 2n, the ghost behind it at 2n + 1. A handle keeps its key when
   * others come and go, and with it its feature, which a finger may be holding.
   */
  private keys: number[];
  private keyCount = 0;
  private activeVertex = 0;
  private isRemoveVertexEnabled: boolean | undefined;

  constructor(
    private geometry: EditableGeometry,
    private readonly outputs: ManipulatorOutputs,
  ) {
    const { length } = verticesOf(geometry);
    checkThat(length > 0, 'baseGeometry must have a vertex');
    if (geometry.getType() === 'MultiLineString' && geometry.getCoords().length !== 1) {
      logger.warn(
        'Provided geometry should be multiline with exactly one line string. Geometry manipulation may work incorrectly',
      );
    }
    const crs = geometry.getCRS();
    this.handles = new DerivedFeatures(outputs.vertices, ([type, isActive, from, to]) => {
      return new FeatureChunk(new Point(crs, midpointOf(from, to)), { type, isActive, draggable: true });
    });
    this.edges = new DerivedFeatures(
      outputs.edges,
      (line) => new FeatureChunk(new LineString(crs, line), {}),
    );
    this.fill = new DerivedFeatures(outputs.fill, ([polygon]) => new FeatureChunk(polygon, {}));
    this.keys = Array.from({ length: 2 * length - (isRing(geometry) ? 0 : 1) }, () => this.keyCount++);
    this.show();
  }

  /** Whole: with the holes and the further lines, which have no handles. */
  getGeometry(): EditableGeometry {
    return this.geometry;
  }

  getActiveVertexFeatureId(): string {
    return this.handles.idOf(this.keys[2 * this.activeVertex]!)!;
  }

  getActivePosition(): Position {
    return verticesOf(this.geometry)[this.activeVertex]!;
  }

  hasVertex(vertexFeatureId: string): boolean {
    return this.placeOf(vertexFeatureId) >= 0;
  }

  activateVertex(vertexFeatureId: string): void {
    this.activate(vertexFeatureId);
    this.show();
  }

  /** The point's coordinates are taken as they are. */
  updateVertexPosition(vertexFeatureId: string, point: Point): void {
    const isHeld = vertexFeatureId === this.getActiveVertexFeatureId();
    if (!isHeld) this.activate(vertexFeatureId);
    this.geometry = moveVertex(this.geometry, this.activeVertex, point.getCoords());
    if (isHeld) this.showMove();
    else this.show();
  }

  /** The next vertex becomes the active one, or the last that is left. Does nothing when none can be spared. */
  removeActiveVertex(): void {
    if (!canRemoveVertex(this.geometry)) return;
    this.geometry = removeVertex(this.geometry, this.activeVertex);
    const place = 2 * this.activeVertex;
    if (isRing(this.geometry)) {
      this.keys = [...this.keys.slice(place + 2), ...this.keys.slice(0, place)];
      this.activeVertex = 0;
    } else if (place === this.keys.length - 1) {
      this.keys.splice(place - 1, 2);
      this.activeVertex--;
    } else {
      this.keys.splice(place, 2);
    }
    this.show();
  }

  private placeOf(vertexFeatureId: string): number {
    return this.keys.findIndex((key) => this.handles.idOf(key) === vertexFeatureId);
  }

  private activate(vertexFeatureId: string): void {
    checkIfIsString('vertexFeatureId', vertexFeatureId);
    const place = this.placeOf(vertexFeatureId);
    checkThat(place >= 0, 'vertexFeatureId is unknown to the manipulator');
    this.activeVertex = Math.ceil(place / 2);
    if (place % 2 === 0) return;
    this.geometry = insertVertex(this.geometry, this.activeVertex - 1);
    this.keys.splice(place, 1, this.keyCount++, this.keys[place]!, this.keyCount++);
  }

  private show(): void {
    const vertices = verticesOf(this.geometry);
    this.handles.write(this.keys.map((_key, place) => this.deriveHandle(place, vertices)));
    this.edges.write(this.deriveEdges(vertices, [...vertices.keys()]));
    this.showFill();
    this.announceRemoval(canRemoveVertex(this.geometry));
  }

  /** Only what touches the active vertex: this runs for each move of a finger, and there may be thousands of others. */
  private showMove(): void {
    const { keys, activeVertex } = this;
    const vertices = verticesOf(this.geometry);
    const places = [-1, 0, 1].map((step) => (2 * activeVertex + step + keys.length) % keys.length);
    const sides = [-1, 0].map((step) => (activeVertex + step + vertices.length) % vertices.length);
    this.handles.writeSome(places.map((place) => this.deriveHandle(place, vertices)));
    this.edges.writeSome(this.deriveEdges(vertices, sides));
    this.showFill();
  }

  private showFill(): void {
    if (isRing(this.geometry)) this.fill.write([{ key: 0, inputs: [this.geometry] }]);
  }

  private deriveHandle(place: number, vertices: Line): Recipe<Handle> {
    const from = vertices[Math.floor(place / 2)]!;
    const to = vertices[Math.ceil(place / 2) % vertices.length]!;
    const type = place % 2 === 0 ? 'solid' : 'ghost';
    return { key: this.keys[place]!, inputs: [type, place === 2 * this.activeVertex, from, to] };
  }

  /** A ring has an edge for each of the sides, which begin at these vertices; a line is one edge. */
  private deriveEdges(vertices: Line, sides: readonly number[]): Recipe<Line>[] {
    const { geometry, keys } = this;
    if (geometry.getType() === 'Point') return [];
    if (!isRing(geometry)) return linesOf(geometry.getCoords()).map((line, key) => ({ key, inputs: line }));
    return sides.map((at) => ({
      key: keys[2 * at]!,
      inputs: [vertices[at]!, vertices[(at + 1) % vertices.length]!],
    }));
  }

  private announceRemoval(isRemoveVertexEnabled: boolean): void {
    if (isRemoveVertexEnabled === this.isRemoveVertexEnabled) return;
    this.isRemoveVertexEnabled = isRemoveVertexEnabled;
    this.outputs.isRemoveVertexEnabledHandle
      .loadModel({ isRemoveVertexEnabled })
      .catch(logFailure(logger, 'A handler of the removal flag'));
  }
}

/** Has no row for several points, several polygons or a collection. */
export const geometryManipulatorFactory = new Factory<GeometryManipulator>(
  editableTypes.map((geometryType) => ({
    pattern: [{ geometryType }],
    creator: (_pattern: unknown, geometry: EditableGeometry, outputs: ManipulatorOutputs) =>
      new GeometryManipulator(geometry, outputs),
  })),
);
