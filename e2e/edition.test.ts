import { editionTest as test } from './fixtures';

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
  const notice = page.getByRole('alert').getByText('Ice on <all> bridges');
  const reportOnce = async () => {
    reports.length = 0;
    await user.pressInSideBar('Notice');
    await notice.waitFor();
    await page.locator('.sidebar_outer').waitFor({ state: 'hidden' });
    await page.locator('#map').tap({ position: { x: 30, y: 400 } });
    await expect.poll(() => reports.length).toBeGreaterThan(0);
    await user.pressBackButton();
    await notice.waitFor({ state: 'detached' });
    expect(reports).toHaveLength(1);
  };
  await reportOnce();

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
  await user.pressInSideBar('Camp');
  await alerts.getByText('The camp was not stored: ConnectionError').waitFor();

  demo.controls.reset();
  await user.page.getByText('Add a camp').tap();
  const id = /\d+/.exec((await alerts.getByText('The camp has the number').textContent())!)![0];
  const filter = `<PropertyIsEqualTo><ValueReference>id</ValueReference><Literal>${id}</Literal></PropertyIsEqualTo>`;
  const pairs = { request: 'GetFeature', typeNames: 'places', outputFormat: 'application/json', filter };
  const answer = await fetch(`${demo.address}/wfs?${new URLSearchParams(pairs)}`);
  expect(await answer.json()).toMatchObject({
    features: [
      {
        properties: { name: 'Camp', population: 2 },
        geometry: { coordinates: [expect.closeTo(15, 1), expect.closeTo(50, 1)] },
      },
    ],
  });
});
