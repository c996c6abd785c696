export { BlobModel } from './blobs/blob-model';
export { type BlobStore, blobCacheFolder } from './blobs/blob-store';
export { FeatureSetChangeAccumulator } from './changes/change-accumulator';
export type * from './changes/change-handle';
export type * from './changes/change-handles';
export type { ChangeShare } from './changes/change-share';
export { type Chunk, FeatureChunk } from './changes/feature-chunk';
export { FeatureSetChangeHandle } from './changes/feature-set-change-handle';
export { createData, type Data, type DataInputs } from './compose';
export { FeatureReference } from './feature-reference';
export { type Database, quoteIdentifier } from './offline/database';
export type { DatabaseOpener } from './offline/db-managers';
export { described, fsdSatisfyAnyPattern } from './recordsets/patterns';
export type * from './recordsets/recordset';
export { emptyRecordset, type RecordsetManager, type RecordsetPattern } from './recordsets/recordset-manager';
export {
  RecordsetByFilterFactory,
  type RecordsetDecoratorFactory,
  SearchRecordsetProvider,
} from './recordsets/recordset-providers';
export { RemoteRecordsetCreator } from './recordsets/remote-recordset';
export type * from './stores/repository';
export type * from './stores/store';
