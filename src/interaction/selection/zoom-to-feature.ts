import {
  type CoordinatesTransformer,
  type CrsBase,
  encloseAreaOf,
  type Feature,
  type Geometry,
  isNearAreaOf,
  wgs84,
} from '../../geo';
import { linesOfItem } from '../../geo/coordinate-extractors';
import type { Listenable } from '../../kernel/contracts';
import { Factory, type FactoryPattern } from '../../kernel/factories';
import type { Lifetime } from '../../kernel/lifetime';
import { PromiseLocker } from '../../kernel/locks';
import { getLogger, logFailure } from '../../kernel/logging';
import type { EastNorthBox, MapAdapter, ScreenPoint } from '../../map';
import { getResolutionsForCRS, getZoomLevel } from '../../map/zoom-levels';
import type { ActiveCameraPositionHandle, CameraChange } from '../../workspace';

export interface ZoomGeometryChangeDescriptionProvider {
  /** Nothing for a feature without a place on the map. */
  getCameraPositionChangeDescription(feature: Feature): Promise<CameraChange | undefined>;
}

export interface PickedFeatures {
  getFeatureCollection(): Promise<readonly Feature[]>;
}

export interface ZoomInputs {
  readonly models: { readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometry'> };
  readonly workspace: {
    readonly activeCameraPositionHandleMain: Pick<ActiveCameraPositionHandle, 'setCameraPosition'>;
  };
  readonly map: {
    getContext(): Promise<{
      readonly mapadapter: Pick<MapAdapter, 'getDisplayCRSEnu' | 'getSize'>;
      readonly minHeight: number;
    }>;
  };
  /** Pixels at the top of the view that a bar covers. */
  readonly getCoveredTop: () => number;
  readonly lifetime: Lifetime;
}

const logger = getLogger('SelectedFeaturesZoomController');

/**
 * Frames the first feature of every pick, one pick after the other.
 * @param extendedProviderPatterns choose another way of framing by the feature's properties
 */
export function SelectedFeaturesZoomController<M extends PickedFeatures>(
  selectedFeaturesHandle: Listenable<{ 'model-changed': M }>,
  inputs: ZoomInputs,
  extendedProviderPatterns: readonly FactoryPattern<ZoomGeometryChangeDescriptionProvider>[] = [],
): void {
  const { workspace, lifetime } = inputs;
  const defaultProvider = DefaultZoomGeometryChangeDescriptionProvider(inputs);
  const providers = new Factory([...extendedProviderPatterns, { creator: () => defaultProvider }]);
  const zoom = new PromiseLocker('SelectedFeaturesZoomController').liftToLocked(async (picked: M) => {
    const [feature] = await picked.getFeatureCollection();
    if (feature === undefined) return;
    const change = await providers
      .create(feature.getProperties())
      .getCameraPositionChangeDescription(feature);
    if (change === undefined || lifetime.hasEnded) return;
    await workspace.activeCameraPositionHandleMain.setCameraPosition(
      change,
      'SelectedFeaturesZoomController',
    );
  });
  lifetime.on(selectedFeaturesHandle, 'model-changed', (_event, picked) =>
    zoom(picked).catch(logFailure(logger, 'Framing the picked feature')),
  );
}

/** Metres. From nearer than this, a point shows too little of what lies around it. */
const nearestHeight = 1500;

/** Frames a feature in the upper half of the view: the lower one is the feature panel's. */
export const DefaultZoomGeometryChangeDescriptionProvider = ({
  models,
  map,
  getCoveredTop,
}: Pick<ZoomInputs, 'models' | 'map' | 'getCoveredTop'>): ZoomGeometryChangeDescriptionProvider => ({
  async getCameraPositionChangeDescription(feature) {
    const geometry = feature.getGeometry();
    if (geometry.getType() === 'Empty') return undefined;
    const { mapadapter, minHeight } = await map.getContext();
    const [crs, size] = await Promise.all([mapadapter.getDisplayCRSEnu(), mapadapter.getSize()]);
    const extentIn = async (target: CrsBase) =>
      findExtent(await models.coordinatesTransformer.transformGeometry(geometry, target));
    const degrees = await extentIn(wgs84('enu'));
    if (degrees === undefined) return undefined;
    const [west, south, east, north] = degrees;
    if (!isNearAreaOf(crs, { west, south, east, north })) return undefined;
    const box = await extentIn(crs);
    if (box === undefined || !isOnMap(box, crs)) return undefined;
    // A box that is smaller than the map can show would put the feature in the middle, at the panel's edge.
    const finestLevel = getZoomLevel(Math.max(nearestHeight, minHeight), size);
    const finestResolution = getResolutionsForCRS(crs)[finestLevel]!;
    return { bbox: frameInUpperHalf(box, size, getCoveredTop(), finestResolution), crs };
  },
});

/** The camera cannot leave the area of a national grid: it would stop at the edge, and show that as the feature's place. */
function isOnMap([minX, minY, maxX, maxY]: EastNorthBox, crs: CrsBase): boolean {
  const area = encloseAreaOf(crs);
  return area === undefined || (minX <= area[2] && maxX >= area[0] && minY <= area[3] && maxY >= area[1]);
}

/** How much of the free part of the upper half a feature may take: the rest keeps it off the edges. */
const share = 0.8;

/** The view of that size, with at least so many units for each pixel, that has the box between the bar and its middle. */
function frameInUpperHalf(
  box: EastNorthBox,
  size: ScreenPoint,
  coveredTop: number,
  finestResolution: number,
): EastNorthBox {
  const [west, south, east, north] = box;
  // A keyboard may leave so little of the view that the bar takes all of its upper half.
  const freeHeight = Math.max(size.y / 2 - coveredTop, size.y / 8);
  const resolution = Math.max(
    (east - west) / (size.x * share),
    (north - south) / (freeHeight * share),
    finestResolution,
  );
  const [x, y] = [(west + east) / 2, (south + north) / 2];
  const [width, height] = [size.x * resolution, size.y * resolution];
  const top = y + (coveredTop + freeHeight / 2) * resolution;
  return [x - width / 2, top - height, x + width / 2, top];
}

function findExtent(geometry: Geometry): EastNorthBox | undefined {
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const [x, y] of linesOfItem(geometry).flat()) {
    [west, south, east, north] = [
      Math.min(west, x),
      Math.min(south, y),
      Math.max(east, x),
      Math.max(north, y),
    ];
  }
  const box = [west, south, east, north] as const;
  return box.every(Number.isFinite) ? box : undefined;
}
