/*
 * Keeps the address of a configuration and hands it out with a time stamp in its query. A setter
 * checks and completes the address, then releases readers that already wait; later readers get the
 * newest address.
 */
import { checkThat } from '../kernel/checks';
import { withQuery } from '../kernel/http';
import { createDeferred } from '../kernel/promises';

function partsOf(address: unknown): { scheme: string | undefined; rest: string; path: string } {
  const text = typeof address === 'string' ? address : '';
  const [, scheme, rest = '', path = ''] =
    /^(?:([a-z][a-z\d+.-]*):)?((?:\/\/[^/?#]*)?([^?#]*).*)$/is.exec(text) ?? [];
  return { scheme: scheme?.toLowerCase(), rest, path };
}

/** Holds where a workspace's configuration lies. Readers wait until that is known. */
export class WorkspaceConfigUrlProvider {
  private readonly first = createDeferred<string>();
  private address = this.first.promise;

  readonly setUrl = (url: string): void => {
    const { scheme = 'http', rest, path } = partsOf(url);
    checkThat(/^https?$/.test(scheme) && path !== '', 'The url has not been provided or is invalid');
    this.set(`${scheme}://${rest.replace(/^\/\//, '')}`);
  };

  readonly setLocalPath = (localPath: string): void => {
    const { scheme, path } = partsOf(localPath);
    checkThat(scheme === undefined && path !== '', 'Missing or invalid path parameter');
    this.set(localPath);
  };

  /** With the time of the call, so that no cache answers for it. */
  readonly getUrl = async (): Promise<string> => {
    // Taken before the wait, so a reader that waits long still carries the time of its call.
    const query = `v=${Date.now()}`;
    return (await this.address).replace(/^[^#]*/, (address) => withQuery(address, query));
  };

  private set(address: string): void {
    // Only the first call settles this promise; later addresses reach readers through the field
    // below.
    this.first.resolve(address);
    this.address = Promise.resolve(address);
  }
}
