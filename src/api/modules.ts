import type { ApiModules } from './contract';
import type { ApiRooms, ApiSharedParts } from './inputs';
import { createLegendApi } from './legend/legend';
import { createCrsApi } from './map/crs';
import { createMapApi } from './map/map';
import { createPositionApi } from './map/position';
import { createUtilsApi } from './map/utils';
import { ScriptView } from './map/view';
import { createConfigurationApi } from './session/configuration';
import { createUserApi } from './session/user';

/** The members of the API over one map application. Nothing of this is loaded until a script has registered. */
export async function createApiModules(rooms: ApiRooms, _shared: ApiSharedParts): Promise<ApiModules> {
  const view = new ScriptView(rooms);
  return {
    configuration: createConfigurationApi(rooms),
    crs: createCrsApi(rooms, view),
    legend: createLegendApi(rooms),
    map: createMapApi(rooms, view, {}),
    position: createPositionApi(rooms),
    utils: createUtilsApi(view, rooms.lifetime),
    user: createUserApi(rooms.shell),
  };
}
