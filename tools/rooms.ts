/*
 * Checks how source files import each other, by matching patterns in their text without parsing
 * it. `readSources` supplies the paths and texts; `findRoomFaults` resolves the relative imports
 * to files of that same list and runs its checks on the resulting map. An empty result means that
 * no fault was found.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';

/** The rooms of `src`, from the ground up: each imports only from those above it in this list. */
const rooms = [
  'kernel',
  'device',
  'geo',
  'model',
  'services',
  'workspace',
  'data',
  'view',
  'map',
  'interaction',
  'search',
  'panel',
  'controls',
  'startup',
  'api',
  'app',
];

/**
 * The first group catches static imports and exports, also over several lines, and the second
 * catches `import()`. Paths must begin with a dot, so packages are passed over.
 */
const importPattern =
  /(?:^|\n)\s*(?:import|export)\s[^;'"]*?['"](\.[^'"]+)['"]|import\(\s*['"](\.[^'"]+)['"]/g;

export interface SourceFile {
  /** From the folder of the rooms, with "/" between names. */
  readonly path: string;
  readonly text: string;
}

export function readSources(folder: string): SourceFile[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((path) => path.endsWith('.ts'))
    .map((path) => ({
      path: path.split(sep).join('/'),
      text: readFileSync(join(folder, path), 'utf8'),
    }));
}

/**
 * What breaks the rules: imports only from rooms above, no files that import each other in a circle, and nothing of the
 * tests in the product.
 */
export function findRoomFaults(files: readonly SourceFile[]): string[] {
  const paths = new Set(files.map(({ path }) => path));
  const imports = new Map(files.map((file) => [file.path, importsOf(file, paths)]));
  // A room that isn't listed has the index -1, so a file in it is reported here for each import
  // from a listed room, besides being named as in no room.
  const upward = [...imports].flatMap(([path, targets]) =>
    targets
      .filter((target) => rooms.indexOf(roomOf(target)) > rooms.indexOf(roomOf(path)))
      .map((target) => `${path} imports ${target} from a room below its own`),
  );
  const unknown = [...paths]
    .filter((path) => !rooms.includes(roomOf(path)))
    .map((path) => `${path} is in no room`);
  const leaks = [...imports]
    .filter(([path]) => !isForTests(path))
    .flatMap(([path, targets]) =>
      targets.filter(isForTests).map((target) => `${path} imports ${target}, which is for tests only`),
    );
  return [...unknown, ...upward, ...leaks, ...findCircles(imports)];
}

const isForTests = (path: string): boolean => /\.(test|fixture)\.ts$/.test(path);

const roomOf = (path: string): string => path.split('/', 1)[0]!;

function importsOf({ path, text }: SourceFile, paths: ReadonlySet<string>): string[] {
  return [...text.matchAll(importPattern)].flatMap(([, fromClause, dynamic]) => {
    // Resolving from the root as a pretended base keeps the working directory out of the result:
    // `../view` in `geo/c.ts` becomes `view`.
    const target = relative('/', resolve('/', dirname(path), fromClause ?? dynamic ?? ''))
      .split(sep)
      .join('/');
    // The first candidate that is a known file wins, so `view` can end as `view/index.ts`. A
    // target that matches none is dropped without a fault.
    return [target, `${target}.ts`, `${target}/index.ts`]
      .filter((candidate) => paths.has(candidate))
      .slice(0, 1);
  });
}

function findCircles(imports: ReadonlyMap<string, readonly string[]>): string[] {
  const done = new Set<string>();
  const circles: string[] = [];
  const visit = (path: string, trail: readonly string[]): void => {
    if (trail.includes(path)) {
      // The trail is cut to where the circle begins, so files that merely lead to it aren't named.
      circles.push(`A circle of imports: ${[...trail.slice(trail.indexOf(path)), path].join(' -> ')}`);
      return;
    }
    // Files that were walked to the end are skipped. After a circle from `a.ts` through `b.ts` is
    // found, starting at `b.ts` doesn't report it again.
    if (done.has(path)) return;
    for (const target of imports.get(path) ?? []) visit(target, [...trail, path]);
    done.add(path);
  };
  for (const path of imports.keys()) visit(path, []);
  return circles;
}
