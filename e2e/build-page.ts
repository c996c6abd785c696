import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestProject } from 'vitest/node';
import { buildPage } from '../tools/build';

declare module 'vitest' {
  interface ProvidedContext {
    pageFolder: string;
  }
}

/** Builds the page once for all files of a run, into a folder that no other run or server touches. */
export default async function setup(project: TestProject): Promise<() => void> {
  const folder = mkdtempSync(join(tmpdir(), 'page-'));
  await buildPage(folder);
  project.provide('pageFolder', folder);
  project.onTestsRerun(() => buildPage(folder));
  return () => rmSync(folder, { recursive: true });
}
