/*
 * Checks the customization script that ships with the page, after the marks that comment out its
 * examples are stripped. One test compiles it against the declaration file alone, the other serves
 * it in place of custom.js and uses what the examples add to the map, the side bar and the search.
 */
import { spawnSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { featureNamespace } from '../demo/wfs/feature-types';
import type { ScreenPixel } from '../src/api/contract/map';
import { declarationFile } from '../tools/declarations';
import { pageFolder, test } from './fixtures';
import { runScript } from './script';

/** The shipped script with all its examples switched on. */
const examples = readFileSync(join(pageFolder, 'custom.js'), 'utf8').replace(/^ *(\/\*|\*\/)$/gm, '');

test.concurrent('the declaration file stands alone, fits the examples and finds a slip', ({
  expect,
  onTestFinished,
}) => {
  // A folder outside the project, so the compiler cannot find the project's types by looking
  // upwards.
  const folder = mkdtempSync(join(tmpdir(), 'script-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  copyFileSync(join(pageFolder, declarationFile), join(folder, declarationFile));
  writeFileSync(join(folder, 'custom.js'), examples);
  // The deliberate mistake proves that calls are really checked. Without it, silence could also
  // mean that the declarations were not read.
  writeFileSync(join(folder, 'slip.js'), "$JZ.ready('v1.0', (api) => api.map.zoom('in'));");
  const compilerOptions = { strict: true, checkJs: true, noEmit: true, lib: ['ES2022', 'DOM'], types: [] };
  writeFileSync(join(folder, 'tsconfig.json'), JSON.stringify({ compilerOptions }));

  const compiler = resolve('node_modules/typescript/bin/tsc');
  const { stdout } = spawnSync(process.execPath, [compiler], { cwd: folder, encoding: 'utf8' });
  // Exactly one line of output: a complaint about the examples or the declarations would add
  // another.
  expect(stdout.trim().split('\n')).toEqual([expect.stringMatching(/^slip\.js.* not assignable/)]);
});

test.concurrent('the examples of the shipped script work', async ({ openMap, expect }) => {
  const errors: string[] = [];
  const user = await openMap('World map', {
    geolocation: { latitude: 54.35, longitude: 18.65 },
    prepare({ page }) {
      // Listening starts before the page opens, so errors during the load count in the final check
      // too.
      page.on('console', (line) => line.type() === 'error' && errors.push(line.text()));
      return page.route('**/custom.js', (route) =>
        route.fulfill({ contentType: 'text/javascript', body: examples }),
      );
    },
  });
  const { page } = user;
  await page.locator('#map img[src*="borders"]').first().waitFor({ state: 'attached' });
  await expect.poll(() => user.countPixels('#ff7700')).toBeGreaterThan(200);

  // Too small a capital for the query, whose dot would lie over it.
  const vilnius = { x: 2_814_000, y: 7_302_000 };
  // Turns map coordinates into the screen pixel to tap.
  const { point } = await runScript(
    user,
    ({ utils }, ask, place) => ask<{ point: ScreenPixel }>((done) => utils.getInScreenCrs(place, done)),
    vilnius,
  );
  const findCapitals = () =>
    runScript(
      user,
      ({ features }, ask, config) =>
        ask<{ features: unknown[] }>((...answers) => features.findAll(config, ...answers)),
      { featureClassId: `{${featureNamespace}}capitals` },
    );
  // The tap needs capitals that have arrived, so it waits until the query finds some.
  await expect.poll(async () => (await findCapitals()).features.length).toBeGreaterThan(0);
  await page.touchscreen.tap(point.x, point.y);
  await user.expectAlert('You tapped Vilnius');

  await user.pressInSideBar('Mark my position');
  const pin = page.locator('.leaflet-marker-icon');
  // A precision of -1 allows five pixels either way, from 163 to 173.
  await expect.poll(async () => (await pin.boundingBox())?.x).toBeCloseTo(168, -1);

  await user.press('Search');
  await page.getByRole('searchbox').fill('depot');
  await page.locator('.x-boundlist-item', { hasText: 'Depot North' }).waitFor();
  expect(errors).toEqual([]);
});
