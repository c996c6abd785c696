/** The address under which this client names the formats. Documents may name them under their owner's own. */
export const SCHEMA_BASE = 'https://schemas.webgis.example';

export const SCHEMA_V01 = `${SCHEMA_BASE}/webgis/jsonSchema/v0.1`;
export const SCHEMA_V10 = `${SCHEMA_BASE}/webgis/jsonSchema/v1.0`;

/** This client's name of the format that a document names: the end of the path tells. Others stay as they are. */
export function knownSchemaOf(identifier: string): string {
  const path = identifier.replace(/\/?([?#].*)?$/, '');
  return (
    [SCHEMA_V01, SCHEMA_V10].find((known) => path.endsWith(known.slice(SCHEMA_BASE.length))) ?? identifier
  );
}
