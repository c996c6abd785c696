export type * from './changes/change-handle';
export { type Chunk, FeatureChunk } from './changes/feature-chunk';
export { createData, type Data, type DataInputs } from './compose';
export { FeatureReference } from './feature-reference';
export type * from './recordsets/recordset';
