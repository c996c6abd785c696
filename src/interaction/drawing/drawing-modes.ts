import {
  type CrsBase,
  Feature,
  type Geometry,
  LineString,
  type Point,
  Polygon,
  type Position,
} from '../../geo';
import { PromiseLocker } from '../../kernel/locks';
import type { FeatureSetEditor } from './feature-set-editor';

export interface PositionEvent {
  readonly position: Point;
}

/** Turns the positions of one drawing into features. What is drawn stays when the drawing is closed. */
export interface DrawingMode {
  start(): Promise<void>;
  move(event: PositionEvent): Promise<void>;
  put(event: PositionEvent): Promise<void>;
  close(): Promise<void>;
}

type Editor = Pick<FeatureSetEditor, 'insertFeature' | 'deleteFeature'>;

const move = (): Promise<void> => Promise.reject(new Error('NotImplemented'));

export const PointDrawingMode = (editor: Editor): DrawingMode => ({
  start: async () => {},
  move,
  put: async ({ position }) => void (await editor.insertFeature(new Feature(position))),
  close: async () => {},
});

/** One feature that is made anew with every position: a point at first, then the shape of all positions so far. */
function growingShape(
  editor: Editor,
  shapeOf: (crs: CrsBase, positions: readonly Position[]) => Geometry,
): DrawingMode {
  let positions: readonly Position[] = [];
  let drawn: Feature | undefined;
  // The end waits its turn, too, or the last of some quick taps would begin another shape.
  const turns = new PromiseLocker('DrawingMode');
  const forget = turns.liftToLocked(async () => {
    positions = [];
    drawn = undefined;
  });
  const put = turns.liftToLocked(async ({ position }: PositionEvent) => {
    const [former, next] = [drawn, [...positions, position.getCoords()]];
    const geometry = former ? shapeOf(position.getCRS(), next) : position;
    const isSameKind = former?.getGeometry().getType() === geometry.getType();
    const properties = isSameKind ? former?.getProperties() : former ? {} : { tapEvent: true };
    [drawn] = await editor.insertFeature(new Feature(geometry, properties));
    positions = next;
    if (former) await editor.deleteFeature(former.getId()!);
  });
  return { start: forget, move, put, close: forget };
}

export const LineDrawingMode = (editor: Editor): DrawingMode =>
  growingShape(editor, (crs, positions) => new LineString(crs, positions));

export const PolygonDrawingMode = (editor: Editor): DrawingMode =>
  growingShape(editor, (crs, positions) =>
    positions.length < 3 ? new LineString(crs, positions) : new Polygon(crs, [[...positions, positions[0]!]]),
  );
