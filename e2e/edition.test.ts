/*
 * Runs a custom edition of the map against the demo: its notices, its camps, its saving of
 * reshaped features and its panel for attributes. What the screen reports as stored is compared
 * with what readStored gets from the feature service without going through the page. Some tests
 * load a configuration again or spoil the service midway, to show that nothing is doubled and no
 * change is lost.
 */
import type { Demo } from '../demo/server';
import { editionTest as test } from './fixtures';
import { findHandles, tapMiddle, withPolygon } from './reshaping';
import { stroke } from './user';

/** Asks the service itself. */
async function readStored({ address }: Demo, typeNames: string, value: string, name = 'id') {
  // The value goes into the XML as it stands, so it must not contain < or &.
  const filter = `<PropertyIsEqualTo><ValueReference>${name}</ValueReference><Literal>${value}</Literal></PropertyIsEqualTo>`;
  const pairs = { request: 'GetFeature', typeNames, outputFormat: 'application/json', filter };
  const { features } = await (await fetch(`${address}/wfs?${new URLSearchParams(pairs)}`)).json();
  // Undefined if nothing matches, and the first that the service lists if several do.
  return features[0];
}

test('an edition adds records, a service, a row, a mode and a listener, once for each load', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', {
    change: (document) => ({
      ...document,
      services: [...document.services, { id: 'office', type: 'officeService', phone: '555 0100' }],
      notices: [{ id: 'ice', text: 'Ice on <all> bridges', office: 'office' }],
      noticeOfTheDay: 'ice',
    }),
  });
  const { page } = user;
  const reports: string[] = [];
  page.on('console', (line) => line.text().startsWith('Report to 555 0100') && reports.push(line.text()));
  // The angle brackets are found only if the notice is shown as text and not read as markup.
  const notice = page.getByRole('alert').getByText('Ice on <all> bridges');
  const reportOnce = async () => {
    reports.length = 0;
    await user.pressInSideBar('Notice');
    await notice.waitFor();
    await page.locator('#map').tap({ position: { x: 30, y: 400 } });
    // The poll is content with one report or more. The exact number is checked after the notice
    // has gone, which gives a doubled report time to arrive.
    await expect.poll(() => reports.length).toBeGreaterThan(0);
    await user.pressBackButton();
    await notice.waitFor({ state: 'detached' });
    expect(reports).toHaveLength(1);
  };
  await reportOnce();

  // Loads the same configuration again, when a row or a listener left over from the first load
  // would appear twice.
  await user.pressInSideBar('Configurations');
  await user.press('World map');
  await user.expectMap('World map');
  const rows = await page.locator('.sideBarButtonTitle').allTextContents();
  expect(rows.slice(2, 4)).toEqual(['Settings', 'Notice']);
  expect(new Set(rows).size).toBe(rows.length);
  await reportOnce();
});

test('an edition writes a feature, and hears when the service is out of reach', async ({
  openMap,
  demo,
  expect,
}) => {
  const user = await openMap();
  const alerts = user.page.getByRole('alert');
  demo.controls.spoil('/wfs', { isOffline: true });
  await user.press('Menu');
  await user.page.getByText('Add a camp').tap();
  await alerts.getByText('The camp was not stored: ConnectionError').waitFor();

  demo.controls.reset();
  // The menu has stayed open since the failed try, so it needs no second press.
  await user.page.getByText('Add a camp').tap();
  const id = /\d+/.exec((await alerts.getByText('The camp has the number').textContent())!)![0];
  expect(await readStored(demo, 'places', id)).toMatchObject({
    properties: { name: 'Camp', population: 2 },
    geometry: { coordinates: [15, 50] },
  });

  // The camp now exists, so a further tap must find it and name its number instead of storing
  // another.
  await user.page.getByText('Add a camp').tap();
  await alerts.getByText(`Camp ${id} is there already`).waitFor();
});

test('an edition saves a reshaped feature twice, and the second save keeps the first', async ({
  openMap,
  demo,
  expect,
}) => {
  // The list has latitude first, while the JSON read back has longitude first, so the eastern end
  // returns as 19.6, 52.
  const line = '<LineString srsName="EPSG:4326"><posList>52 18.8 52 19.6</posList></LineString>';
  const insert = `<Insert><borders xmlns="urn:world"><length>400</length><shape>${line}</shape></borders></Insert>`;
  const request = { method: 'POST', body: `<Transaction>${insert}</Transaction>` };
  const answer = await (await fetch(`${demo.address}/wfs`, request)).text();
  const id = /borders\.(\d+)/.exec(answer)![1]!;
  // The shape comes back as a set of lines, so the first entry is the whole line and not its first
  // point.
  const readLine = async () => (await readStored(demo, 'borders', id)).geometry.coordinates[0];

  const user = await openMap('Poland, national grid', {
    change({ cameraPositions: [camera] }) {
      Object.assign(camera!, { height: 500_000 });
      // Halfway between 18.8 and 19.6, so that a tap in the middle meets the line.
      Object.assign(camera!.geoPosition!, { coords: [19.2, 52] });
    },
  });
  const { page } = user;
  const bar = page.locator('.tool-bar > output');
  async function moveEnd(at: 0 | 1, down: number): Promise<void> {
    await user.pressInSideBar('Reshape');
    // Two ends and the midpoint between them.
    await expect.poll(() => findHandles(user)).toHaveLength(3);
    // The line's start is the selected end, so 0 stands for the western end and 1 for the eastern
    // one.
    const ends = [...(await findHandles(user, 'selected')), ...(await findHandles(user, 'main'))];
    await stroke(page, ends[at]!, [0, down]);
    await bar.getByText('Changed').waitFor();
  }
  await tapMiddle(user);
  await moveEnd(0, 60);
  await user.press('Save');
  await bar.getByText('Saved', { exact: true }).waitFor();
  await user.press('Done');
  const [west, east] = await readLine();
  // The western end went 60 pixels south, from 52 to about 51.67, and the eastern one must be
  // exactly as it was.
  expect([west[1], east]).toEqual([expect.closeTo(51.67, 1), [19.6, 52]]);

  // Reshapes again without a new tap. If this round began from the geometry that was first loaded,
  // its save would put the western end back to 52.
  await moveEnd(1, -60);
  demo.controls.spoil('/wfs', { status: 500 });
  await user.press('Save');
  await page.getByRole('alert').getByText('The changes were not saved: ConnectionError').waitFor();
  demo.controls.spoil('/wfs', {});
  // Nothing is dragged between the two presses, so the failed save must have kept the change.
  await user.press('Save');
  await bar.getByText('Saved', { exact: true }).waitFor();
  expect(await readLine()).toEqual([west, [expect.closeTo(19.6, 1), expect.closeTo(52.33, 1)]]);
});

test('an edition edits attributes in a panel of its own, and two presses of the back button close only that', async ({
  openMap,
  demo,
  expect,
}) => {
  // No polygon is drawn here. The change serves to bring the view to 19, 52, where the tap meets a
  // country.
  const { change } = withPolygon([], [19, 52], 500_000);
  const user = await openMap('World map', { change });
  const { page } = user;
  const name = page.getByLabel('Name', { exact: true });
  await tapMiddle(user);
  await user.hold([180, 300]);
  await name.fill('Polska');
  // The first press folds the panel, which then offers to expand, and the second closes it. The
  // alert about quitting may appear only at the third, when no panel is left to take the press.
  await user.pressBackButton();
  await page.getByRole('button', { name: 'Expand' }).waitFor();
  expect(await page.getByRole('alert').allTextContents()).toEqual([]);
  await user.pressBackButton();
  await name.waitFor({ state: 'hidden' });
  await user.pressBackButton();
  await user.expectAlert('Press back button again to quit the application');

  await user.hold([180, 300]);
  // The name typed before was never accepted, yet it must still be there when the panel opens
  // again.
  await expect.poll(() => name.inputValue()).toBe('Polska');
  await user.press('Accept');
  await user.expectAlert('The attributes are saved');
  // Finding the country by its new name proves the save, and the neighbours show that an attribute
  // nobody edited was kept.
  expect(await readStored(demo, 'countries', 'Polska', 'name')).toMatchObject({
    properties: { neighbours: expect.stringContaining('Czechia') },
  });
});
