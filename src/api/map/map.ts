/*
 * Builds the `Map` member of the script API: reads of the map's state, camera moves, a reload, and
 * two calls that only throw. Each move passes its check in `moves.ts`, is brought to the form of a
 * `MapMove`, and ends in `move`. That function waits for its turn in the view, works out a target
 * in latitude and longitude, and gives it to the workspace's camera, not to the adapter. Most
 * reads take turns through the same view, while `getMode` and the reload ask the map directly.
 */
import { type Box, type CrsBase, latLngDefinition, latLngOf, lngLatDefinition } from '../../geo';
import { checkThat, isAbsent } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import type { MapAdapter } from '../../map';
import type { CameraChange } from '../../workspace/active-camera';
import { fireCallback } from '../callbacks';
import type { MapBox, MapMove, MapView, MapViewApi, ZoomLevels } from '../contract/map';
import { createMember } from '../members';
import {
  type Convention,
  callbackRule,
  createOperations,
  later,
  mandatory,
  textAfter,
  unchecked,
} from '../operations';
import {
  checkCenter,
  checkMove,
  checkPan,
  checkZoom,
  hasBoxInDegrees,
  type PanConfig,
  panToMove,
  type ZoomConfig,
  zoomToMove,
} from './moves';
import { checkIsPlace, type ScriptView, toMapPoint, toPoint, type ViewRooms } from './view';

const logger = getLogger('Map');
const notImplemented = 'This API is not yet implemented';

/**
 * A read answers through its callback alone, so the callback is mandatory and there is no errback
 * to check.
 */
const reading: Convention = { ...later, errback: 'none', callback: mandatory(callbackRule) };
const failure = textAfter('Error while map transform: ');

/**
 * The warning is logged before the operation runs, so it appears even if the arguments are then
 * refused. What the operation returns is dropped.
 */
const deprecated =
  <Args extends unknown[]>(name: string, operation: (...args: Args) => void) =>
  (...args: Args): void => {
    logger.warn(
      `[DEPRECATED] ${name} API is deprecated and WILL BE REMOVED in future versions. Don't use it.`,
    );
    operation(...args);
  };

/** `more` are members that stand in `map` and are initialized with it. */
export function createMapApi<More extends object>(
  rooms: ViewRooms,
  view: ScriptView,
  more: More,
): MapViewApi & More {
  const { map, models, workspace, lifetime } = rooms;
  const { crsManager, coordinatesTransformer, boundingBoxConverter } = models;
  const operation = createOperations('Map', lifetime, later);
  // Puts the result of one adapter read under `info`, as scripts expect it: a zoom level of 7
  // arrives as { info: 7 }.
  const readAdapter = <T>(read: (adapter: MapAdapter) => Promise<T>) =>
    view.inTurn(async (adapter) => ({ info: await read(adapter) }));

  // `crs` has to be the display CRS: `bbox` comes from the adapter in that CRS, and the centre
  // must match it. The height is awaited first, then the three other reads run side by side.
  async function describeView(adapter: MapAdapter, crs: CrsBase): Promise<MapView> {
    const height = await adapter.getHeight();
    const [centre, bbox, inDegrees] = await Promise.all([
      view.findCentre(adapter, crs),
      adapter.getBoundingBoxInDisplayCrs(),
      adapter.getBoundingBoxGeometry(),
    ]);
    // The target CRS is taken from the adapter's own box, so that the centre and the bbox under
    // `wgs84` share one reference and axis order.
    const lngLat = await coordinatesTransformer.transformGeometry(centre, inDegrees.getCRS());
    return {
      crs: crs.getCode(),
      height,
      center: toMapPoint(centre),
      bbox: [...bbox],
      wgs84: { crs: 'WGS:84', center: toMapPoint(lngLat), bbox: [...inDegrees.getCoords()] as MapBox },
    };
  }

  // Resolves each axis by itself: a given coordinate wins, otherwise the offset is added to the
  // current centre. With the centre at 100, 200, a config of { x: 150, offsetY: -20 } leads to
  // 150, 180. With neither, as in a plain zoom, the centre stays where it is.
  async function findPlace(config: MapMove, adapter: MapAdapter, displayCrs: CrsBase): Promise<CameraChange> {
    const current = toMapPoint(await view.findCentre(adapter, displayCrs));
    const x = config.x ?? current.x + (config.offsetX ?? 0);
    const y = config.y ?? current.y + (config.offsetY ?? 0);
    const latLng = crsManager.getCRS(latLngDefinition);
    const centre = await coordinatesTransformer.transformGeometry(toPoint({ x, y }, displayCrs), latLng);
    // Runs on the transformed coordinates and before the camera is touched, so a refused place
    // leaves the camera as it was.
    checkIsPlace(centre.getCoords());
    return latLngOf(centre.getCoords(), 'neu');
  }

  async function findBox(
    config: MapMove,
    boxCrs: CrsBase | Promise<CrsBase>,
    displayCrs: CrsBase,
  ): Promise<CameraChange> {
    const corners = [config.minX, config.minY, config.maxX, config.maxY] as Box;
    // A box in degrees goes through the display CRS as well, so both kinds of box take the same
    // last step to latitude and longitude.
    const shown = await boundingBoxConverter.convert(corners, boxCrs, displayCrs);
    const bbox = await boundingBoxConverter.convert(shown, displayCrs, crsManager.getCRS(latLngDefinition));
    checkIsPlace(bbox);
    return { bbox };
  }

  /** Done when the camera has the change; the map follows it. */
  function move(given: MapMove, isBoxInDegrees = false): Promise<void> {
    // The script may go on to change its record while this waits for its turn.
    const config = { ...given };
    return view.inTurn(async (adapter, displayCrs) => {
      // Read within the turn and not at the time of the call, because `zoomFactor` multiplies the
      // height that the map has when the move is carried out.
      const currentHeight = await adapter.getHeight();
      // Looking at `minX` alone is enough: `checkMove` lets a box through only with all four
      // corners.
      const target = isAbsent(config.minX)
        ? await findPlace(config, adapter, displayCrs)
        : await findBox(
            config,
            isBoxInDegrees ? crsManager.getCRS(lngLatDefinition) : displayCrs,
            displayCrs,
          );
      const { height, zoomFactor, yaw, pitch, roll, animationTime, token } = config;
      // A given height wins, otherwise the current one is scaled: 1000 with a `zoomFactor` of 0.5
      // gives 500. A box comes with neither, since `checkMove` refuses that mix, and so carries
      // the current height unchanged. Without `animationTime` the camera gets 0.
      await workspace.activeCameraPositionHandleMain.setCameraPosition(
        {
          ...target,
          crs: await crsManager.getCRS(latLngDefinition),
          height: height ?? currentHeight * (zoomFactor ?? 1),
          yaw,
          pitch,
          roll,
          animationTime: animationTime ?? 0,
        },
        token ?? 'API',
      );
    });
  }

  const reload = operation({ takes: 0, run: async () => (await map.getMapAdapter()).reload() });

  const operations: MapViewApi = {
    info: operation({
      ...reading,
      takes: 0,
      run: () => view.inTurn(async (adapter, crs) => ({ info: await describeView(adapter, crs) })),
    }),
    getMode: operation({ ...reading, takes: 0, run: async () => ({ mode: await map.getMapMode() }) }),

    center: operation({ takes: 1, check: checkCenter, run: (config: MapMove) => move(config), failure }),
    pan: operation({
      takes: 1,
      check: checkPan,
      run: (config: PanConfig) => move(panToMove(config)),
      failure,
    }),
    zoom: operation({
      takes: 1,
      check: checkZoom,
      // The flag is read from the config as the script gave it, because the four corners alone do
      // not tell which CRS they are in.
      run: (config: ZoomConfig) => move(zoomToMove(config), hasBoxInDegrees(config)),
      failure,
    }),
    transform: operation({
      errback: unchecked,
      callback: unchecked,
      takes: 1,
      check: checkMove,
      run: (config: MapMove) => move(config),
      failure,
    }),

    refresh: () => reload(),

    getZoomLevels: deprecated(
      'getZoomLevels',
      operation({
        ...reading,
        takes: 0,
        run: () => readAdapter(async (adapter): Promise<ZoomLevels> => [...(await adapter.getZoomLevels())]),
      }),
    ),
    getCurrentZoomLevel: deprecated(
      'getCurrentZoomLevel',
      operation({ ...reading, takes: 0, run: () => readAdapter((adapter) => adapter.getCurrentZoomLevel()) }),
    ),
    setZoomLevels: deprecated(
      'setZoomLevels',
      operation({
        ...reading,
        isCallbackCheckedLast: true,
        takes: 1,
        check: (levels) => checkThat(Array.isArray(levels), 'levels has to be an array'),
        run: ([lowest, highest]: ZoomLevels) =>
          readAdapter((adapter) => adapter.setZoomLevels([lowest, highest])),
      }),
    ),

    featureInfo(_config, _callback, errback) {
      // The errback has to be told first, as the throw ends the call. The script gets the same
      // text both ways.
      fireCallback.fail(errback, {}, notImplemented, logger);
      throw new Error(notImplemented);
    },
    setMode() {
      throw new Error(notImplemented);
    },
  };
  // `more` is spread last, so a member in it replaces an operation of the same name.
  return createMember('Map', { ...operations, ...more }, view.ready);
}
