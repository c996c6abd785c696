import {
  checkIfIsFiniteNumber,
  checkIfIsNonEmptyString,
  checkIfIsObjectWithMethods,
  checkIfIsPlainObject,
  InvalidArgument,
} from '../../kernel/checks';
import type { Translator } from '../../kernel/contracts';

const invalidCredentials =
  'Your login and/or password are incorrect. Please try again or contact administrator';
const noAnswer = 'Server communication error';

type ErrorCodeMap = Readonly<Record<string, Readonly<Record<number, string>>>>;

/**
 * What the configuration service's errors mean at each step of the start: the same code tells of a wrong address
 * at one and of a wrong password at the next. The texts are keys of the step's group in the controls' texts.
 */
export const errorCodeTranslationMap: ErrorCodeMap = {
  startscreen: {
    400: 'The provided URL is invalid, it must be a valid either HTTP or HTTPS URL',
    1000: noAnswer,
    1012: 'There is no offline configuration available for provided service url, please turn on the internet connection',
  },
  signinscreen: {
    400: invalidCredentials,
    1000: noAnswer,
    1002: invalidCredentials,
    1011: 'There is no offline configuration available for provided user, please turn on the internet connection',
  },
  configurationlist: {
    400: 'No or invalid configuration',
    1000: noAnswer,
    1011: 'This configuration is not available offline, please turn on the internet connection',
  },
  synchronization: {
    500: 'Internal server error',
    530: 'Wfs service is not responding',
    531: 'Wfs service exception',
    532: 'Error while creating database',
    1000: noAnswer,
  },
};

export const i18nModulePathMap: Readonly<Record<string, string>> = {
  startscreen: 'Bootstrap.Mobile.StartScreen',
  signinscreen: 'Bootstrap.Mobile.SignInScreen',
  configurationlist: 'Bootstrap.Mobile.ConfigurationList',
  synchronization: 'Bootstrap.Mobile.Synchronization',
};

export class ConfigurationServiceClientErrorCodeTranslator {
  constructor(
    private readonly errorCodeMap: ErrorCodeMap,
    private readonly i18n: Translator,
    private readonly i18nModulePathMap: Readonly<Record<string, string>>,
  ) {
    checkIfIsPlainObject('errorCodeMap', errorCodeMap);
    checkIfIsObjectWithMethods('i18n', i18n, ['getTranslation']);
    checkIfIsPlainObject('i18nModulePathMap', i18nModulePathMap);
  }

  /** Throws for a code that the step has no text for; callers then ask for 1000, which every step has. */
  readonly getErrorMessage = (errorCode: number, configurationStepIdentifier: string): string => {
    checkIfIsFiniteNumber('errorCode', errorCode);
    checkIfIsNonEmptyString('configurationStepIdentifier', configurationStepIdentifier);
    const messages = this.errorCodeMap[configurationStepIdentifier];
    if (!messages) {
      throw new InvalidArgument('Message for provided configuration step identifier does not exist');
    }
    const message = messages[errorCode];
    if (!message) throw new InvalidArgument('Message for provided code does not exist');
    const group = this.i18nModulePathMap[configurationStepIdentifier];
    if (!group) {
      throw new InvalidArgument('I18n path does not exist for provided configuration step identifier');
    }
    return this.i18n.getTranslation(group, message);
  };
}
