import { Feature, type Point, Polygon, type Position } from '../../geo';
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

/** Round on the map: no account is taken of how its projection stretches the ground. */
function circleAround(centre: Point, meters: number): Polygon {
  const radius = meters / getMetersPerUnit(centre.getCRS());
  const [x, y] = centre.getCoords();
  const ring = Array.from({ length: 361 }, (_, degrees): Position => {
    const angle = ((degrees % 360) * Math.PI) / 180;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  });
  return new Polygon(centre.getCRS(), [ring]);
}
