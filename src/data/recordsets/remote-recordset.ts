/*
 * Turns the paged downloads of a query client into a stream of features. The creator hands the
 * client's download, which may still be pending, to a recordset, and each subscription awaits it
 * and calls it page by page until a final page, an error or an unsubscribe. Subscriptions share
 * the download but not their progress.
 */
import { Observable, type Subscriber } from 'rxjs';
import type { Feature } from '../../geo';
import { getLogger } from '../../kernel/logging';
import { keepPending, type Pending } from '../../kernel/promises';
import type { DescriptionAsset, Download, QueryClient } from '../../services';
import { ChangeRelay } from './change-emitters';
import type { ChangeEmitter, Recordset, RecordsetCreator, SourceFailureListener } from './recordset';

let recordsetCount = 0;

/** The features of all pages of a query client. A page is asked for when the one before it has arrived. */
export class RemoteRecordset extends ChangeRelay implements Recordset {
  private readonly logger = getLogger(`RemoteRecordset[${recordsetCount++}]`);
  private readonly download: Promise<Download>;

  constructor(
    private readonly description: DescriptionAsset,
    download: Pending<Download>,
    changeEmitters: readonly ChangeEmitter[] = [],
  ) {
    super(changeEmitters);
    this.download = keepPending(Promise.resolve(download));
  }

  readonly getRecords = (onSourceFailure?: SourceFailureListener): Observable<Feature> =>
    new Observable((reader) => {
      const reading = new AbortController();
      this.readPages(reader, reading.signal, onSourceFailure).then(
        () => reader.complete(),
        (error) => reader.error(error),
      );
      // Also runs after completion or an error, when no request is left to abort.
      return () => reading.abort();
    });

  private async readPages(
    reader: Subscriber<Feature>,
    signal: AbortSignal,
    onSourceFailure: SourceFailureListener | undefined,
  ): Promise<void> {
    const download = await this.download;
    let iteration = 0;
    // An abort during a request is noticed once its page has arrived; RxJS drops features sent to
    // a closed reader.
    for (let isFinal = false; !isFinal && !signal.aborted; iteration++) {
      this.logger.trace(`Stream iteration. ${iteration}`);
      const page = await download(signal);
      for (const feature of page.results) reader.next(feature);
      // A reader that has gone isn't told of a failure, which its own abort may have caused.
      if (page.failure && !signal.aborted)
        onSourceFailure?.({ description: this.description, error: page.failure });
      isFinal = page.final;
    }
    this.logger.trace(`Final Stream iteration for closing. ${iteration}`);
  }
}

/** The client is called at once: it checks the description and may prepare. */
export const RemoteRecordsetCreator =
  (client: QueryClient): RecordsetCreator =>
  (description, _recordsetFactory, options, changeEmitters) =>
    new RemoteRecordset(description, client(description, options), changeEmitters);
