import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildPage } from './build';
import { findChromium, missingChromium } from './chromium';
import { findRoomFaults, readSources } from './rooms';

const run = (command: string, ...args: string[]): boolean =>
  spawnSync(command, args, { stdio: 'inherit' }).status === 0;
/** Runs a package's program by its file: the links to it differ from system to system. */
const runTool = (file: string, ...args: string[]): boolean =>
  run(process.execPath, join('node_modules', file), ...args);

/** Where the system's packages may be installed, the tests bring their own browser. */
function provideChromium(): boolean {
  if (findChromium() !== undefined) return true;
  if (process.getuid?.() !== 0) return false;
  run('apt-get', 'update', '-qq');
  run('apt-get', 'install', '-y', '-qq', 'chromium');
  return findChromium() !== undefined;
}

function checkRooms(): boolean {
  const faults = findRoomFaults(readSources('src'));
  for (const fault of faults) console.error(fault);
  return faults.length === 0;
}

async function checkBuild(): Promise<boolean> {
  try {
    await buildPage();
    return true;
  } catch (error) {
    console.error(error);
    return false;
  }
}

function runTests(): { passed: number; failed: number } {
  const folder = mkdtempSync(join(tmpdir(), 'tests-'));
  const file = join(folder, 'results.json');
  const isFine = runTool(
    'vitest/vitest.mjs',
    'run',
    '--reporter=default',
    '--reporter=json',
    `--outputFile.json=${file}`,
  );
  try {
    const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(file, 'utf8'));
    return { passed: numPassedTests, failed: isFine ? 0 : Math.max(1, numFailedTests) };
  } catch {
    return { passed: 0, failed: 1 };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

const checks: [string, () => boolean | Promise<boolean>][] = [
  ['a Chromium to test with', provideChromium],
  ['types', () => runTool('typescript/bin/tsc', '--noEmit')],
  ['style', () => runTool('@biomejs/biome/bin/biome', 'check', '.')],
  ['rooms', checkRooms],
  ['build', checkBuild],
];

let passed = 0;
let failed = 0;
for (const [name, check] of checks) {
  if (await check()) {
    passed++;
  } else {
    failed++;
    console.error(`Failed: ${name}`);
  }
}
if (findChromium() === undefined) {
  console.error(`${missingChromium} The tests did not run.`);
} else {
  const tests = runTests();
  passed += tests.passed;
  failed += tests.failed;
}
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;
