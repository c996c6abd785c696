import { expect } from 'vitest';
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
  await page.locator('#map img').first().waitFor();
  // The format does not list that setting. Of the correct rest the console has nothing to say.
  expect(complaints).toEqual([expect.stringContaining('[defaultStyle is no known member]')]);
});
