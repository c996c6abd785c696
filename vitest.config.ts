/*
 * Splits the default test run into three projects: tests under src run in headless Chromium, those
 * under demo and tools in Node, and those under e2e in Node after a global setup. Each project
 * extends the root settings, so the shared setup file and poll timeout reach all three.
 */
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { chromiumPath } from './tools/chromium.ts';
import { commonConfig } from './tools/test-config.ts';

/**
 * Only the browser project gets these options, through its provider.
 */
const launchOptions = { executablePath: chromiumPath(), args: ['--disable-background-networking'] };

/**
 * Spreading is shallow: the test key below replaces the common one whole, so commonConfig.test is
 * spread again inside it.
 */
export default defineConfig({
  ...commonConfig,
  test: {
    ...commonConfig.test,
    // The projects run side by side, and each worker or end-to-end test keeps several browser processes busy.
    maxWorkers: '50%',
    maxConcurrency: 2,
    projects: [
      {
        extends: true,
        test: {
          name: 'browser',
          include: ['src/**/*.test.ts'],
          testTimeout: 60_000,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions }),
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        extends: true,
        test: {
          name: 'node',
          environment: 'node',
          include: ['{demo,tools}/**/*.test.ts'],
          // Reading the whole world takes a busy machine its time.
          testTimeout: 60_000,
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          globalSetup: 'e2e/build-page.ts',
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
