import { type Place, readPlaces } from '../map/places';
import { type Answer, plainText, type Service } from '../service';
import { drawPhoto, drawSignature, playBugle, writeReport } from './files';
import { contentTypeOf, type MediaKey, mediaKeys } from './towns';

const makers: Record<MediaKey, (town: Place) => Answer['body'] | Promise<Answer['body']>> = {
  photo: drawPhoto,
  recording: playBugle,
  report: writeReport,
  signature: drawSignature,
};

/** By the attribute and the town's key, such as "photo-12". */
async function makeBlob(id: string): Promise<Answer | undefined> {
  const [, name, townId] = /^(\w+)-(\d+)$/.exec(id) ?? [];
  const key = mediaKeys.find((each) => each === name);
  const town = key && readPlaces()[Number(townId) - 1];
  return town && { type: contentTypeOf(key), body: await makers[key](town) };
}

/** GET, PUT and DELETE of "/" and an id. Uploads last until the demo ends. */
export function createBlobService(): Service {
  const uploads = new Map<string, Answer>();
  const notFound = plainText('There is no such blob', 404);
  return async ({ method, path, contentType = 'application/octet-stream', readBytes }) => {
    const id = path.slice(1);
    if (id === '' || id.includes('/')) return notFound;
    if (method === 'PUT') {
      // Nothing that was uploaded runs as a page of the demo's origin.
      const headers = { 'Content-Security-Policy': 'sandbox' };
      uploads.set(id, { type: contentType, body: await readBytes(), headers });
      return plainText('', 201);
    }
    if (method === 'DELETE') return uploads.delete(id) ? plainText('', 204) : notFound;
    return uploads.get(id) ?? (await makeBlob(id)) ?? notFound;
  };
}
