/*
 * Joins the contract's sources into one text: a head with the globals, then `index.ts`, then the
 * other files sorted by name.
 */
import { readdirSync, readFileSync } from 'node:fs';

const contract = new URL('../src/api/contract/', import.meta.url);

export const declarationFile = 'jzt.d.ts';

const head = `// What a customization script can reach. Keep this file beside the script, and begin the script with:
// /// <reference path="${declarationFile}" />

declare global {
  var jzt: JztEntry;
  var $JZ: JztEntry;
}`;

/** The types that the API is compiled against, as one file for script authors. */
export function createDeclarations(): string {
  const others = readdirSync(contract).filter((name) => name !== 'index.ts');
  // Type imports are dropped, even over several lines, because the types they name stand in the
  // same file afterwards. Comments that begin a line with `//` go too.
  const families = ['index.ts', ...others.sort()].map((name) =>
    readFileSync(new URL(name, contract), 'utf8')
      .replace(/^(\/\/.*|import type [^;]*;)\n/gm, '')
      .trim(),
  );
  return `${[head, ...families].join('\n\n')}\n`;
}
