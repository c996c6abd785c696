import type { SideBarGroup } from '../controls/side-bar';
import type { ControlInputs } from '../interaction/control';
import type { FeatureInfo } from '../interaction/feature-info';
import type { FeatureSelectionController } from '../interaction/selection';
import type { Search } from '../search';
import type { StartParts } from '../startup';

/** The rooms of the map application that the API stands on. A member picks what it uses. */
export interface ApiRooms extends ControlInputs {
  readonly shell: StartParts;
  readonly search: Search;
}

/** What the API has in common with the controls. */
export interface ApiSharedParts extends Pick<ControlInputs, 'positionProvider'> {
  readonly featureInfoEventDispatcher: FeatureInfo['featureInfoEventDispatcher'];
  readonly featureSelectionController: FeatureSelectionController;
  readonly sideBarGroup: Pick<SideBarGroup, 'add'>;
}
