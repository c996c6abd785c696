import { basename } from 'node:path';
import type { Plugin, Rolldown } from 'vite';
import { SCRIPT_FOLDER } from '../src/device/browser/kept-page';

/** Phones start sooner when the browser compiles a script as a whole, beside the page, not piece by piece. */
const compileHint = '//# allFunctionsCalledOnLoad';

/**
 * Makes `app.js` of the entry and all that it imports, and classic scripts of what stands behind an `import()`, in the
 * form that src/app/script-loader.ts loads.
 */
export const classicScripts = (): Plugin => ({
  name: 'classic-scripts',
  // The entry may share its code with the others, so that none of it needs a file of its own.
  options: (options) => ({ ...options, preserveEntrySignatures: 'allow-extension' }),
  outputOptions: (options) => ({
    ...options,
    format: 'cjs',
    // In strict mode the binding kit finds its window by `eval`, which the page's policy forbids.
    strict: false,
    entryFileNames: 'app.js',
    chunkFileNames: `${SCRIPT_FOLDER}[name]-[hash].js`,
  }),
  generateBundle: {
    order: 'post',
    handler(_options, bundle) {
      const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
      const further = chunks.filter(({ isEntry }) => !isEntry);
      const needs = Object.fromEntries(further.map((chunk) => [nameOf(chunk), needsOf(chunk, further)]));
      for (const chunk of chunks) {
        if (chunk.isEntry && chunk.imports.length > 0) this.error(`app.js lacks ${chunk.imports.join(', ')}`);
        const code = withLoader(chunk);
        chunk.code = chunk.isEntry
          ? `${compileHint}\n{const exports={},builtScripts={exports,folder:"${SCRIPT_FOLDER}",needs:${JSON.stringify(needs)}};(function(){${code}\n})()}\n`
          : `${compileHint}\ndocument.currentScript.define(function(require,exports,builtScripts){${code}\n});\n`;
      }
    },
  },
});

const nameOf = ({ fileName }: Rolldown.OutputChunk): string => basename(fileName);

function needsOf(chunk: Rolldown.OutputChunk, further: readonly Rolldown.OutputChunk[]): string[] {
  const needed = new Set([chunk]);
  for (const { imports } of needed) {
    for (const other of further) if (imports.includes(other.fileName)) needed.add(other);
  }
  return [...needed].slice(1).map(nameOf);
}

/** What the bundler makes of an `import()`. */
const lateRequire = /Promise\.resolve\(\)\.then\(\(\)=>require\("[^"]*\/([^"/]+)"\)\)/g;

function withLoader({ fileName, code, dynamicImports }: Rolldown.OutputChunk): string {
  const loading = code.replaceAll(lateRequire, 'builtScripts.import("$1")');
  const missed = dynamicImports.find(
    (path) => path !== fileName && !loading.includes(`import("${basename(path)}")`),
  );
  if (missed) throw new Error(`${fileName} asks for ${missed} in a way that the loader doesn't hear`);
  return loading;
}
