import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { chromiumPath } from './tools/chromium.ts';

const launchOptions = { executablePath: chromiumPath(), args: ['--disable-background-networking'] };

export default defineConfig({
  // Runs that work side by side name caches of their own.
  cacheDir: process.env.TEST_CACHE ?? 'node_modules/.vite',
  optimizeDeps: {
    include: [
      '@cfworker/json-schema',
      '@noble/ciphers/aes.js',
      '@noble/hashes/hkdf.js',
      '@noble/hashes/pbkdf2.js',
      '@noble/hashes/sha2.js',
      '@noble/hashes/utils.js',
      '@noble/hashes/webcrypto.js',
      'dompurify',
      'knockout',
      'leaflet',
      'proj4',
      'rxjs',
    ],
    exclude: ['@sqlite.org/sqlite-wasm'],
  },
  test: {
    // A sign-in hashes slowly on purpose, and a busy machine is slower still.
    expect: { poll: { timeout: 30_000 } },
    setupFiles: 'tools/test-patience.ts',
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
