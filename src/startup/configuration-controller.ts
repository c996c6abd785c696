import type { DeviceNavigator, SplashScreen } from '../device/bridge';
import type { ActiveModelHandleLike, Translator } from '../kernel/contracts';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import type { MaskViewModel } from '../view/mask';
import type { SimpleViewModel } from '../view/templates';
import type { EulaAcceptator } from './eula';
import type { Initializer } from './initializer';
import type { ConfigurationListViewModel } from './screens/configuration-list-screen';
import type { ChangeConfigurationViewModel } from './screens/connection-screens';
import type { EulaViewModel } from './screens/eula-screen';
import type { SignInAttempt, SignInScreenViewModel } from './screens/sign-in-screen';
import type { StartScreenViewModel } from './screens/start-screen';
import {
  type ConfigurationListEntryModel,
  type ConfigurationService,
  ConfigurationServiceError,
  errorCodes,
} from './service/configuration-service';
import type { ConfigurationStore } from './service/configuration-store';
import type { ConfigurationServiceClientErrorCodeTranslator } from './service/error-codes';
import type { SimpleUserInfoModel } from './service/user-info';
import type { SignOutController } from './sign-out';

export interface ConfigurationControllerInputs {
  readonly lifetime: Lifetime;
  readonly demoUserInfoModel: SimpleUserInfoModel;
  readonly demoPassword: string;
  readonly navigator: Pick<DeviceNavigator, 'app'>;
  readonly configurationServiceClient: ConfigurationService;
  readonly networkConnectionStatusProvider: { isOnline(): boolean };
  readonly userInfoModelHandle: ActiveModelHandleLike<SimpleUserInfoModel>;
  readonly configurationListEntriesModelHandle: ActiveModelHandleLike<readonly ConfigurationListEntryModel[]>;
  readonly configurationListEntryModelHandle: ActiveModelHandleLike<ConfigurationListEntryModel>;
  readonly startScreenViewModel: StartScreenViewModel;
  readonly signInViewModel: SignInScreenViewModel;
  readonly configurationListViewModel: ConfigurationListViewModel;
  readonly eulaViewModel: EulaViewModel;
  readonly maskViewModel: MaskViewModel;
  readonly connectionErrorViewModel: SimpleViewModel;
  readonly changeConfigurationViewModel: ChangeConfigurationViewModel;
  readonly eulaAcceptor: EulaAcceptator;
  readonly configurationInitializer: Pick<Initializer<unknown>, 'initialize' | 'isMapRunning'>;
  readonly i18n: Translator;
  readonly configurationStore: ConfigurationStore;
  readonly splashScreenController: Pick<SplashScreen, 'hide'>;
  readonly isLoginSkipped: boolean;
  readonly isServerConfigurationSkipped: boolean;
  readonly signOutController: SignOutController;
  readonly prepareApplication: () => unknown;
  readonly errorCodeTranslator: ConfigurationServiceClientErrorCodeTranslator;
}

/** The steps whose failures have texts of their own. */
type Step = 'startscreen' | 'signinscreen' | 'configurationlist';
interface Hideable {
  hide(): void;
}
interface MessageScreen extends Hideable {
  showError(message: string): void;
}

const logger = getLogger('ConfigurationController');

/** Milliseconds that a remembered user's first screen waits for the service. */
const firstScreenPatience = 4000;

/**
 * Decides what the user sees until a map is loaded: the agreement, the start screen, the sign-in, the list of
 * configurations. The screens only tell what the user does; every decision is made here.
 */
export class ConfigurationController {
  /** One thing at a time: the mask takes the taps, but a keyboard still reaches what lies below it. */
  private isBusy = false;
  /** A script may turn the user away at any step. Whatever runs then ends at the screen that the sign-out shows. */
  private isSignedOut = false;

  constructor(private readonly inputs: ConfigurationControllerInputs) {
    const { lifetime, startScreenViewModel, signInViewModel, configurationListViewModel } = inputs;
    const { eulaViewModel, changeConfigurationViewModel, navigator, signOutController } = inputs;

    lifetime.on(startScreenViewModel, 'loadDemoConfiguration', () => this.underMask(this.loadDemo));
    lifetime.on(startScreenViewModel, 'loadRemoteConfiguration', (_event, userInfoModel) =>
      this.underMask(() => this.goToService(userInfoModel)),
    );
    lifetime.on(signInViewModel, 'authenticate', (_event, attempt) =>
      this.underMask(() => this.signInFromScreen(attempt)),
    );
    lifetime.on(signInViewModel, 'changeConfigurationUrl', () => {
      if (this.isBusy) return;
      this.showStartScreen(inputs.configurationStore.getConfigurationUrl());
      signInViewModel.hide();
    });
    lifetime.on(configurationListViewModel, 'select-configuration', (_event, entry) =>
      this.underMask(() => this.loadFromList(entry)),
    );
    lifetime.on(configurationListViewModel, 'back', () =>
      this.isBusy ? undefined : signOutController.signOut(),
    );
    // This comes just before the sign-out shows its screen.
    lifetime.subscribe(signOutController.signOutStream, () => {
      this.isSignedOut = true;
      startScreenViewModel.hide();
      signInViewModel.hide();
      configurationListViewModel.hide();
      changeConfigurationViewModel.hide();
    });
    lifetime.on(changeConfigurationViewModel, 'back', this.leaveConnectionError);
    lifetime.on(eulaViewModel, 'on-eula-accepted', () => this.underMask(this.acceptEula));
    lifetime.on(eulaViewModel, 'on-eula-rejected', () => navigator.app?.exitApp());
  }

  /** Shows the first screen, or the map where nothing has to be asked. */
  readonly start = async (): Promise<void> => {
    const { eulaAcceptor, eulaViewModel, splashScreenController } = this.inputs;
    try {
      if (eulaAcceptor.isEulaAccepted()) await this.underMask(this.goOn);
      else eulaViewModel.show();
    } catch (failure) {
      logFailure(failure);
      eulaViewModel.showError();
    } finally {
      splashScreenController.hide();
    }
  };

  /** Offers the signed-in user's configurations again, over the map. */
  readonly changeConfiguration = (): Promise<void> =>
    this.underMask(async () => {
      const { changeConfigurationViewModel, userInfoModelHandle } = this.inputs;
      // The offline copy holds no other map, and loading this one anew would lose what the user has on it.
      if (!this.inputs.networkConnectionStatusProvider.isOnline()) return this.showConnectionError();
      changeConfigurationViewModel.show();
      try {
        const user = await userInfoModelHandle.getModel();
        await this.list(user!, changeConfigurationViewModel);
      } catch (failure) {
        logFailure(failure);
        this.showConnectionError();
      }
    });

  private get hasStartScreen(): boolean {
    return !this.inputs.isServerConfigurationSkipped && !this.inputs.isLoginSkipped;
  }

  private showConnectionError(): void {
    const { changeConfigurationViewModel, configurationInitializer } = this.inputs;
    if (this.isSignedOut) return;
    changeConfigurationViewModel.show();
    changeConfigurationViewModel.showError(this.hasStartScreen && configurationInitializer.isMapRunning());
  }

  /** Without a start screen the way back leads to the map or, where none runs, to the last list. */
  private readonly leaveConnectionError = async (): Promise<void> => {
    const { userInfoModelHandle, configurationInitializer, changeConfigurationViewModel } = this.inputs;
    const { configurationListViewModel, configurationListEntriesModelHandle } = this.inputs;
    if (this.hasStartScreen) this.showStartScreen((await userInfoModelHandle.getModel())?.getServiceUri());
    else if (!configurationInitializer.isMapRunning()) {
      configurationListViewModel.show((await configurationListEntriesModelHandle.getModel()) ?? []);
    }
    changeConfigurationViewModel.hide();
  };

  private readonly acceptEula = async (): Promise<void> => {
    const { eulaAcceptor, eulaViewModel } = this.inputs;
    try {
      eulaAcceptor.acceptEula();
    } catch (error) {
      logger.error('The acceptance cannot be stored, so the next start asks again', error);
    }
    await this.goOn();
    eulaViewModel.hide();
  };

  private readonly goOn = (): Promise<void> =>
    this.inputs.isLoginSkipped
      ? this.loadDemo()
      : this.showFirstScreen().catch((failure) => {
          this.inputs.startScreenViewModel.show();
          this.showFailure(failure, 'startscreen', this.inputs.startScreenViewModel);
        });

  private async showFirstScreen(): Promise<void> {
    const { configurationStore, configurationServiceClient, demoUserInfoModel, lifetime } = this.inputs;
    const { signInViewModel, startScreenViewModel, isServerConfigurationSkipped } = this.inputs;
    if (isServerConfigurationSkipped)
      configurationStore.setConfigurationUrl(demoUserInfoModel.getServiceUri()!);
    const remembered = configurationStore.getUserInfoModel();
    if (remembered) this.fillSignIn(remembered);
    else if (!isServerConfigurationSkipped) return startScreenViewModel.show();
    const check = configurationServiceClient.probateService(remembered ?? demoUserInfoModel);
    // Where the reception is poor, silence can last. The sign-in, too, tells whether the service is there.
    const silence = new Promise<void>((resolve) => lifetime.timeout(resolve, firstScreenPatience));
    try {
      await (remembered ? Promise.race([check, silence]) : check);
      signInViewModel.show();
    } catch (failure) {
      logFailure(failure);
      this.showStartScreen(configurationStore.getConfigurationUrl());
      this.showError(this.explain(failure, 'startscreen'), startScreenViewModel);
    }
  }

  private readonly loadDemo = (): Promise<void> => {
    const { demoUserInfoModel, demoPassword, configurationServiceClient } = this.inputs;
    const { configurationStore, startScreenViewModel } = this.inputs;
    // Where nobody signs in, no screen has shown behind which it could come.
    this.inputs.prepareApplication();
    return this.fromStartScreen(async () => {
      await configurationServiceClient.probateService(demoUserInfoModel);
      configurationStore.removeConfigurationUrl();
      const attempt = { userInfoModel: demoUserInfoModel, password: demoPassword, shouldBePersisted: false };
      await this.signIn(attempt, startScreenViewModel);
    });
  };

  /** Shows the sign-in of the service that was typed in, when there is one. */
  private goToService(typed: SimpleUserInfoModel): Promise<void> {
    const { configurationStore, configurationServiceClient } = this.inputs;
    const { startScreenViewModel, signInViewModel } = this.inputs;
    const address = typed.getServiceUri()!;
    const stored = configurationStore.getConfigurationUrl();
    const isStored = stored?.toLowerCase() === address.toLowerCase();
    // The stored form of the same address keeps what the device holds for a start without a network.
    const userInfoModel = isStored ? typed.withServiceUri(stored) : typed;
    return this.fromStartScreen(async () => {
      const check = configurationServiceClient.probateService(userInfoModel);
      await (isStored ? check : check.catch(blameAddress));
      if (!isStored) {
        configurationStore.unsetUserInfoModel();
        configurationStore.setConfigurationUrl(address);
      }
      const shown = isStored ? configurationStore.getUserInfoModel() : userInfoModel;
      if (shown) this.fillSignIn(shown);
      startScreenViewModel.hide();
      signInViewModel.show();
    });
  }

  private async fromStartScreen(load: () => Promise<void>): Promise<void> {
    try {
      await load();
    } catch (failure) {
      this.showFailure(failure, 'startscreen', this.inputs.startScreenViewModel);
    }
  }

  private async signInFromScreen(attempt: SignInAttempt): Promise<void> {
    const { signInViewModel } = this.inputs;
    try {
      await this.signIn(attempt, signInViewModel);
    } catch (failure) {
      this.showFailure(failure, 'signinscreen', signInViewModel);
    }
  }

  private async loadFromList(entry: ConfigurationListEntryModel): Promise<void> {
    const { configurationListViewModel, userInfoModelHandle } = this.inputs;
    try {
      const user = await userInfoModelHandle.getModel();
      await this.load(entry, user!, configurationListViewModel);
    } catch (failure) {
      if (!this.inputs.isLoginSkipped)
        return this.showFailure(failure, 'configurationlist', configurationListViewModel);
      // The same words as for every failure without a sign-in, but with a way back: there are other maps.
      logFailure(failure);
      configurationListViewModel.hide();
      this.showConnectionError();
    }
  }

  private async signIn(
    { userInfoModel, password, shouldBePersisted }: SignInAttempt,
    screenInFront: MessageScreen,
  ): Promise<void> {
    const { configurationStore, configurationServiceClient, userInfoModelHandle, i18n } = this.inputs;
    if (!userInfoModel.getUsername() || !password) {
      this.showError(
        i18n.getTranslation('Bootstrap.Mobile.SignInScreen', 'Please specify login and password'),
        screenInFront,
      );
      return;
    }
    const user = userInfoModel.getServiceUri()
      ? userInfoModel
      : userInfoModel.withServiceUri(configurationStore.getConfigurationUrl());
    if (shouldBePersisted) configurationStore.setUserInfoModel(user);
    else configurationStore.unsetUserInfoModel();
    const signedIn = user.withToken(await configurationServiceClient.authenticate(user, password));
    await userInfoModelHandle.loadModel(signedIn);
    await this.list(signedIn, screenInFront);
  }

  /** A single configuration is loaded without asking. */
  private async list(user: SimpleUserInfoModel, screenInFront: Hideable): Promise<void> {
    const { configurationServiceClient, configurationListEntriesModelHandle } = this.inputs;
    const entries = await configurationServiceClient.getConfigurationMetadata(user);
    await configurationListEntriesModelHandle.loadModel(entries);
    if (this.isSignedOut) return undefined;
    if (entries.length === 1) return this.load(entries[0]!, user, screenInFront);
    screenInFront.hide();
    this.inputs.configurationListViewModel.show(entries);
  }

  /** The screen in front goes only when the map can be used. */
  private async load(
    entry: ConfigurationListEntryModel,
    user: SimpleUserInfoModel,
    screenInFront: Hideable,
  ): Promise<void> {
    const document = await this.inputs.configurationServiceClient.getConfiguration(user, entry);
    // Only now: after a failed download the map that still runs keeps its name.
    await this.inputs.configurationListEntryModelHandle.loadModel(entry);
    await this.inputs.configurationInitializer.initialize(document);
    if (!this.isSignedOut) screenInFront.hide();
  }

  private fillSignIn(userInfoModel: SimpleUserInfoModel): void {
    this.inputs.signInViewModel.setUserInfoModel(userInfoModel);
    this.inputs.signInViewModel.setRememberMe(true);
  }

  private showStartScreen(address: string | undefined): void {
    if (address) this.inputs.startScreenViewModel.setConfigurationUrl(address);
    this.inputs.startScreenViewModel.show();
  }

  private showFailure(failure: unknown, step: Step, screen: MessageScreen): void {
    logFailure(failure);
    if (this.isSignedOut) return;
    const message =
      failure instanceof ConfigurationServiceError
        ? this.explain(failure, step)
        : this.inputs.i18n.getTranslation('Bootstrap.Mobile.StartScreen', 'App initialization failed');
    this.showError(message, screen);
  }

  /** What the failure's code means at the step. Without a code, or a text for it, the service is to blame. */
  private explain(failure: unknown, step: Step): string {
    const { getErrorMessage } = this.inputs.errorCodeTranslator;
    const isRefusal = failure instanceof ConfigurationServiceError && !failure.isUnanswered;
    try {
      return getErrorMessage(isRefusal ? failure.errorCode : errorCodes.serverCommunication, step);
    } catch {
      return getErrorMessage(errorCodes.serverCommunication, step);
    }
  }

  private showError(message: string, screen: MessageScreen): void {
    if (this.inputs.isLoginSkipped) this.inputs.connectionErrorViewModel.show();
    else screen.showError(message);
  }

  private async underMask(action: () => Promise<void>): Promise<void> {
    if (this.isBusy) return;
    this.isBusy = true;
    this.isSignedOut = false;
    this.inputs.maskViewModel.show();
    try {
      await action();
    } finally {
      this.inputs.maskViewModel.hide();
      this.isBusy = false;
    }
  }
}

/** Silence at a new address may well mean that it is wrong, which is what its code says. */
function blameAddress(failure: unknown): never {
  if (!(failure instanceof ConfigurationServiceError)) throw failure;
  throw new ConfigurationServiceError(failure.errorCode, failure.message);
}

function logFailure(failure: unknown): void {
  if (failure instanceof ConfigurationServiceError) logger.debug(failure.stack);
  else logger.error('The start failed', failure);
}
