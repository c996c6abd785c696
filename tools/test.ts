/*
 * Runs the checks one after another, then the tests, and adds both to one pair of counts that
 * decides the exit status. A failed check does not stop those after it. Each check counts as one,
 * however many faults it prints, while the tests add their own numbers.
 */
import { buildPage } from './build';
import { findChromium, missingChromium } from './chromium';
import { findRoomFaults, readSources } from './rooms';
import { installSystemPackages, runTests, runTool } from './test-run';

function provideChromium(): boolean {
  if (findChromium() === undefined) installSystemPackages('chromium');
  return findChromium() !== undefined;
}

function checkRooms(): boolean {
  const faults = findRoomFaults(readSources('src'));
  for (const fault of faults) console.error(fault);
  return faults.length === 0;
}

/**
 * An error from the build becomes a plain false here; thrown further, it would end the loop over
 * the checks before the summary.
 */
async function checkBuild(): Promise<boolean> {
  try {
    await buildPage();
    return true;
  } catch (error) {
    console.error(error);
    return false;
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
