import type { SqlResultSet } from '../../device/bridge';
import type { SqlStatement } from './sql-conditions';
import type { PlainRecord } from './sql-query-provider';

export type WriteKind = 'Insert' | 'Update' | 'Delete';

type Hook<More extends unknown[] = []> = (
  moniker: string,
  statement: SqlStatement,
  record: PlainRecord,
  ...more: More
) => unknown;

/**
 * Called around every statement that writes a feature. A before hook is awaited, and vetoes by failing. A success
 * hook only watches. A fail hook is awaited; when it answers a value, it has dealt with the failure, and that value
 * is the statement's answer.
 */
export type ExecuteQueryHandler = Readonly<
  Record<`before${WriteKind}`, Hook> &
    Record<`after${WriteKind}Success`, Hook<[result: SqlResultSet]>> &
    Partial<Record<`after${WriteKind}Fail`, Hook<[error: unknown]>>>
>;

const pass = async (): Promise<void> => {};

export const neutralQueryHandler: ExecuteQueryHandler = {
  beforeInsert: pass,
  afterInsertSuccess: pass,
  afterInsertFail: pass,
  beforeUpdate: pass,
  afterUpdateSuccess: pass,
  afterUpdateFail: pass,
  beforeDelete: pass,
  afterDeleteSuccess: pass,
  afterDeleteFail: pass,
};
