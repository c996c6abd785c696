import { type Observable, Subject } from 'rxjs';
import type { Translator } from '../kernel/contracts';
import type { ActiveModelHandle } from '../kernel/handles';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import type { DialogController } from '../view/dialogs';
import type { SignInScreenViewModel } from './screens/sign-in-screen';
import type { StartScreenViewModel } from './screens/start-screen';
import type { ConfigurationService } from './service/configuration-service';
import type { ConfigurationStore } from './service/configuration-store';
import type { SimpleUserInfoModel } from './service/user-info';

export interface SignOutInputs {
  readonly lifetime: Lifetime;
  readonly userInfoModelHandle: ActiveModelHandle<SimpleUserInfoModel>;
  readonly configurationStore: ConfigurationStore;
  readonly startScreenViewModel: Pick<StartScreenViewModel, 'show'>;
  readonly signInScreenViewModel: Pick<SignInScreenViewModel, 'setUserInfoModel' | 'setRememberMe' | 'show'>;
  readonly configurationServiceClient: Pick<ConfigurationService, 'signOut'>;
  readonly dialogController: Pick<DialogController, 'showAlert' | 'hideAlertById' | 'hideAllAlerts'>;
  readonly i18nControlsTranslator: Translator;
}

export interface SignOutController {
  signOut(): Promise<void>;
  /** The map lives on behind the sign-in screen; this tells it that its user has left. */
  readonly signOutStream: Observable<void>;
}

const logger = getLogger('signOutController');
const alertId = 'sign-out-error';

/** Leaves the map for the sign-in screen. The user is signed out on the device even when the service cannot be told. */
export function createSignOutController({
  lifetime,
  userInfoModelHandle,
  configurationStore,
  startScreenViewModel,
  signInScreenViewModel,
  configurationServiceClient,
  dialogController,
  i18nControlsTranslator,
}: SignOutInputs): SignOutController {
  const translate = (key: string) => i18nControlsTranslator.getTranslation('Bootstrap.Mobile.Common', key);
  // What became of a sign-out is of no concern to whoever has signed in since.
  let signIns = 0;
  lifetime.on(userInfoModelHandle, 'model-changed', () => {
    signIns++;
    dialogController.hideAlertById(alertId);
  });
  const signOutStream = new Subject<void>();
  return {
    signOutStream,
    signOut: async () => {
      signOutStream.next();
      const user = await userInfoModelHandle.getModel();
      const signInsBefore = signIns;
      // A demo keeps no address, and its user stays.
      if (configurationStore.getConfigurationUrl() === undefined) {
        startScreenViewModel.show();
        return;
      }
      if (user) signInScreenViewModel.setUserInfoModel(user);
      if (configurationStore.hasUserInfoModel()) signInScreenViewModel.setRememberMe(true);
      try {
        await userInfoModelHandle.unsetModel();
        dialogController.hideAllAlerts();
        signInScreenViewModel.show();
        // Without a user, after a second sign-out, the client refuses.
        await configurationServiceClient.signOut(user!);
      } catch (error) {
        logger.debug('Signing out failed', error);
        if (signIns !== signInsBefore) return;
        const message = translate('An error occurred while signing out');
        dialogController.showAlert(message, translate('Error'), alertId, 'danger');
      }
    },
  };
}
