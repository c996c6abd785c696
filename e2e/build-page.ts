import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { buildPage } from '../tools/build';

declare module 'vitest' {
  interface ProvidedContext {
    pageFolder: string;
    editionFolder: string;
  }
}

/** Builds the shipped page and the test edition's once for all files of a run, into folders that no other run or server touches. */
export default async function setup(project: TestProject): Promise<() => void> {
  const folder = mkdtempSync(join(tmpdir(), 'page-'));
  const [pageFolder, editionFolder] = [join(folder, 'shipped'), join(folder, 'edition')];
  const buildBoth = async () => {
    await Promise.all([buildPage(pageFolder), buildPage(editionFolder, 'e2e/edition/main.ts')]);
  };
  await buildBoth();
  project.provide('pageFolder', pageFolder);
  project.provide('editionFolder', editionFolder);
  project.onTestsRerun(buildBoth);
  return () => rmSync(folder, { recursive: true });
}
