/*
 * Builds the two side bar buttons that lead from a loaded map back to the start, and keeps them in
 * step with three models. The buttons come from an injected factory, so nothing here touches the
 * page itself. Taps run the callbacks handed in, while model events, heard through the given
 * lifetime, change the headline or the visibility of buttons already made.
 */
import type { Translator } from '../kernel/contracts';
import type { ActiveModelHandle } from '../kernel/handles';
import type { Lifetime } from '../kernel/lifetime';
import type { View } from '../view/plugins';
import type { ConfigurationListEntryModel } from './service/configuration-service';
import type { SimpleUserInfoModel } from './service/user-info';

/** A button of the side bar, as the start changes it. The headline shows from the next rendering on. */
export interface SideBarButtonView extends View {
  readonly viewModel: {
    setHeadline(headline: string): void;
    show(): void;
    hide(): void;
  };
}

/** A character of the icons' font. */
export interface GlyphIcon {
  getType(): 'glyph';
  getUnicode(): string;
}

export type CreateSideBarButton = (
  title: string,
  headline: string,
  icon: GlyphIcon,
  onTapHandler: () => unknown,
) => SideBarButtonView;

export interface StartSideBarInputs {
  readonly lifetime: Lifetime;
  readonly createSideBarButton: CreateSideBarButton;
  readonly i18nControlsTranslator: Translator;
  readonly isLoginSkipped: boolean;
  readonly userInfoModelHandle: ActiveModelHandle<SimpleUserInfoModel>;
  readonly configurationListEntriesModelHandle: ActiveModelHandle<readonly ConfigurationListEntryModel[]>;
  readonly configurationListEntryModelHandle: ActiveModelHandle<ConfigurationListEntryModel>;
  readonly changeConfiguration: () => unknown;
  readonly signOut: () => unknown;
}

/** The side bar's ways back to the start: "Configurations" and "Sign out". Every loaded map shows the same two. */
export function createStartSideBarPlugins({
  lifetime,
  createSideBarButton,
  i18nControlsTranslator,
  isLoginSkipped,
  userInfoModelHandle,
  configurationListEntriesModelHandle,
  configurationListEntryModelHandle,
  changeConfiguration,
  signOut,
}: StartSideBarInputs): readonly SideBarButtonView[] {
  const translate = (key: string) => i18nControlsTranslator.getTranslation('Bootstrap.Mobile.SideBar', key);
  const createButton = (title: string, prefix: string, unicode: string, onTapHandler: () => unknown) => {
    const icon = { getType: () => 'glyph' as const, getUnicode: () => unicode };
    const button = createSideBarButton(translate(title), translate(prefix), icon, onTapHandler);
    // Until a model event brings a name, the headline is the bare prefix given at creation.
    // Afterwards the same translated prefix stands before the name: "Current" becomes "Current:
    // Roads".
    const setHeadline = (name: string | undefined) =>
      button.viewModel.setHeadline(`${translate(prefix)}: ${name}`);
    return { button, setHeadline };
  };
  const configurations = createButton('Configurations', 'Current', '\uE913', changeConfiguration);
  const leave = createButton('Sign out', 'Logged in as', '\uE914', signOut);

  // This hides the button but does not drop it: it is still returned, and its headline still
  // follows the user model, so callers get two buttons either way.
  if (isLoginSkipped) leave.button.viewModel.hide();
  // With one entry there is nothing to switch to, so the button goes. Any other count, an empty
  // list included, shows it again, because the list can change while the lifetime runs.
  lifetime.on(configurationListEntriesModelHandle, 'model-changed', (_event, entries) => {
    if (entries.length === 1) configurations.button.viewModel.hide();
    else configurations.button.viewModel.show();
  });
  lifetime.on(userInfoModelHandle, 'model-changed', (_event, user) => leave.setHeadline(user.getUsername()));
  lifetime.on(configurationListEntryModelHandle, 'model-changed', (_event, entry) =>
    configurations.setHeadline(entry.getName()),
  );
  // A caller that renders these in turn shows the configurations first and the sign-out second.
  return [configurations.button, leave.button];
}
