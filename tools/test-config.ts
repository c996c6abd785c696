import type { ViteUserConfig } from 'vitest/config';

/** What the runs in Chromium and in WebKit have in common. */
export const commonConfig = {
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
      'geographiclib-geodesic',
      'knockout',
      'leaflet',
      'proj4',
      'rxjs',
      'saxes',
    ],
    exclude: ['@sqlite.org/sqlite-wasm'],
  },
  test: {
    // A sign-in hashes slowly on purpose, and a busy machine is slower still.
    expect: { poll: { timeout: 30_000 } },
    setupFiles: 'tools/test-patience.ts',
  },
} satisfies ViteUserConfig;
