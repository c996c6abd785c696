/*
 * Builds the start-up's configuration service from layers. A call enters the dispatching client,
 * which passes it to the server side or to the offline client. The server side is a plain client,
 * wrapped by a version check on probateService, wrapped in turn by the client that works with the
 * storages. Both sides get the same storages, so what was kept online can be answered offline.
 */
import { isAbsent, type PlainObject } from '../../kernel/checks';
import type { Translator } from '../../kernel/contracts';
import type { HttpClient, HttpResponse } from '../../kernel/http';
import { getLogger } from '../../kernel/logging';
import type { DialogController } from '../../view/dialogs';
import { logStep } from '../steps';
import { type ConfigurationService, ConfigurationServiceClient } from './configuration-service';
import type { ConfigurationStore } from './configuration-store';
import {
  type CopyStorages,
  OfflineConfigurationServiceClient,
  StorageBasedConfigurationServiceClientWrapper,
} from './offline-copy';

const logger = getLogger('ConfigurationService');

/** Decides anew at each call whether the service or the copy is asked. */
export class NetworkConnectionBasedConfigurationServiceClient implements ConfigurationService {
  constructor(
    private readonly localConfigurationServiceClient: ConfigurationService,
    private readonly remoteConfigurationServiceClient: ConfigurationService,
    private readonly networkConnectionStatusProvider: { isOnline(): boolean },
  ) {}

  readonly probateService = this.dispatch('probateService');
  readonly authenticate = this.dispatch('authenticate');
  readonly getConfigurationMetadata = this.dispatch('getConfigurationMetadata');
  readonly getConfiguration = this.dispatch('getConfiguration');
  readonly signOut = this.dispatch('signOut');

  /**
   * The status and the clients are read inside ask, at call time, so the field initialisers above
   * may run before the constructor has stored its parameters.
   */
  private dispatch<K extends keyof ConfigurationService>(operation: K): ConfigurationService[K] {
    const ask = (...args: Parameters<ConfigurationService[K]>) => {
      // Read once per call, so the chosen client and the log label, such as 'authenticate
      // offline', agree. A call that fails online isn't repeated on the copy.
      const isOnline = this.networkConnectionStatusProvider.isOnline();
      const client = isOnline ? this.remoteConfigurationServiceClient : this.localConfigurationServiceClient;
      // The operation is called without its client, so it must be an arrow function or bound; a
      // plain method would lose its this.
      const perform = client[operation] as (...args: unknown[]) => Promise<unknown>;
      return logStep(logger, `${operation} ${isOnline ? 'online' : 'offline'}`, () => perform(...args));
    };
    return ask as ConfigurationService[K];
  }
}

export interface ConfigurationServiceInputs {
  /** Answers whole responses and fails from status 400. */
  readonly jsonRestClient: HttpClient<HttpResponse>;
  readonly storages: CopyStorages;
  readonly configurationStore: ConfigurationStore;
  readonly networkConnectionStatusProvider: { isOnline(): boolean };
  readonly dialogController: Pick<DialogController, 'showAlert'>;
  readonly i18nControlsTranslator: Translator;
}

/** The configuration service as the start-up uses it: the server, or without a network its copy. */
export function createConfigurationServiceClient({
  jsonRestClient,
  storages,
  configurationStore,
  networkConnectionStatusProvider,
  dialogController,
  i18nControlsTranslator,
}: ConfigurationServiceInputs): ConfigurationService {
  const translate = (key: string) => i18nControlsTranslator.getTranslation('Bootstrap.Mobile.Common', key);
  const remote = new ConfigurationServiceClient(jsonRestClient);
  // The spread finds the operations because they are fields of remote, not prototype methods, and
  // they go on working on remote itself. It must come before probateService, or it would overwrite
  // the checked one.
  const versionChecked: ConfigurationService = {
    ...remote,
    probateService: async (userInfoModel) => {
      const answer = await remote.probateService(userInfoModel);
      // An empty answer passes without a warning. A missing version merely warns: the answer goes
      // on unchanged.
      if (answer && isAbsent((answer as PlainObject).version)) {
        dialogController.showAlert(
          translate('Backend version is not compatible with current application. Please update backend'),
          translate('Warning'),
          'backend-version-warning',
          'warning',
        );
      }
      return answer;
    },
  };
  // The local client comes first; both have the same interface, so the compiler wouldn't notice a
  // swap.
  return new NetworkConnectionBasedConfigurationServiceClient(
    new OfflineConfigurationServiceClient(storages, configurationStore),
    new StorageBasedConfigurationServiceClientWrapper(versionChecked, storages),
    networkConnectionStatusProvider,
  );
}
