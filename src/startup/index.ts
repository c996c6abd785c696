/*
 * Wires up the page's start: it waits for the device, reads settings and texts, creates the
 * screens, stores and service client, and hands them to the configuration controller, which then
 * decides what to show. The order matters, since the clients need the device's id, and the screens
 * need the texts and flags. The model handles, the configuration store and the sign-out controller
 * are single instances shared by several parts, which is how a sign-in or sign-out in one place
 * reaches the others. A loaded map gets the long-lived parts together with a lifetime of its own.
 */
import type { createPlatform } from '../device/platform';
import type { Shell } from '../interaction/control';
import { checkIfIsBoolean, checkIfIsPlainObject, type PlainObject } from '../kernel/checks';
import { ActiveModelHandle } from '../kernel/handles';
import type { HttpClient, HttpResponse } from '../kernel/http';
import type { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import type { Pending } from '../kernel/promises';
import { createDialogController } from '../view/dialogs';
import type { ko } from '../view/kit';
import { createMask } from '../view/mask';
import { pageElement } from '../view/page-element';
import type { View } from '../view/plugins';
import { takeSpokenNamesFrom } from '../view/spoken-names';
import { SimpleView, type TemplateOwner } from '../view/templates';
import { I18nBinding, TextUpdate } from '../view/texts';
import { ConfigurationController } from './configuration-controller';
import { DomElementsRestorer } from './dom-elements-restorer';
import { ConfigurationEulaAcceptator, LocalStorageEulaAcceptator, PlatformEulaProvider } from './eula';
import { type ApplicationContext, Initializer } from './initializer';
import { createRestClients } from './rest-clients';
import { ConfigurationListViewModel, configurationListTemplate } from './screens/configuration-list-screen';
import {
  ChangeConfigurationViewModel,
  changeConfigurationTemplate,
  createConnectionErrorViewModel,
  createLoader,
} from './screens/connection-screens';
import { EulaViewModel, eulaTemplate } from './screens/eula-screen';
import { SignInScreenViewModel, signInScreenTemplate } from './screens/sign-in-screen';
import { StartScreenViewModel, startScreenTemplate } from './screens/start-screen';
import { createConfigurationServiceClient } from './service/client-chain';
import type { ConfigurationListEntryModel } from './service/configuration-service';
import { ConfigurationStore } from './service/configuration-store';
import {
  ConfigurationServiceClientErrorCodeTranslator,
  errorCodeTranslationMap,
  i18nModulePathMap,
} from './service/error-codes';
import { SimpleUserInfoModel } from './service/user-info';
import { createSignOutController, type SignOutController } from './sign-out';
import {
  type CreateSideBarButton,
  createStartSideBarPlugins,
  type SideBarButtonView,
} from './start-side-bar';
import { logStep } from './steps';
import { loadTexts, type ReadJson } from './texts';
import { WorkspaceConfigUrlProvider } from './workspace-config-url';

export type { ApplicationContext } from './initializer';
export { loadEncryption } from './service/offline-copy';
export type { SimpleUserInfoModel } from './service/user-info';
export type { SignOutController } from './sign-out';
export type { CreateSideBarButton, GlyphIcon, SideBarButtonView } from './start-side-bar';
export { logStep } from './steps';

/** What lives as long as the page and is shared by every loaded map application. */
export interface StartParts extends Shell {
  /** The deployment's own settings, which hold records for every map, too. */
  readonly developmentConfiguration: Settings;
  /** Reads and writes JSON, fails after 30 seconds of silence or from status 400, and answers whole responses. */
  readonly jsonRestClient: HttpClient<HttpResponse>;
  /** The same client for bodies of any kind. */
  readonly simpleRestClient: HttpClient<HttpResponse>;
  /** The same with 50 minutes, since the time in which a body leaves counts as silence. */
  readonly uploadRestClient: HttpClient<HttpResponse>;
  /**
   * Loaded by the controller after each successful authentication, with the user that carries the
   * new token.
   */
  readonly userInfoModelHandle: ActiveModelHandle<SimpleUserInfoModel>;
  /**
   * The controller listens to its stream and hides its own screens when a sign-out begins.
   */
  readonly signOutController: SignOutController;
  readonly startSideBarPlugins: readonly SideBarButtonView[];
  /** For an edition's own use. */
  readonly workspaceConfigUrlProvider: WorkspaceConfigUrlProvider;
}

/**
 * Api ties the two ends together: what loadApplication puts into its context is of the type that
 * startCustomization takes.
 */
export interface StartUpInputs<Api> {
  /** The page's own. */
  readonly lifetime: Lifetime;
  readonly device: ReturnType<typeof createPlatform>;
  readonly createSideBarButton: CreateSideBarButton;
  /** Builds the map application from a document. */
  readonly loadApplication: (
    document: PlainObject,
    startParts: StartParts,
    lifetime: Lifetime,
  ) => Promise<ApplicationContext<Api>>;
  /** Fetches ahead what the map application is built with. */
  readonly prepareApplication: () => unknown;
  /** Hands the API of a loaded map to the customization scripts. */
  readonly startCustomization: (version: Api) => Pending<readonly Promise<unknown>[]>;
}

const logger = getLogger('startUp');

/** Takes the page from the device's readiness to its first screen, and from there to the map. */
export async function createStartUp<Api>({
  lifetime,
  device,
  createSideBarButton,
  loadApplication,
  prepareApplication,
  startCustomization,
}: StartUpInputs<Api>): Promise<void> {
  // Taken before anything renders into the page.
  const domElementsRestorer = new DomElementsRestorer('.mapSection > *:not(.skipReload)');
  // Storage, network status and the device's id all come from the resolved platform, so whatever
  // uses them has to wait for this line.
  const platform = await logStep(logger, 'Waiting for the device', () => device.ready);
  const { localStorage, asyncStorage, secureStorage, networkConnectionStatusProvider } = platform;

  const { jsonRestClient, simpleRestClient, uploadRestClient } = createRestClients(
    platform.devicePlugin.uuid,
  );
  const readJson = createJsonReader(jsonRestClient);

  // Neither read depends on the other, so they run side by side. If one fails, the whole start
  // rejects before a screen exists.
  const [settings, texts] = await Promise.all([
    logStep(logger, 'Reading the development configuration', () => readSettings(readJson)),
    logStep(logger, 'Reading the texts', () => loadTexts(readJson)),
  ]);
  const { isEulaSkipped, isLoginSkipped, isServerConfigurationSkipped, userConfiguration } = settings;
  const { i18nCoreTranslator, i18nControlsTranslator, i18nEulaTranslator, i18nAppControlsTranslator } = texts;
  // The bindings are registered before any view renders, so that markup naming them finds them.
  I18nBinding('i18nControlsText', i18nControlsTranslator, TextUpdate);
  I18nBinding('i18nAppControlsText', i18nAppControlsTranslator, TextUpdate);
  takeSpokenNamesFrom(i18nControlsTranslator);

  // The acceptor and the agreement's screen share this provider, so the version that is recorded
  // belongs to the text that was shown.
  const eulaProvider = new PlatformEulaProvider(platform.devicePlugin, i18nEulaTranslator);
  const eulaAcceptor = new ConfigurationEulaAcceptator(
    new LocalStorageEulaAcceptator(localStorage, eulaProvider),
    isEulaSkipped,
  );

  // Shared by the service client, the sign-out and the loaded maps. The side bar's action below
  // can therefore close alerts that another part has opened.
  const dialogController = createDialogController(pageElement('bootstrapDialogContainer'), lifetime);
  // The controller shows it around each longer action and ignores further requests until that
  // action ends.
  const maskViewModel = rendered('maskWithLoader', createMask([{ plugin: createLoader() }]));
  const connectionErrorViewModel = rendered('connection-error-view', createConnectionErrorViewModel());
  const startScreenViewModel = screen(
    'startScreenView',
    new StartScreenViewModel(i18nControlsTranslator),
    startScreenTemplate,
  );
  // The flag tells the screen that the address of the service is fixed by the deployment.
  const signInViewModel = screen(
    'signInScreenView',
    new SignInScreenViewModel(i18nControlsTranslator, isServerConfigurationSkipped),
    signInScreenTemplate,
  );
  const configurationListViewModel = screen(
    'configurationListView',
    new ConfigurationListViewModel(),
    configurationListTemplate,
  );
  const changeConfigurationViewModel = screen(
    'change-configuration-view',
    new ChangeConfigurationViewModel(),
    changeConfigurationTemplate,
  );
  const eulaViewModel = screen(
    'eulaView',
    new EulaViewModel(i18nControlsTranslator, eulaProvider, platform.platformProvider),
    eulaTemplate,
  );

  // The controller fills these three: the user on signing in, the list once it has been fetched,
  // and the chosen entry after its document has arrived. The side bar gets the same instances, so
  // separate ones would leave it without the current models.
  const userInfoModelHandle = new ActiveModelHandle<SimpleUserInfoModel>();
  const configurationListEntriesModelHandle = new ActiveModelHandle<readonly ConfigurationListEntryModel[]>();
  const configurationListEntryModelHandle = new ActiveModelHandle<ConfigurationListEntryModel>();
  // One store for client, sign-out and controller, so that they agree on the remembered user and
  // the service's address.
  const configurationStore = new ConfigurationStore(localStorage);
  const configurationServiceClient = createConfigurationServiceClient({
    jsonRestClient,
    storages: { asyncStorage, secureStorage },
    configurationStore,
    networkConnectionStatusProvider,
    dialogController,
    i18nControlsTranslator,
  });
  // Made before the side bar and the controller, because both take it as an input.
  const signOutController = createSignOutController({
    lifetime,
    userInfoModelHandle,
    configurationStore,
    startScreenViewModel,
    signInScreenViewModel: signInViewModel,
    configurationServiceClient,
    dialogController,
    i18nControlsTranslator,
  });
  const startSideBarPlugins = createStartSideBarPlugins({
    lifetime,
    createSideBarButton,
    i18nControlsTranslator,
    isLoginSkipped,
    userInfoModelHandle,
    configurationListEntriesModelHandle,
    configurationListEntryModelHandle,
    signOut: signOutController.signOut,
    // The controller is declared further down, so this function may run only after that, as it
    // does when a button calls it. Calling it while the side bar is being created would throw a
    // ReferenceError.
    changeConfiguration: () => {
      dialogController.hideAllAlerts();
      return configurationController.changeConfiguration();
    },
  });

  // Built once and passed to each loaded map, so a change of map keeps the same clients, handles
  // and sign-out.
  const startParts: StartParts = {
    platform,
    developmentConfiguration: settings,
    jsonRestClient,
    simpleRestClient,
    uploadRestClient,
    dialogController,
    i18nCoreTranslator,
    i18nControlsTranslator,
    i18nAppControlsTranslator,
    userInfoModelHandle,
    signOutController,
    startSideBarPlugins,
    workspaceConfigUrlProvider: new WorkspaceConfigUrlProvider(),
  };
  // Comes after the screens, since its constructor subscribes to their events. Where the choice of
  // a service is skipped, the demo account's address is also the one that the controller stores
  // for the sign-in.
  const configurationController = new ConfigurationController({
    lifetime,
    demoUserInfoModel: new SimpleUserInfoModel(
      userConfiguration.username,
      userConfiguration.configurationServiceUrl,
    ),
    demoPassword: userConfiguration.password,
    navigator: platform.navigator,
    configurationServiceClient,
    networkConnectionStatusProvider,
    userInfoModelHandle,
    configurationListEntriesModelHandle,
    configurationListEntryModelHandle,
    startScreenViewModel,
    signInViewModel,
    configurationListViewModel,
    eulaViewModel,
    maskViewModel,
    connectionErrorViewModel,
    changeConfigurationViewModel,
    eulaAcceptor,
    configurationInitializer: new Initializer({
      lifetime,
      domElementsRestorer,
      // The initializer supplies the document and the map's lifetime, and the shared parts are
      // added here. What a map registers belongs on contextLifetime and not on the page's
      // lifetime, which outlasts it.
      loadApplication: (document, contextLifetime) => loadApplication(document, startParts, contextLifetime),
      startCustomization,
    }),
    i18n: i18nControlsTranslator,
    configurationStore,
    splashScreenController: device.splashscreen,
    isLoginSkipped,
    isServerConfigurationSkipped,
    signOutController,
    prepareApplication,
    errorCodeTranslator: new ConfigurationServiceClientErrorCodeTranslator(
      errorCodeTranslationMap,
      i18nControlsTranslator,
      i18nModulePathMap,
    ),
  });
  // Resolves once a first screen is up or, where the login is skipped, once the demo map has
  // loaded or its failure is shown. The controller also hides the splash screen at the end,
  // whatever the outcome.
  await configurationController.start();
}

interface Hideable {
  /**
   * Has to begin as false and turn true on showing, since that change triggers the rendering.
   */
  readonly isVisible: ko.Subscribable<boolean>;
}

/** Each is rendered when it first shows: the first screen waits for no other, and most starts never see some. */
function renderOnShowing(id: string, view: View, { isVisible }: Hideable): void {
  const element = pageElement(id);
  // Knockout reports changes and not the current value, so a view that is visible already would
  // stay empty until it is hidden and shown again.
  const waiting = isVisible.subscribe((visible) => {
    if (!visible) return;
    // Ends the subscription before rendering, so that later showings reuse the content instead of
    // rendering it again.
    waiting.dispose();
    view.render(element);
  });
}

/**
 * For objects that are both view and visibility model, such as the mask. Returning the argument
 * lets creation and registration share one expression.
 */
function rendered<V extends View & Hideable>(id: string, view: V): V {
  renderOnShowing(id, view, view);
  return view;
}

/**
 * The view made from model and template stays internal; callers get the model back, since the
 * controller works with that.
 */
function screen<V extends TemplateOwner & Hideable>(id: string, viewModel: V, template: string): V {
  renderOnShowing(id, new SimpleView(viewModel, template), viewModel);
  return viewModel;
}

/** Files of an app's own scheme come without a type, as text. */
const createJsonReader =
  (jsonRestClient: HttpClient<HttpResponse>): ReadJson =>
  async (path) => {
    // Text such as '{"a":1}' is parsed here, and an entity that arrives as an object passes
    // through. Malformed text throws, which rejects the read.
    const { entity } = await jsonRestClient(path);
    return typeof entity === 'string' ? JSON.parse(entity) : entity;
  };

/**
 * Further members are allowed, and they travel unchecked to the map application as
 * developmentConfiguration.
 */
interface Settings extends PlainObject {
  readonly isEulaSkipped: boolean;
  readonly isLoginSkipped: boolean;
  readonly isServerConfigurationSkipped: boolean;
  /** The demo account; its values are empty where there is none. */
  readonly userConfiguration: {
    readonly configurationServiceUrl: string;
    /**
     * Without a username or password the controller's sign-in ends with a message and does not ask
     * the service to authenticate.
     */
    readonly username: string;
    readonly password: string;
  };
  /** Only a deployment with published maps needs it. */
  readonly qaptDataContractNamespace?: string;
}

/** The deployment's own settings. Without them nothing starts. */
async function readSettings(readJson: ReadJson): Promise<Settings> {
  // The cast checks nothing at run time, hence the checks below.
  const settings = (await readJson('data/dev_config.json')) as Settings;
  const { isEulaSkipped, isLoginSkipped, isServerConfigurationSkipped, userConfiguration } = settings;
  // Collected under their own names, so that a failed check can say which flag is wrong.
  const flags = { isEulaSkipped, isLoginSkipped, isServerConfigurationSkipped };
  // Real booleans are required because the string 'false' is truthy and would, for instance, skip
  // the agreement.
  for (const [name, value] of Object.entries(flags)) checkIfIsBoolean(name, value);
  // Checked here because the start reads its members much later, when the demo user is made. The
  // members themselves are not checked.
  checkIfIsPlainObject('userConfiguration', userConfiguration);
  return settings;
}
