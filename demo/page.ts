/*
 * Reads the requested file from disk on each request, index.html for a path that ends in a slash,
 * and answers 404 where reading fails.
 */
import { readFile } from 'node:fs/promises';
import { extname, resolve, sep } from 'node:path';
import { demoAccount } from './configuration-service';
import { json, plainText, type Service } from './service';

export const contentTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/** The built page, with the demo account laid over its development configuration. */
export function createPageService(folder: string): Service {
  const root = resolve(folder);
  return async ({ path, address }) => {
    // The dot makes the path relative; with its leading slash alone it would replace the root.
    const file = resolve(root, `.${path.endsWith('/') ? `${path}index.html` : path}`);
    // The separator keeps out a sibling folder whose name merely starts the same, such as page-old
    // beside page.
    const content = file.startsWith(root + sep) ? await readFile(file).catch(() => undefined) : undefined;
    if (content === undefined) return plainText('Not found', 404);
    if (path === '/data/dev_config.json') {
      // Account fields of the same name win over the URL here, and the whole object replaces any
      // userConfiguration in the file.
      const userConfiguration = {
        configurationServiceUrl: `${address}/configuration-service`,
        ...demoAccount,
      };
      return json({ ...JSON.parse(content.toString('utf8')), userConfiguration });
    }
    return {
      type: contentTypes[extname(file).toLowerCase()] ?? 'application/octet-stream',
      body: content,
      headers: { 'Cache-Control': 'no-cache' },
    };
  };
}
