import { defineConfig } from 'vitest/config';
import { commonConfig } from './tools/test-config.ts';
import { webkit } from './tools/webkit-provider.ts';

export default defineConfig({
  ...commonConfig,
  cacheDir: `${commonConfig.cacheDir}-webkit`,
  test: {
    ...commonConfig.test,
    include: ['src/**/*.test.ts'],
    // These need the device: this WebKit has no private file system, and its driver makes no gestures.
    exclude: [
      'src/device/**',
      'src/data/blobs/**',
      'src/data/offline/offline.test.ts',
      'src/data/offline/db-store-client.test.ts',
      'src/panel/media/media.test.ts',
    ],
    testTimeout: 60_000,
    browser: {
      enabled: true,
      ui: false,
      screenshotFailures: false,
      provider: webkit(),
      instances: [{ browser: 'webkit' }],
    },
  },
});
