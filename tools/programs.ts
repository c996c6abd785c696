/*
 * Lists where a program could lie on PATH, and tells whether this process may execute a given
 * path.
 */
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

export const placesOnPath = (name: string): string[] =>
  (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name));

export function isExecutable(path: string): boolean {
  try {
    // `accessSync` answers by throwing, so a missing file gives false as well.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
