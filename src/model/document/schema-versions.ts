/**
 * The owner's address under which the formats are named. A deployment that changes it here also changes the `schema`
 * member of `public/data/dev_config.json` and of the documents that its configuration service delivers.
 */
export const SCHEMA_BASE = 'https://schemas.webgis.example';

export const SCHEMA_V01 = `${SCHEMA_BASE}/webgis/jsonSchema/v0.1`;
export const SCHEMA_V10 = `${SCHEMA_BASE}/webgis/jsonSchema/v1.0`;
