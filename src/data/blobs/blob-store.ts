import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { File, FileTransfer } from '../../device/files';
import type { PlatformPathProvider } from '../../device/paths';
import {
  checkIfIsNonEmptyString,
  checkIfIsObjectWithMethods,
  checkThat,
  InvalidArgument,
} from '../../kernel/checks';
import type { Translator } from '../../kernel/contracts';
import { errorText } from '../../kernel/errors';
import {
  beginsAsPage,
  type HttpClient,
  HttpError,
  type HttpResponse,
  joinPath,
  mediaType,
  pageStart,
  pathSegment,
} from '../../kernel/http';
import { IdGen } from '../../kernel/ids';
import { getLogger } from '../../kernel/logging';
import { PromiseMemo } from '../../kernel/memoizator';
import type { BlobModel } from './blob-model';

export type BlobOperation = 'put' | 'delete';

/** What the store takes from the parts that outlive a map. */
export interface BlobShell {
  readonly simpleRestClient: HttpClient<HttpResponse>;
  /** Waits as long as a video may need to leave the device. */
  readonly uploadRestClient: HttpClient<HttpResponse>;
  readonly i18nControlsTranslator: Translator;
  readonly platform: {
    readonly platformPathProvider: Pick<PlatformPathProvider, 'getFilePath'>;
    readonly file: File;
    readonly fileTransfer: Pick<FileTransfer, 'download'>;
  };
}

/** In the device's data directory. */
export const blobCacheFolder = 'cache';

const contentTypeExtensionMap = new Map<unknown, string>([
  ['application/msword', 'doc'],
  ['application/pdf', 'pdf'],
  ['application/x-compressed-zip', 'zip'],
  ['application/x-javascript', 'js'],
  ['application/xml', 'xml'],
  ['audio/mpeg', 'mp3'],
  ['audio/wav', 'wav'],
  ['image/bmp', 'bmp'],
  ['image/jpeg', 'jpg'],
  ['image/png', 'png'],
  ['image/svg+xml', 'svg'],
  ['image/tiff', 'tiff'],
  ['text/css', 'css'],
  ['text/html', 'html'],
  ['text/plain', 'txt'],
  ['video/mpeg', 'mpeg'],
  ['video/mp4', 'mp4'],
  ['video/x-msvideo', 'avi'],
]);

const logger = getLogger('BlobStore');

/** Keeps a copy of every blob that the device has seen or captured. A changed file is a new blob: no copy ages. */
export class BlobStore {
  /** Those under way, by the file's path. */
  private readonly fetches = new PromiseMemo<string, string>();

  constructor(private readonly shell: BlobShell) {}

  /** The path of the blob's file, which is downloaded first unless the device has it. */
  readonly get = async (blobModel: BlobModel): Promise<string> => {
    checkBlob(blobModel);
    const { downloaded } = this.pathsOf(blobModel);
    return this.fetches.get(downloaded, async () => {
      const path = await this.findFile(blobModel);
      if (!(await this.shell.platform.file.exists(path))) await this.download(blobModel, path);
      this.fetches.delete(downloaded);
      return path;
    });
  };

  /** Changes the device's copy alone. */
  readonly commit = async (
    blobModel: BlobModel,
    operationType: BlobOperation,
    fileSrc?: string,
  ): Promise<unknown> => {
    checkBlob(blobModel);
    checkOperation(operationType);
    const { file } = this.shell.platform;
    if (operationType === 'delete') return file.delete(await this.findFile(blobModel));
    checkIfIsNonEmptyString('fileSrc', fileSrc);
    return file.copy(fileSrc, this.pathsOf(blobModel).captured);
  };

  /** Changes the blob at its service. */
  readonly push = async (blobModel: BlobModel, operationType: BlobOperation): Promise<void> => {
    checkBlob(blobModel);
    checkOperation(operationType);
    await (operationType === 'put' ? this.upload(blobModel) : this.deleteAtService(blobModel));
  };

  /** Under another name until it is whole: whatever has the blob's name is never fetched again. */
  private async download(blob: BlobModel, path: string): Promise<void> {
    const { file, fileTransfer, platformPathProvider } = this.shell.platform;
    const part = platformPathProvider.getFilePath(`${blobCacheFolder}/${IdGen()}.part`);
    try {
      const downloaded = await fileTransfer.download(addressOf(blob), part);
      const isPageUnasked =
        isPageType(downloaded?.contentType) && !isPageType(blob.getProperties().contentType);
      // As the sign-in of a hotel's network sends one for any address. Careless services call everything a page.
      if (
        isPageUnasked &&
        beginsAsPage(new TextDecoder().decode((await file.read(part)).slice(0, pageStart)))
      ) {
        throw new Error('InvalidResponse: a web page came in place of the blob');
      }
      await file.move(part, path);
    } catch (error) {
      // Most failures leave nothing to delete.
      await file.delete(part).catch(() => {});
      throw error;
    }
  }

  private async upload(blob: BlobModel): Promise<void> {
    const { shell } = this;
    const failure = (reason: string, cause?: unknown) =>
      new Error(
        shell.i18nControlsTranslator.getTranslation('Bootstrap.Mobile.Blobs', 'Failed to upload blob: ') +
          reason,
        { cause },
      );
    const entity = await shell.platform.file.read(await this.findFile(blob));
    const headers = { 'Content-Type': blob.getProperties().contentType ?? 'application/octet-stream' };
    const { status, entity: answer } = await shell
      .uploadRestClient({ path: addressOf(blob), method: 'PUT', entity, headers })
      .catch((error) => responseIn(error) ?? Promise.reject(failure(errorText(error), error)));
    if (status.code < 200 || status.code > 299) throw failure(`${status.code} - ${status.text}`);
    // A sign-in page, sent at once or after a redirect that the browser follows unasked. A service's own page says 201.
    if (status.code === 200 && typeof answer === 'string' && beginsAsPage(answer)) {
      throw failure('InvalidResponse: a web page came in place of the answer');
    }
    logger.debug('Blob successfully uploaded');
  }

  private async deleteAtService(blob: BlobModel): Promise<void> {
    const isMissing = (response: HttpResponse | undefined) => response?.status.code === 404;
    const response = await this.shell
      .simpleRestClient({ path: addressOf(blob), method: 'DELETE' })
      .catch((error) => (isMissing(responseIn(error)) ? responseIn(error) : Promise.reject(error)));
    if (isMissing(response)) throw new InvalidArgument('file with provided id does not exist');
  }

  /** A captured file counts first, since it may have no other copy; else it is where a download lies or will lie. */
  private async findFile(blob: BlobModel): Promise<string> {
    const { captured, downloaded } = this.pathsOf(blob);
    return (await this.shell.platform.file.exists(captured)) ? captured : downloaded;
  }

  private pathsOf(blob: BlobModel): { captured: string; downloaded: string } {
    const extension = contentTypeExtensionMap.get(blob.getProperties().contentType);
    if (extension === undefined) logger.warn('InvalidaState: provided contentType is not supported');
    const name = extension === undefined ? blob.getId() : `${blob.getId()}.${extension}`;
    const { platformPathProvider } = this.shell.platform;
    return {
      captured: platformPathProvider.getFilePath(`${blobCacheFolder}/${name}`),
      downloaded: platformPathProvider.getFilePath(`${blobCacheFolder}/${serviceFolderOf(blob)}/${name}`),
    };
  }
}

/** Ids are unique only within one service. A digest, since an address is no file name and may hold a key. */
const serviceFolderOf = (blob: BlobModel): string =>
  bytesToHex(sha256(utf8ToBytes(blob.getServiceUrl().replace(/\/+$/, '')))).slice(0, 32);

const addressOf = (blob: BlobModel): string => joinPath(blob.getServiceUrl(), pathSegment(blob.getId()));

const isPageType = (contentType: unknown): boolean =>
  typeof contentType === 'string' && mediaType(contentType) === 'text/html';

const responseIn = (error: unknown): HttpResponse | undefined =>
  error instanceof HttpError ? error.response : undefined;

const checkBlob = (blobModel: unknown): void =>
  checkIfIsObjectWithMethods('blobModel', blobModel, ['getId', 'getProperties', 'getServiceUrl']);

function checkOperation(operationType: unknown): void {
  checkIfIsNonEmptyString('operationType', operationType);
  checkThat(
    operationType === 'put' || operationType === 'delete',
    'operationType is not supported it must be put or delete',
  );
}
