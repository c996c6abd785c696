import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import { build, type InlineConfig, type LibraryOptions } from 'vite';
import { FILE_LIST, KeptPage } from '../src/device/browser/kept-page';
import { createDeclarations, declarationFile } from './declarations';
import { classicScripts } from './scripts';
import { createSheetPlugins } from './sheet';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
export const pageFolder = join(root, 'dist');

const configOf = (
  outDir: string,
  lib: LibraryOptions,
  options: InlineConfig['build'] = {},
): InlineConfig => ({
  root,
  configFile: false,
  logLevel: 'warn',
  publicDir: false,
  define: { 'process.env.NODE_ENV': '"production"' },
  build: {
    outDir,
    emptyOutDir: false,
    target: 'es2022',
    assetsInlineLimit: 100_000,
    lib,
    ...options,
  },
});

/** Local databases run in a worker of their own, which loads its engine as a file when the first one opens. */
const databaseWorker = (outDir: string): InlineConfig => ({
  root,
  configFile: false,
  logLevel: 'warn',
  publicDir: false,
  base: './',
  build: {
    outDir,
    emptyOutDir: false,
    target: 'es2022',
    assetsInlineLimit: 0,
    rollupOptions: {
      input: 'src/device/browser/sqlite-worker.ts',
      output: { entryFileNames: 'sqlite-worker.js', assetFileNames: '[name][extname]' },
    },
  },
});

/**
 * Writes the deployable folder: the page, its scripts and sheet, and the files that a deployment may replace. An edition
 * names its own entry.
 */
export async function buildPage(folder = pageFolder, entry = 'src/app/main.ts'): Promise<void> {
  const sheet = createSheetPlugins();
  await build({
    ...configOf(folder, { entry, formats: ['cjs'] }, { emptyOutDir: true }),
    // The page's own files are copied first, so that what is built stands.
    publicDir: 'public',
    plugins: [classicScripts(), sheet.gather],
  });
  await build({
    ...configOf(folder, { entry, formats: ['cjs'], cssFileName: 'resources/style/main' }),
    plugins: [sheet.join],
  });
  await build(
    configOf(folder, {
      entry: 'src/device/browser/main.ts',
      name: 'bridge',
      formats: ['iife'],
      fileName: () => 'bridge.js',
    }),
  );
  await build(databaseWorker(folder));
  allowInlineScript(join(folder, 'index.html'));
  listPageFiles(folder);
  writeFileSync(join(folder, declarationFile), createDeclarations());
  const size = gzipSync(readFileSync(join(folder, 'app.js'))).length / 1024;
  console.log(`Built ${basename(folder)}/. app.js is ${size.toFixed(0)} KiB compressed.`);
}

/** What a browser keeps for times without a network. Of the languages, it keeps the one that it loads. */
function listPageFiles(folder: string): void {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => statSync(join(folder, name)).isFile())
    .map((name) => name.replaceAll('\\', '/'))
    .filter((name) => new KeptPage('').has(name) && !/^(nls\/(?!root\/).*\/|index\.html)/.test(name));
  writeFileSync(join(folder, FILE_LIST), `${JSON.stringify(names.sort(), null, 2)}\n`);
}

/** The page's policy names its one inline script by its hash. */
function allowInlineScript(path: string): void {
  const page = readFileSync(path, 'utf8');
  const [, script] = /<script>([\s\S]*?)<\/script>/.exec(page) ?? [];
  if (script === undefined) throw new Error('The page has lost its inline script');
  const hash = createHash('sha256').update(script).digest('base64');
  writeFileSync(path, page.replace('{inline-script}', `sha256-${hash}`));
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href)
  await buildPage(pageFolder, process.argv[2]);
