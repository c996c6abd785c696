import type { Callback, Errback } from './answers';

export interface UiApi {
  readonly sidebar: SideBarApi;
  readonly icon: IconApi;
  readonly popup: PopupApi;
  readonly confirm: ConfirmApi;
}

export interface SideBarApi {
  /** Appends a button to the side bar of this configuration. It answers within the call. */
  addButton(config: SideBarButtonConfig, callback: Callback, errback?: Errback): void;
}

export interface SideBarButtonConfig {
  /** Plain text. */
  title?: string | null;
  /** Plain text, below the title. */
  headline?: string | null;
  /** From `ui.icon.addImage`. */
  icon?: ApiImageIcon | null;
  /** The side bar closes by itself. */
  onTapHandler(): unknown;
}

export interface IconApi {
  /** The `url` names a file below "resources/custom/". It answers within the call, whether there is one or not. */
  addImage(
    config: { name: string; url: string },
    callback: Callback<{ icon: ApiImageIcon }>,
    errback?: Errback,
  ): void;
}

export interface ApiImageIcon {
  getName(): string;
  getUrl(): string;
  getType(): 'image';
}

export interface PopupApi {
  /** It answers within the call, not when the pop-up closes. */
  show(config: PopupConfig, callback: Callback, errback?: Errback): void;
}

/** Message and title are HTML, of which all that could run is taken out. Escape the data that you put into them. */
export interface DialogTexts {
  message: string;
  title?: string | null;
}

export interface PopupConfig extends DialogTexts {
  /** "info" unless given. */
  type?: 'info' | 'warning' | 'error' | null;
  /** Whether it has a button that closes it. True unless given. */
  isDismissible?: boolean | null;
  /** Milliseconds after which it goes by itself. */
  timeout?: number | null;
}

export interface ConfirmApi {
  /** Asks yes or no, and answers when the user has. A question waits for the one before it. */
  show(config: DialogTexts, callback: Callback<{ isConfirmed: boolean }>, errback?: Errback): void;
}
