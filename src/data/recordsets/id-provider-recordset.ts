/*
 * Wraps a recordset and hands on its stream lazily, one feature out for each one in, in the same
 * order.
 */
import { map } from 'rxjs';
import type { InternalFeatureIdProvider } from '../../services';
import type { Recordset } from './recordset';

/** Gives the features that come without an id one of the provider's. */
export class IdProviderRecordsetDecorator implements Recordset {
  constructor(
    private readonly recordset: Recordset,
    private readonly idProvider: Pick<InternalFeatureIdProvider, 'acquireId'>,
  ) {}

  /**
   * An empty text or 0 counts as no id too. The provider is asked as features pass, so again for
   * each subscription, and an error it throws ends the stream.
   */
  readonly getRecords: Recordset['getRecords'] = (onSourceFailure) =>
    this.recordset
      .getRecords(onSourceFailure)
      .pipe(
        map((feature) =>
          feature.getId()
            ? feature
            : feature.copyWith(
                feature.getGeometry(),
                feature.getProperties(),
                this.idProvider.acquireId(feature),
              ),
        ),
      );
}
