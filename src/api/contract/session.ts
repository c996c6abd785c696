import type { Callback, Errback } from './answers';

export interface ConfigurationApi {
  /** The `properties` of the custom configuration that the document names, or an empty record if it names none. */
  getCustom(callback: Callback<{ configuration: Record<string, unknown> }>, errback?: Errback): void;
}

/** It works on after a change of configuration. */
export interface UserApi {
  getCurrent(callback: Callback<{ username: string | undefined }>, errback?: Errback): void;
  /** Answers the name of the user who was signed out. */
  logout(callback: Callback<{ username: string | undefined }>, errback?: Errback): void;
}
