/*
 * Runs the demo's server and follows one upload through PUT, GET and DELETE over HTTP.
 */
import { expect, it, onTestFinished } from 'vitest';
import { startDemo } from '../server';

it('hands an upload out again until it is deleted', async () => {
  // Port 0 lets the system pick a free one, so the address is known only from the started demo.
  const demo = await startDemo({ port: 0, pageFolder: '.' });
  onTestFinished(() => demo.close());
  const ask = (init?: RequestInit) => fetch(`${demo.address}/blobs/mine`, init);
  // These bytes are not valid UTF-8, so a body that passed through text would come back changed.
  const body = new Uint8Array([0, 255, 128]);
  expect((await ask({ method: 'PUT', body, headers: { 'Content-Type': 'video/mp4' } })).status).toBe(201);
  const stored = await (await ask()).blob();
  expect([stored.type, new Uint8Array(await stored.arrayBuffer())]).toEqual(['video/mp4', body]);
  expect((await ask({ method: 'DELETE' })).status).toBe(204);
  expect([(await ask()).status, (await ask({ method: 'DELETE' })).status]).toEqual([404, 404]);
});
