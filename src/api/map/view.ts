import { type CrsBase, Point } from '../../geo';
import { checkThat } from '../../kernel/checks';
import type { Pending } from '../../kernel/promises';
import { SerialQueue } from '../../kernel/queues';
import type { MapAdapter } from '../../map';
import type { MapPoint } from '../contract/map';
import type { ApiRooms } from '../inputs';
import { checkMapIsOpen } from '../operations';

export type ViewRooms = Pick<ApiRooms, 'map' | 'models' | 'workspace' | 'lifetime'>;

export function toMapPoint(point: Point): MapPoint {
  const [x, y] = point.getCoords();
  return { x, y };
}

/** The map's view as scripts share it: their moves and readings take turns, each when the map has followed the last. */
export class ScriptView {
  /** Fulfilled when the map shows its first camera position. */
  readonly ready: Promise<void>;
  private readonly turns = new SerialQueue();

  constructor(private readonly rooms: ViewRooms) {
    this.ready = rooms.map.getMapAdapter().then((adapter) => adapter.getCameraPositionModelSetPromise());
  }

  inTurn<T>(work: (adapter: MapAdapter, displayCrs: CrsBase) => Pending<T>): Promise<T> {
    const { map, workspace, lifetime } = this.rooms;
    return this.turns.run(async () => {
      const adapter = await map.getMapAdapter();
      await adapter.waitForCamera();
      checkMapIsOpen(lifetime);
      return work(adapter, await workspace.currentCrsProvider.getCurrentDisplayCrs());
    });
  }

  /**
   * The map stands on whole pixels, which from high up are miles wide. While it shows the camera's place, that is the
   * exact centre, and a zoom after a move finds the house that was meant.
   */
  async findCentre(adapter: MapAdapter, crs: CrsBase): Promise<Point> {
    const { workspace, models } = this.rooms;
    const camera = await workspace.activeCameraPositionHandleMain.getCameraPosition();
    const meant = await camera.getGeoPosition();
    const [pixel, size] = await Promise.all([
      adapter.getScreenCoordinatesForPosition(meant),
      adapter.getSize(),
    ]);
    const isShown = Math.abs(pixel.x - size.x / 2) <= 2 && Math.abs(pixel.y - size.y / 2) <= 2;
    return models.coordinatesTransformer.transformGeometry(isShown ? meant : adapter.getCenter(), crs);
  }
}

/** Coordinates from a script, which may be anything. */
export function toPoint({ x, y }: MapPoint, crs: CrsBase): Point {
  checkThat(Number.isFinite(x) && Number.isFinite(y), 'x and y have to be numbers');
  return new Point(crs, [x, y]);
}

export const placeRule = 'the coordinates are no place on the earth';

/** Numbers far outside a projection come out of it as infinities, which the camera would take and never lose. */
export function checkIsPlace(coordinates: readonly (number | undefined)[]): void {
  checkThat(coordinates.every(Number.isFinite), placeRule);
}
