import { CoordinatesTransformer, Feature, type Point, Polygon, type Position, wgs84 } from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import { PromiseLocker } from '../../kernel/locks';
import { getMetersPerUnit } from '../../map/zoom-levels';
import type { FeatureSetEditorFactory } from '../drawing/temporary-layers';
import type { DevicePosition } from './position-provider';

const zIndex = 1000;

/** Marks a position on the map, with a circle of its accuracy. Showing and hiding take turns. */
export class LocateMeIndicatorController {
  private readonly turns = new PromiseLocker('LocateMeIndicatorController');

  constructor(
    private readonly featureSetEditorFactory: Pick<FeatureSetEditorFactory, 'create' | 'dispose'>,
  ) {}

  /** Takes the place of the last one. */
  readonly show = this.turns.liftToLocked(async (position: DevicePosition): Promise<DevicePosition> => {
    checkThat(isObject(position), 'position has to be an object');
    const { geometry, accuracy } = position;
    checkThat(isObject(geometry), 'position has to have a geometry property that is an object');
    checkThat(Number.isFinite(accuracy), 'position has to have a accuracy propert that is a number');
    const editor = await this.featureSetEditorFactory.create(zIndex);
    await editor.clear();
    await editor.insertFeatures([
      new Feature(circleAround(geometry, accuracy), { type: 'circle' }),
      new Feature(geometry, { type: 'marker' }),
    ]);
    return position;
  });

  readonly hide = this.turns.liftToLocked(() => this.featureSetEditorFactory.dispose());
}

const degreesCrs = wgs84('enu');
const { transformSync } = new CoordinatesTransformer();
const { asin, atan2, cos, sin, PI } = Math;
const radiansPerDegree = PI / 180;

/** All places at that distance on the ground. Given in degrees, it is stretched by a map just as the ground is. */
function circleAround(centre: Point, meters: number): Polygon {
  const [longitude, latitude] = transformSync(centre.getCRS(), degreesCrs, centre.getCoords());
  const start = latitude * radiansPerDegree;
  const arc = (meters / getMetersPerUnit(degreesCrs)) * radiansPerDegree;
  const ring = Array.from({ length: 361 }, (_, degrees): Position => {
    const bearing = (degrees % 360) * radiansPerDegree;
    const end = asin(sin(start) * cos(arc) + cos(start) * sin(arc) * cos(bearing));
    const turn = atan2(sin(bearing) * sin(arc) * cos(start), cos(arc) - sin(start) * sin(end));
    // What reaches past the date line would come out at the other end of the map.
    return [Math.max(-180, Math.min(longitude + turn / radiansPerDegree, 180)), end / radiansPerDegree];
  });
  return new Polygon(degreesCrs, [ring]);
}
