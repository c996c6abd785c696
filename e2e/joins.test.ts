/*
 * Checks layers whose features are joined from two sources by an attribute. joining adds the join,
 * a dataset over it and a legend entry to the configuration before the map opens. The tests then
 * look for the partner's name in the labels, for both sides in the panel, for the reason when a
 * join cannot work, and for the requests that fetch the partners.
 */
import type { Page } from 'playwright';
import type { ConfigurationDocument } from '../src/model/schema';
import { test } from './fixtures';

const gdansk = [18.64912, 54.35227];

/** Shows nothing but the base map and the towns, joined to another type by that type's name. */
const joining =
  (right: string, joinAttribute: string, height: number) => (document: ConfigurationDocument) => {
    // A place is paired with the right-hand feature whose name equals its joinAttribute. Both
    // sides have a name, so the right one goes by partner, which the label style below reads.
    (document.featureSourceDescriptions as object[]).push({
      id: 'joined',
      type: 'join',
      leftSource: { id: 'left', source: 'places', joinAttribute },
      rightSource: { id: 'right', source: right, joinAttribute: 'name', aliases: { name: 'partner' } },
    });
    document.datasets.push({ id: 'joined', sources: ['joined'] });
    const entries = document.legends[0]!.entries as { id: string; [member: string]: unknown }[];
    // This runs before the new entry is pushed, so the joined layer is not hidden with the others.
    for (const entry of entries) entry.visible = entry.id === 'base';
    const primary = { radius: 8, fill: { color: '#0b6e99' }, textStyle: { propertyName: 'partner' } };
    entries.push({ id: 'joined', name: 'Joined towns', dataset: 'joined', style: { vector: { primary } } });
    Object.assign(document.cameraPositions[0]!, { height });
    Object.assign(document.cameraPositions[0]!.geoPosition, { coords: gdansk });
  };

const label = (page: Page, text: string) => page.locator('.feature-label').getByText(text, { exact: true });

for (const name of ['World map', 'Poland, national grid']) {
  test(`"${name}" draws a join of towns and countries, and a tap shows both sides`, async ({
    openMap,
    expect,
  }) => {
    const { page } = await openMap(name, { change: joining('countries', 'country', 30_000) });
    // Many towns can carry this label, and waiting on a locator that matches several elements
    // throws without first().
    await label(page, 'Poland').first().waitFor({ state: 'attached' });
    await page.touchscreen.tap(180, 370);
    const panel = page.getByRole('region', { name: 'Feature Attributes' });
    await panel.waitFor();
    // The panel's line breaks and tabs become single spaces, so a title and its value can be
    // matched as one text.
    const text = (await panel.innerText()).replace(/\s+/g, ' ');
    for (const row of ['Joined towns', 'Name Gdańsk', 'Name Poland', 'Neighbours Belarus, '])
      expect(text).toContain(row);
  });
}

test('the legend tells why a join of two local tables shows nothing', async ({ openMap }) => {
  const { page, press } = await openMap('Offline', { change: joining('countries', 'country', 30_000) });
  await press('Legend');
  await page.getByRole('button', { name: 'Joined towns' }).click();
  await page.getByText('must be over a wfsFeatureType').waitFor();
});

test('the partners of hundreds of values arrive from several requests at once', async ({
  openMap,
  expect,
}) => {
  const asked: string[] = [];
  const { page } = await openMap('World map', {
    change: joining('places', 'name', 600_000),
    // The listener is added before the page opens, so no request is missed. A request without a
    // body is kept by its address.
    prepare: ({ page }) => page.on('request', (request) => asked.push(request.postData() ?? request.url())),
  });
  await page.locator('.feature-label').first().waitFor({ state: 'attached' });
  // Counts the opening tags, one for each value asked for; a request without any gives undefined.
  const valueCounts = asked.map((request) => request.match(/<\w+:PropertyIsEqualTo/g)?.length);
  // With 250 values, say, requests of 100, 100 and 50 would pass, as two of them are full.
  expect(valueCounts.filter((count) => count === 100).length).toBeGreaterThan(1);
});
