// Runs one of the project's tasks; on a fresh clone it installs the packages first.
import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`This needs Node.js 20.19 or newer. You have ${process.version}.`);
  process.exit(1);
}

process.chdir(fileURLToPath(new URL('..', import.meta.url)));

// npm writes this file last, so an interrupted installation starts anew.
const installed = join('node_modules', '.package-lock.json');
if (!existsSync(installed) || statSync(installed).mtimeMs < statSync('package-lock.json').mtimeMs) {
  console.log('Installing the packages ...');
  const { status } = spawnSync('npm ci --loglevel=error', { shell: true, stdio: 'inherit' });
  if (status !== 0) {
    console.error('The packages could not be installed.');
    process.exit(1);
  }
}

// The task runs in this process, so that whoever ends this ends the task. It finds its arguments where it expects them.
const [task, ...args] = process.argv.slice(2);
const file = new URL(`${task}.ts`, import.meta.url);
process.argv.splice(1, Infinity, fileURLToPath(file), ...args);
const { register } = await import('tsx/esm/api');
register();
await import(file.href);
