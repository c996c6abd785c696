import type { Plugin } from 'vite';

const isSheet = (id: string): boolean => id.endsWith('.css');

/**
 * The page has one sheet, in the order in which the code imports its parts, be it at once or by `import()`: how the code
 * is cut into scripts must not decide which rule wins. An edition's parts thus come last.
 */
export function createSheetPlugins(): { readonly gather: Plugin; readonly join: Plugin } {
  const parts: string[] = [];
  return {
    /** For the build of the scripts, which it leaves without styles. */
    gather: {
      name: 'gather-sheet',
      enforce: 'pre',
      load: { filter: { id: /\.css$/ }, handler: () => '' },
      generateBundle(_options, bundle) {
        const seen = new Set<string>();
        const visit = (id: string): void => {
          if (seen.has(id)) return;
          seen.add(id);
          const { importedIds = [], dynamicallyImportedIds = [] } = this.getModuleInfo(id) ?? {};
          for (const imported of [...importedIds, ...dynamicallyImportedIds]) visit(imported);
        };
        for (const file of Object.values(bundle)) {
          if (file.type === 'chunk' && file.isEntry) visit(file.facadeModuleId!);
        }
        parts.push(...[...seen].filter(isSheet));
      },
    },
    /** For a second build from the same entry, of which only the sheet is written. */
    join: {
      name: 'join-sheet',
      enforce: 'pre',
      load(id) {
        return isSheet(id) ? undefined : parts.map((part) => `import ${JSON.stringify(part)};`).join('\n');
      },
      generateBundle: {
        order: 'post',
        handler(_options, bundle) {
          for (const [name, { type }] of Object.entries(bundle)) if (type === 'chunk') delete bundle[name];
        },
      },
    },
  };
}
