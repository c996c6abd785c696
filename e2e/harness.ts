/*
 * Bundles an entry with Vite in memory and writes the script, its style sheet and a small HTML
 * page into a new temporary folder, whose path it returns.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build, type Rolldown } from 'vite';

/** A folder with a page that holds nothing but a map's element and the script built from the entry. */
export async function buildMapPage(entry: URL): Promise<string> {
  const [{ output }] = (await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      assetsInlineLimit: 100_000,
      lib: { entry: fileURLToPath(entry), formats: ['iife'], name: 'page' },
    },
  })) as Rolldown.RolldownOutput[] as [Rolldown.RolldownOutput];
  // The sheet is found by its ending, while the entry's script is the first output. The entry must
  // bring in some CSS, or reading the source below throws.
  const sheet = output.find((file) => file.type === 'asset' && file.fileName.endsWith('.css'));
  const folder = mkdtempSync(join(tmpdir(), 'map-'));
  writeFileSync(join(folder, 'page.js'), output[0].code);
  writeFileSync(join(folder, 'page.css'), (sheet as Rolldown.OutputAsset).source);
  writeFileSync(join(folder, 'index.html'), page);
  return folder;
}

/**
 * The script comes after the element, which therefore exists when the script runs.
 */
const page = `<!doctype html>
<link rel="stylesheet" href="page.css">
<style>
  body { margin: 0; }
  #map { position: absolute; inset: 0; }
</style>
<div id="map"></div>
<script src="page.js"></script>`;
