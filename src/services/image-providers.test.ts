/*
 * Checks that the beginning of a reference decides which provider loads it, and that web and
 * resource addresses come back unchanged.
 */
import { expect, test } from 'vitest';
import { createImageProvider } from './image-providers';

const provider = createImageProvider({ gpkg: { getImage: async (reference) => `read ${reference}` } });

test.each([
  ['http://maps.example/a.png', 'http://maps.example/a.png'],
  ['https://maps.example/a.png', 'https://maps.example/a.png'],
  ['resources/a.png', 'resources/a.png'],
  ['gpkg:town.gpkg/symbols/1', 'read gpkg:town.gpkg/symbols/1'],
])('%s is loaded as %s', async (reference, image) => {
  expect(await provider.getImage(reference)).toBe(image);
});

// "http" lacks the ":" or "/" that must follow a key, and "gpkgs:a" only starts like "gpkg".
test.each(['http', 'gpkgs:a', 'javascript:alert(1)'])('%s is refused', async (reference) => {
  await expect(provider.getImage(reference)).rejects.toThrow(
    `InvalidArgument: Not supported image reference provided: ${reference}`,
  );
});
