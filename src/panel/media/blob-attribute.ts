import { BlobModel, type BlobStore } from '../../data';
import type { ko } from '../../view/kit';
import type { FieldRecord } from '../attributes/field';
import type { AttributeAsset } from '../attributes/field-helpers';

/** "failed" may go better the next time; "unreadable" is a value that names no file, or a picture that is none. */
export type FileState = 'fetching' | 'ready' | 'empty' | 'failed' | 'unreadable';

/** What a media field knows of its file. */
export interface FieldFile {
  readonly state: ko.Observable<FileState>;
  /** Where it lies on the device. */
  readonly src: ko.Observable<string | null>;
}

export type MediaField = FieldRecord<FieldFile>;

/** A media field as it was when it was tapped. */
export interface BlobAttributeModel {
  readonly blobData: MediaField;
  readonly metadata: AttributeAsset;
  /** How its screen opens; empty for the kinds that have none. */
  readonly mode: string;
  readonly src: string | null;
  readonly value: BlobModel | null;
}

type Blobs = Pick<BlobStore, 'commit' | 'get'>;

/**
 * Gives the field a file of the device as a new blob, or takes its blob away. Nothing is uploaded. Accepting waits for
 * the copy, and it reaches the field's own feature, whichever is shown by then.
 */
export function giveFile(
  blobStore: Blobs,
  attribute: BlobAttributeModel,
  path: string | null,
): Promise<void> {
  const giving = storeFile(blobStore, attribute, path).then(writeField);
  attribute.blobData.waitFor(giving);
  return giving;
}

async function storeFile(
  blobStore: Blobs,
  attribute: BlobAttributeModel,
  path: string | null,
): Promise<BlobAttributeModel> {
  if (!path) return { ...attribute, src: null, value: null };
  const { serviceUrl = '', version = '' } = attribute.value?.toAsset() ?? attribute.metadata;
  const value = new BlobModel(null, { contentType: attribute.metadata.contentType }, serviceUrl, version);
  await blobStore.commit(value, 'put', path);
  return { ...attribute, src: await blobStore.get(value), value };
}

/** The value comes last: writing it changes the feature. */
export function writeField({ blobData: field, src, value }: BlobAttributeModel): void {
  field.metadata.src(src);
  field.metadata.state(src === null ? 'empty' : 'ready');
  field.value(value && JSON.stringify(value.toAsset()));
}
