import type { ApiModules } from './contract';
import type { ApiRooms, ApiSharedParts } from './inputs';
import { createConfigurationApi } from './session/configuration';
import { createUserApi } from './session/user';

/** The members of the API over one map application. Nothing of this is loaded until a script has registered. */
export async function createApiModules(rooms: ApiRooms, _shared: ApiSharedParts): Promise<ApiModules> {
  return {
    configuration: createConfigurationApi(rooms),
    user: createUserApi(rooms.shell),
  };
}
