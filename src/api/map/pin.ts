/*
 * Builds the `Map.Pin` member, with which scripts add, hide and clear features on a pin layer of
 * the map. One layer is made from the widget in the map's context, so creating the member waits
 * for that context. An operation checks its argument, takes what it needs from it at once, and
 * changes the layer when its turn in the view comes. The layer in its turn moves the camera
 * through `centerOn`, which waits for a turn like the rest.
 */
import { type CrsBase, lngLatDefinition, Point } from '../../geo';
import { isAbsent, isFunction } from '../../kernel/checks';
import { cloneObject } from '../../kernel/objects';
import { PinLayer, type PinnedGeoJson } from '../../map/leaflet/pins';
import type { MapPinApi, PinConfig, PinIconConfig } from '../contract/pins';
import { createMember } from '../members';
import { createOperations, refuseUnless, unchecked } from '../operations';
import type { ScriptView, ViewRooms } from './view';

type Visibility = Parameters<MapPinApi['setVisibility']>[0];

/**
 * No icon at all is fine. One with `html` needs just an anchor, so { html: 'A', anchor: [0, 0] }
 * passes without a size; one without `html` needs `url`, `size` and `anchor`.
 */
function checkIcon(icon: PinIconConfig | null | undefined): void {
  if (isAbsent(icon)) return;
  const { html, url, size, anchor, shadowUrl, shadowSize, shadowAnchor } = icon;
  if (isAbsent(html)) {
    refuseUnless(
      !isAbsent(url) && Array.isArray(size) && Array.isArray(anchor),
      'Invalid parameter: config icon need to have url, size and anchor specified',
    );
  } else {
    refuseUnless(Array.isArray(anchor), 'Invalid parameter: config html label need to have anchor specified');
  }
  // Applies to both kinds of icon: a shadow brings its own need for a size and an anchor.
  refuseUnless(
    isAbsent(shadowUrl) || (Array.isArray(shadowSize) && Array.isArray(shadowAnchor)),
    'Invalid parameter: config shadow icon need to have url, size and anchor specified',
  );
}

const checkCallback = (callback: unknown): void =>
  refuseUnless(
    isAbsent(callback) || isFunction(callback),
    'Invalid parameter: callback should be a function',
  );

/**
 * A null or missing config gives undefined, which the check in `setVisibility` then refuses as not
 * boolean.
 */
const isVisible = (config: Visibility) => (typeof config === 'boolean' ? config : config?.visibility);

export async function createPinApi(
  { models: { crsManager, coordinatesTransformer }, workspace, map, lifetime }: ViewRooms,
  view: ScriptView,
): Promise<MapPinApi> {
  // The callback may be left out here, and null counts as left out. `add` replaces this rule with
  // `unchecked`.
  const operation = createOperations('MapPin', lifetime, {
    delivery: 'later',
    errback: 'none',
    callback: checkCallback,
    isCallbackCheckedLast: true,
  });
  const pins = new PinLayer({
    widget: (await map.getContext()).widget,
    // After a zoom to a box, the camera's own height is not the one that the map shows.
    centerOn: (place) =>
      view.inTurn(async (adapter) =>
        workspace.activeCameraPositionHandleMain.setCameraPosition(
          { ...place, height: await adapter.getHeight() },
          'api',
        ),
      ),
  });

  // GeoJSON wins over `x` and `y` if both are given. Text is parsed here, within the turn, so
  // malformed JSON fails the operation later and not at the call.
  async function readGeoJson({ geojson, x, y }: PinConfig, displayCrs: CrsBase): Promise<PinnedGeoJson> {
    if (!isAbsent(geojson)) return typeof geojson === 'string' ? JSON.parse(geojson) : geojson;
    refuseUnless(
      Number.isFinite(x) && Number.isFinite(y),
      'Invalid parameter: config need to have GeoJSON property or x/y coordinates',
    );
    // The script's `x` and `y` are in the display CRS. The check above has made sure that both are
    // numbers, which is what the `!` relies on.
    const point = new Point(displayCrs, [x!, y!]);
    // GeoJSON puts longitude before latitude, hence this definition and not the latitude-first
    // one.
    const lngLat = await coordinatesTransformer.transformGeometry(point, crsManager.getCRS(lngLatDefinition));
    return { type: 'Point', coordinates: [...lngLat.getCoords()] as number[] };
  }

  // Each reads its record within the call: the script may fill it anew while the change waits for its turn.
  return createMember('Map.Pin', {
    add: operation({
      takes: 1,
      callback: unchecked,
      // Looks at the icon alone. A missing config passes, becomes an empty record in `run`, and is
      // refused by `readGeoJson` for having neither GeoJSON nor coordinates.
      check: (config) => checkIcon(config?.icon),
      run(config: PinConfig) {
        const { geojson, x, y, icon, actions, featureClassId } = config ?? {};
        const own = cloneObject({ place: { geojson, x, y } as PinConfig, icon, actions });
        return view.inTurn(async (_adapter, displayCrs) => {
          // Done before the layer is touched, so a config that cannot be read adds nothing.
          const geoJson = await readGeoJson(own.place, displayCrs);
          await pins.addGeoJsonFeatures(geoJson, own.actions, featureClassId, own.icon);
        });
      },
    }),

    setVisibility: operation({
      takes: 1,
      check: (config) =>
        refuseUnless(
          typeof isVisible(config) === 'boolean',
          'Invalid parameter: config has to be boolean value or object with visibility boolean property',
        ),
      run(config: Visibility) {
        // Taken at the call as a plain boolean: both true and { visibility: true } give true.
        const visibility = isVisible(config);
        return view.inTurn(() => pins.setGeoJsonLayerVisibility(visibility));
      },
    }),

    clear: operation({
      takes: 1,
      run(config: Parameters<MapPinApi['clear']>[0]) {
        // Without a config or an id the layer is given undefined.
        const featureClassId = config?.featureClassId;
        return view.inTurn(() => pins.clearGeoJsonFeatures(featureClassId));
      },
    }),
  });
}
