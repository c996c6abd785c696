import type { ControlInputs } from '../interaction/control';
import type { Search } from '../search';
import type { StartParts } from '../startup';

/** The rooms of the map application that the API stands on. A member picks what it uses. */
export interface ApiRooms extends ControlInputs {
  readonly shell: StartParts;
  readonly search: Search;
}

/** What the API has in common with the controls. */
export interface ApiSharedParts extends Pick<ControlInputs, 'positionProvider'> {}
