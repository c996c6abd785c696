/*
 * Turns a description model, or a promise of one, into a recordset. The asset it serialises to
 * decides both the change emitters and the recordset that the factory picks.
 */
import { EMPTY } from 'rxjs';
import type { FactoryPattern } from '../../kernel/factories';
import type { Pending } from '../../kernel/promises';
import type { Serialisable } from '../../model/kit';
import type { DescriptionAsset, QueryOptions } from '../../services';
import type { ChangeEmitterProvider } from './change-emitters';
import type { Recordset, RecordsetFactory } from './recordset';

export type RecordsetPattern = FactoryPattern<Pending<Recordset>>;

export const emptyRecordset: Recordset = { getRecords: () => EMPTY };

/** Gives any description the recordset that reads it. */
export class RecordsetManager {
  constructor(
    private readonly recordsetFactory: RecordsetFactory,
    private readonly changeEmitterProvider: ChangeEmitterProvider,
  ) {}

  readonly getRecordset = async (
    description: Pending<Serialisable<DescriptionAsset>>,
    options?: QueryOptions,
  ): Promise<Recordset> => {
    const asset = await (await description).toAsset();
    const changeEmitters = this.changeEmitterProvider.getChangeEmitters(asset);
    // The factory is also handed on as an argument, so that creators of composed recordsets can
    // build their inner ones with it.
    return this.recordsetFactory.create(asset, this.recordsetFactory, options, changeEmitters);
  };
}
