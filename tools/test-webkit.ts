/*
 * Makes sure that the system packages for WebKit are there, runs the tests with the WebKit
 * configuration and turns their counts into a summary line and an exit status.
 */
import { isExecutable, placesOnPath } from './programs';
import { installSystemPackages, runTests } from './test-run';

/** Debian's packages, each with the program that it brings. */
const programs = { 'webkit2gtk-driver': 'WebKitWebDriver', xvfb: 'xvfb-run', xauth: 'xauth' };

const findMissing = (): string[] =>
  Object.entries(programs)
    .filter(([, program]) => !placesOnPath(program).some(isExecutable))
    .map(([name]) => name);

if (findMissing().length > 0) installSystemPackages(...findMissing());
// Looks again, since the installation does nothing without root and returns no result.
if (findMissing().length > 0) {
  console.error(`The tests in WebKit need these packages of Debian: ${findMissing().join(', ')}.`);
  process.exit(1);
}
const { passed, failed } = runTests('--config=vitest.webkit.config.ts');
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;
