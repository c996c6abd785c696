/*
 * Collects a user name, a password and the wish to be remembered, and announces them as one
 * sign-in attempt. The owner hands in the user through setUserInfoModel, which also fixes the
 * service address, then calls show; submitting the form runs authenticate, and a failure can be
 * told through the inherited showError. Hiding resets the observables, so the name and the tick
 * must be set again before the next show.
 */
import type { Translator } from '../../kernel/contracts';
import { observableWithDefault } from '../../view/kit';
import { SimpleUserInfoModel } from '../service/user-info';
import { errorLineTemplate, logoTemplate, StartUpScreenViewModel } from './screen';

/**
 * The id 'sign-in-error' ties the message line to the aria-describedby of both fields, so they
 * must change together. Knockout's attr binding removes an attribute whose value is false, so
 * aria-invalid is present during an error alone. The way back is a plain button outside the form,
 * so Enter in a field cannot trigger it.
 */
export const signInScreenTemplate = `
${logoTemplate}
<h1 tabindex="-1" data-bind="text: signInText"></h1>
${errorLineTemplate('sign-in-error')}
<form novalidate data-bind="submit: authenticate">
  <div class="labelled-field" data-bind="css: { 'has-error': errorOccurs }">
    <input id="sign-in-username" type="text" name="username" enterkeyhint="next"
      autocapitalize="none" autocomplete="off" autocorrect="off" spellcheck="false" aria-describedby="sign-in-error"
      data-bind="textInput: username, hasFocus: hasFocusUsername, attr: { placeholder: inputLoginText, 'aria-invalid': errorOccurs() }" />
    <label for="sign-in-username" data-bind="text: inputLoginText"></label>
  </div>
  <div class="labelled-field" data-bind="css: { 'has-error': errorOccurs }">
    <input id="sign-in-password" type="password" name="password" enterkeyhint="go"
      autocapitalize="none" autocomplete="off" autocorrect="off" spellcheck="false" aria-describedby="sign-in-error"
      data-bind="textInput: password, hasFocus: hasFocusPassword, attr: { placeholder: inputPasswordText, 'aria-invalid': errorOccurs() }" />
    <label for="sign-in-password" data-bind="text: inputPasswordText"></label>
  </div>
  <label class="check-line">
    <input type="checkbox" name="remember" data-bind="checked: rememberMe" />
    <span data-bind="text: rememberMeText"></span>
  </label>
  <button type="submit" class="primary-button" data-bind="text: loginButtonText"></button>
</form>
<!-- ko ifnot: isServerConfigurationSkipped -->
<button type="button" class="plain-button way-back" data-bind="click: changeConfigurationUrl">
  <span class="icon-arrow-back"></span><span data-bind="text: changeUrlButtonText"></span>
</button>
<!-- /ko -->`;

/**
 * The password travels beside the user model, so the model that is passed on from here holds none.
 */
export interface SignInAttempt {
  readonly userInfoModel: SimpleUserInfoModel;
  readonly password: string;
  /** The user wants to be remembered. */
  readonly shouldBePersisted: boolean;
}

interface SignInScreenEvents {
  readonly changeConfigurationUrl: undefined;
  readonly authenticate: SignInAttempt;
}

export class SignInScreenViewModel extends StartUpScreenViewModel<SignInScreenEvents> {
  readonly username = observableWithDefault('');
  readonly password = observableWithDefault('');
  readonly rememberMe = observableWithDefault(false);
  readonly hasFocusUsername = observableWithDefault(false);
  readonly hasFocusPassword = observableWithDefault(false);
  readonly signInText: string;
  readonly inputLoginText: string;
  readonly inputPasswordText: string;
  readonly rememberMeText: string;
  readonly loginButtonText: string;
  readonly changeUrlButtonText: string;
  /** The service to sign in to. It stays when the screen is hidden. */
  private serviceUri: string | undefined;

  constructor(
    i18n: Translator,
    readonly isServerConfigurationSkipped: boolean,
  ) {
    super();
    const translate = (key: string) => i18n.getTranslation('Bootstrap.Mobile.SignInScreen', key);
    this.signInText = translate('Sign in');
    this.inputLoginText = translate('Login');
    this.inputPasswordText = translate('Password');
    this.rememberMeText = translate('remember me');
    this.loginButtonText = translate('Sign in');
    this.changeUrlButtonText = translate('Change configuration URL');
  }

  readonly show = (): void => this.reveal();
  readonly setRememberMe = (isRemembered: boolean): void => this.rememberMe(isRemembered);

  /**
   * Replaces a name already typed; a user without one gives an empty field. Without this call the
   * announced attempt has no service address.
   */
  readonly setUserInfoModel = (userInfoModel: SimpleUserInfoModel): void => {
    this.serviceUri = userInfoModel.getServiceUri();
    this.username(userInfoModel.getUsername() ?? '');
  };

  readonly authenticate = (): void => {
    // The old message goes before the new attempt starts. Emptying the text as well makes the same
    // message a change again when it returns.
    this.errorMessage('');
    this.errorOccurs(false);
    // Writing false takes the focus off the field, which also lets an on-screen keyboard close.
    this.hasFocusUsername(false);
    this.hasFocusPassword(false);
    // The values are read now, so typing while the attempt runs doesn't alter it. They go out as
    // typed, neither trimmed nor checked.
    this.announce('authenticate', {
      userInfoModel: new SimpleUserInfoModel(this.username(), this.serviceUri),
      password: this.password(),
      shouldBePersisted: this.rememberMe(),
    });
  };

  readonly changeConfigurationUrl = (): void => void this.announce('changeConfigurationUrl', undefined);
}
