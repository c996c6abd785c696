import type { ActiveModelHandleLike, Translator } from '../kernel/contracts';
import { getLogger } from '../kernel/logging';
import type { DialogController } from '../view/dialogs';
import type { ConfigurationService } from './configuration-service';
import type { ConfigurationStore } from './configuration-store';
import type { SignInScreenViewModel } from './sign-in-screen';
import type { StartScreenViewModel } from './start-screen';
import type { SimpleUserInfoModel } from './user-info';

export interface SignOutInputs {
  readonly userInfoModelHandle: ActiveModelHandleLike<SimpleUserInfoModel>;
  readonly configurationStore: ConfigurationStore;
  readonly startScreenViewModel: Pick<StartScreenViewModel, 'show'>;
  readonly signInScreenViewModel: Pick<SignInScreenViewModel, 'setUserInfoModel' | 'setRememberMe' | 'show'>;
  readonly configurationServiceClient: Pick<ConfigurationService, 'signOut'>;
  readonly dialogController: Pick<DialogController, 'showAlert' | 'hideAllAlerts'>;
  readonly i18nControlsTranslator: Translator;
}

export interface SignOutController {
  signOut(): Promise<void>;
}

const logger = getLogger('signOutController');

/** Leaves the map for the sign-in screen. The user is signed out on the device even when the service cannot be told. */
export function createSignOutController({
  userInfoModelHandle,
  configurationStore,
  startScreenViewModel,
  signInScreenViewModel,
  configurationServiceClient,
  dialogController,
  i18nControlsTranslator,
}: SignOutInputs): SignOutController {
  const translate = (key: string) => i18nControlsTranslator.getTranslation('Bootstrap.Mobile.Common', key);
  return {
    signOut: async () => {
      const user = await userInfoModelHandle.getModel();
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
        const message = translate('An error occurred while signing out');
        dialogController.showAlert(message, translate('Error'), undefined, 'danger');
      }
    },
  };
}
