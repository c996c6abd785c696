/*
 * Opens maps from altered documents and checks that the page copes: a foreign schema address with
 * an extra style brings no complaint, and a layer without a description is drawn once the backend
 * can give one. The changes and listeners go in through openMap, ahead of the checks.
 */
import { expect } from 'vitest';
import { baseMap } from '../demo/map/layers';
import { test } from './fixtures';

test.concurrent('a document under its owner’s address, with settings of its own, opens', async ({
  openMap,
}) => {
  const complaints: string[] = [];
  const { page } = await openMap('World map', {
    change: (document) => ({
      ...document,
      schema: 'http://gis.example/formats/webgis/jsonSchema/v1.0',
      defaultStyle: { id: 'own', radius: 4, fill: { color: '#ff0000', opacity: 1 } },
    }),
    prepare: (user) =>
      user.page.on('console', (message) => {
        if (['warning', 'error'].includes(message.type())) complaints.push(message.text());
      }),
  });
  // An empty list of complaints proves something only after the map has begun to draw.
  await page.locator('#map img').first().waitFor();
  expect(complaints).toEqual([]);
});

test.concurrent('a layer that the backend could not describe at the start comes when the network is back', async ({
  openMap,
  expect,
}) => {
  let isReached = false;
  const { page, press } = await openMap('Poland, national grid', {
    change: (document, demo) => {
      document.clientConfiguration = { useProxy: false, backendUrl: `${demo.address}/backend` };
      // Without the metadata in the document, the page has to ask the backend for it, and the
      // route below answers in the backend's place.
      Reflect.deleteProperty(document.services[0]!, 'serviceMetadata');
    },
    prepare: (user) =>
      user.page.context().route('**/backend/**', (route) => {
        const serviceMetadata = { version: '1.1.1', rootLayer: { name: baseMap.name, crs: ['EPSG:2180'] } };
        // The flag is read at each request, so flipping it changes the answer under the same
        // route.
        return isReached ? route.fulfill({ json: { serviceMetadata } }) : route.abort();
      }),
  });
  const pictures = page.locator('#map img[src*="/wms"]');
  const row = page.getByRole('listitem').filter({ hasText: baseMap.title });
  await press('Legend');
  await row.getByText('Its service has failed').waitFor();
  expect(await pictures.count()).toBe(0);

  // Coming back online prompts the page to ask again. The flag flips while the page is offline, so
  // the first request afterwards already succeeds.
  await page.context().setOffline(true);
  isReached = true;
  await page.context().setOffline(false);
  await pictures.first().waitFor({ state: 'attached' });
});
