/*
 * Runs the translator with the exported maps and a `getTranslation` that joins its two arguments,
 * so each result shows both the group and the text key that were chosen.
 */
import { expect, test } from 'vitest';
import {
  ConfigurationServiceClientErrorCodeTranslator,
  errorCodeTranslationMap,
  i18nModulePathMap,
} from './error-codes';

const getTranslation = (group: string, key: string) => `${group}: ${key}`;
/**
 * The method can be taken off its instance because it is an arrow function held in a property,
 * which keeps its `this`.
 */
const { getErrorMessage } = new ConfigurationServiceClientErrorCodeTranslator(
  errorCodeTranslationMap,
  { getTranslation },
  i18nModulePathMap,
);

test.each([
  [
    400,
    'startscreen',
    'Bootstrap.Mobile.StartScreen: The provided URL is invalid, it must be a valid either HTTP or HTTPS URL',
  ],
  [
    400,
    'signinscreen',
    'Bootstrap.Mobile.SignInScreen: Your login and/or password are incorrect. Please try again or contact administrator',
  ],
  [1000, 'configurationlist', 'Bootstrap.Mobile.ConfigurationList: Server communication error'],
])('code %i on the %s', (code, step, message) => {
  expect(getErrorMessage(code, step)).toBe(message);
});

// The code must be a number, then the step known, then the code listed there: 400 is listed
// elsewhere, yet 'elsewhere' fails on the step.
test.each([
  [401, 'signinscreen', 'Message for provided code does not exist'],
  [400, 'elsewhere', 'Message for provided configuration step identifier does not exist'],
  [undefined, 'startscreen', 'errorCode must be provided'],
])('code %s on the %s has no text', (code, step, rule) => {
  expect(() => getErrorMessage(code as number, step)).toThrow(`InvalidArgument: ${rule}`);
});
