/*
 * Holds the Markdown pages against the repository: their links, their code blocks, and the names
 * in their prose. The list of pages and the set of words in the code are built once, from paths
 * relative to the working directory, and each page then gets the same three tests. Links and names
 * are sought in the text without its blocks.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';

const read = (path: string): string => readFileSync(path, 'utf8');
const filesOf = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((path) => statSync(path).isFile());

const pages = ['README.md', ...filesOf('docs').filter((path) => path.endsWith('.md'))];
/**
 * Test files are left out, so a name that occurs only in a `.test.ts` file doesn't count as
 * existing.
 */
const code = ['src', 'public', 'demo', 'tools']
  .flatMap(filesOf)
  .filter((path) => /(?<!\.test)\.(ts|js|json|html|tmpl)$/.test(path))
  .map(read)
  .join('\n');
const namesInCode = new Set(code.match(/\w+/g));

/** A block names, behind its language, the file that it is taken from. */
const blockPattern = /^```\w* ?(.*)\n([\s\S]*?)^```$/gm;
const findAll = (text: string, pattern: RegExp): string[] =>
  Array.from(text.matchAll(pattern), ([, found]) => found!);
const withoutBlanks = (text: string): string => text.replace(/\s+/g, '');

/**
 * Punctuation goes before blanks become hyphens: `Set-up & run` gives `set-up--run`, with two
 * hyphens where the `&` stood.
 */
const anchorsOf = (page: string): string[] =>
  findAll(read(page), /^#+ (.*)/gm).map((title) =>
    title
      .toLowerCase()
      .replace(/[^\w -]/g, '')
      .replaceAll(' ', '-'),
  );

describe.each(pages)('%s', (page) => {
  const text = read(page);
  const prose = text.replace(blockPattern, '');

  it('links only to files and headings that are there', () => {
    const isBroken = (link: string) => {
      // A link such as `#setup` has an empty path and therefore points into the page itself.
      const [path, anchor] = link.split('#');
      const target = path ? join(dirname(page), path) : page;
      return !existsSync(target) || (anchor !== undefined && !anchorsOf(target).includes(anchor));
    };
    expect(findAll(prose, /\]\(([^)]+)\)/g).filter(isBroken)).toEqual([]);
  });

  it('shows only code that stands in the file that it names', () => {
    // Whitespace is ignored on both sides, so indentation and line breaks may differ. A block that
    // names no file counts as a stray, since an empty path doesn't exist.
    const strays = [...text.matchAll(blockPattern)].filter(
      ([, file, block]) => !existsSync(file!) || !withoutBlanks(read(file!)).includes(withoutBlanks(block!)),
    );
    expect(strays.map(([block]) => block)).toEqual([]);
  });

  it('names only commands, settings and operations that there are', () => {
    const { scripts } = JSON.parse(read('package.json'));
    expect(findAll(prose, /npm run ([\w:]+)/g).filter((name) => !(name in scripts))).toEqual([]);
    // Only words with a small letter right before a capital are looked up, such as `getModel`; a
    // quoted `map` passes unchecked.
    const names = findAll(prose, /`([^`]+)`/g).flatMap((quoted) => quoted.match(/\w*[a-z][A-Z]\w*/g) ?? []);
    expect(names.filter((name) => !namesInCode.has(name))).toEqual([]);
  });
});
