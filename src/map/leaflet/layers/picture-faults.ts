import { createHttpClient, type HttpResponse, timeoutAfter } from '../../../kernel/http';
import { throwIfExceptionReport } from '../../../kernel/xml';
import type { LayerFailure } from '../../map-widget';

export interface PictureFault extends LayerFailure {
  /** May mean no more than that the service has no tile there. */
  readonly isHole?: boolean;
}

const client = createHttpClient(timeoutAfter(30_000));
const noPicture = (): Error => new Error('InvalidResponse: The service answered no picture');

/** Asks once more for a picture that failed, to read what comes in its place. Addresses hold keys: no error names one. */
export async function findFault(address: string, signal: AbortSignal): Promise<PictureFault> {
  try {
    return await readFault(await client({ path: address, signal }));
  } catch {
    // A service may show its pictures to every page and let none read its words.
    const isReached = await fetch(address, { mode: 'no-cors', signal }).then(Boolean, () => false);
    return isReached
      ? { error: noPicture(), isRefusal: true, isHole: true }
      : { error: new Error('ConnectionError: The service cannot be reached') };
  }
}

async function readFault({ status, entity }: HttpResponse): Promise<PictureFault> {
  const text = entity instanceof Blob ? await entity.text() : (entity as string);
  try {
    throwIfExceptionReport(text);
  } catch (error) {
    return text.includes('TileOutOfRange') ? { error, isHole: true } : { error, isRefusal: true };
  }
  const error =
    status.code < 400 ? noPicture() : new Error(`InvalidStatus: ${status.code} ${status.text}`.trim());
  return { error, isHole: status.code === 404 || status.code === 204 };
}
