/*
 * Assembles the API that scripts get for one map application by calling the factory of each member
 * and gathering the results in one record. The factories draw on the same rooms, while the view
 * and the GeoJSON output are made here once and handed to those that need them. The answer is a
 * promise because the pin member has to be awaited.
 */
import type { ApiModules } from './contract';
import { createDynamicFeatureEventsApi } from './features/dynamic-events';
import { createEventsApi } from './features/events';
import { createFeaturesApi, createSelectedFeaturesApi, createSelectionApi } from './features/features';
import { createGeoJsonOutput } from './geojson-output';
import type { ApiRooms, ApiSharedParts } from './inputs';
import { createLegendApi } from './legend/legend';
import { createQueriesApi } from './legend/queries';
import { createCrsApi } from './map/crs';
import { createMapApi } from './map/map';
import { createPinApi } from './map/pin';
import { createPositionApi } from './map/position';
import { createUtilsApi } from './map/utils';
import { ScriptView } from './map/view';
import { createSearchApi } from './search';
import { createConfigurationApi } from './session/configuration';
import { createUserApi } from './session/user';
import { createUiApi } from './ui';

/** The members of the API over one map application. Nothing of this is built until a script has registered. */
export async function createApiModules(rooms: ApiRooms, shared: ApiSharedParts): Promise<ApiModules> {
  // One view serves crs, map, pin and utils. Its queue belongs to the instance, so with a second
  // view a move and a reading could overlap.
  const view = new ScriptView(rooms);
  const toGeoJson = createGeoJsonOutput(rooms);
  // The entries are evaluated from the top: those after map are created only once the pin member
  // is there, and if that fails the whole call rejects.
  return {
    configuration: createConfigurationApi(rooms),
    crs: createCrsApi(rooms, view),
    legend: createLegendApi(rooms),
    map: createMapApi(rooms, view, { pin: await createPinApi(rooms, view) }),
    position: createPositionApi(rooms),
    queries: createQueriesApi(rooms, toGeoJson),
    utils: createUtilsApi(view, rooms.lifetime),
    user: createUserApi(rooms.shell),
    ui: createUiApi(rooms, shared),
    search: createSearchApi(rooms),
    events: createEventsApi(rooms, shared, toGeoJson),
    dynamicFeatureEvents: createDynamicFeatureEventsApi(rooms, toGeoJson),
    features: createFeaturesApi(rooms, toGeoJson),
    selectedFeatures: createSelectedFeaturesApi(rooms, shared, toGeoJson),
    selection: createSelectionApi(rooms),
  };
}
