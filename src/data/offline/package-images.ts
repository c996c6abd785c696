import { checkIfIsNonEmptyString } from '../../kernel/checks';
import { quoteIdentifier } from './database';
import type { DatabaseOpener } from './db-managers';

/** Reads the symbols that a package holds: `gpkg://maps/symbols.gpkg/icons/12` names a file, a table and a row. */
export class GpkgImageProvider {
  constructor(private readonly dbManager: DatabaseOpener) {}

  /** Nothing when the table has no such row. */
  readonly getImage = async (imageReference: string): Promise<string | undefined> => {
    checkIfIsNonEmptyString('imageReference', imageReference);
    const [_scheme, ...path] = imageReference.match(/[\w.-]+/g) ?? [];
    const [table = '', id = ''] = path.splice(-2);
    const database = await this.dbManager.openDatabase(path.join('/'));
    const statement = `SELECT symbol_data AS image FROM ${quoteIdentifier(table)} WHERE id = ?`;
    const [row] = await database.select(statement, [id]);
    return row?.image ? `data:image/png;base64,${row.image}` : undefined;
  };
}
