import type { Observable } from 'rxjs';
import type { Data } from '../data';
import type { Platform } from '../device/platform';
import type { ActiveModelHandleLike, Translator } from '../kernel/contracts';
import type { Lifetime } from '../kernel/lifetime';
import type { GestureListener, MapGestures, SwitchingMapAdapter } from '../map';
import type { Map2DContext } from '../map/leaflet';
import type { Models } from '../model/models';
import type { Services } from '../services';
import type { DialogController } from '../view/dialogs';
import type { View } from '../view/plugins';
import type { Workspace } from '../workspace';
import type { TemporaryLayers } from './drawing/temporary-layers';
import type { BackButton } from './modes/back-button';
import type { ControlModes, Modes } from './modes/map-modes';
import type { PositionProvider } from './position/position-provider';

/** What outlives every map: the device, the texts, the dialogs and the user. */
export interface Shell {
  readonly platform: Platform;
  readonly dialogController: DialogController;
  readonly i18nCoreTranslator: Translator;
  readonly i18nControlsTranslator: Translator;
  readonly i18nAppControlsTranslator: Translator;
  readonly signOutController: { readonly signOutStream: Observable<unknown> };
  readonly userInfoModelHandle: Pick<
    ActiveModelHandleLike<{ getUsername(): string | undefined }>,
    'getModel' | 'hasModel'
  >;
}

/** The rooms of one map application, as each control is given them. A control picks what it uses. */
export interface ControlInputs extends BackButton {
  readonly shell: Shell;
  readonly models: Models;
  readonly services: Services;
  readonly workspace: Workspace;
  readonly data: Data;
  /** Built already; it draws once the workspace is opened. */
  readonly map: SwitchingMapAdapter<Map2DContext>;
  readonly modes: Modes;
  readonly gestures: MapGestures;
  readonly positionProvider: PositionProvider;
  readonly temporaryLayers: TemporaryLayers;
  readonly lifetime: Lifetime;
}

/** Something that the user works with, and all that it brings to the map application. */
export interface Control extends ControlModes {
  /** Builds what it would else build on first use. Called once the map shows, so that the first tap finds it there. */
  readonly prepare?: () => Promise<unknown>;
  /** Its rows in the side bar. */
  readonly sideBarPlugins?: readonly View[];
  /** What a tap and a long press mean to it, on features and on the map, unless a script claims them. */
  readonly tap?: GestureListener;
  readonly hold?: GestureListener;
  /** The same for each move of a draggable feature, and for its release. */
  readonly drag?: GestureListener;
  readonly dragend?: GestureListener;
}
