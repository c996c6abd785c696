import type { PlainObject } from '../../kernel/checks';
import { Factory, type Pattern } from '../../kernel/factories';
import type { Pending } from '../../kernel/promises';
import type { Models } from '../../model/models';
import { foldInnerQueries, type Services } from '../../services';
import type { ChangeHandleManager } from '../changes/change-handles';
import { WfsJoinRecordsetCreator } from './join-recordset';
import { MergeRecordsetCreator } from './merge-recordset';
import { described } from './patterns';
import { PendingChangesRecordsetCreator } from './pending-changes-recordset';
import type { Recordset, RecordsetFactory } from './recordset';
import { emptyRecordset, type RecordsetPattern } from './recordset-manager';
import { RemoteRecordsetCreator } from './remote-recordset';

interface RecordsetTableInputs {
  readonly models: Pick<Models, 'modelManager'>;
  readonly services: Pick<Services, 'wfsClient' | 'wmsClient' | 'qaptFeatureInfoClient' | 'filterConverter'>;
  readonly changeHandleTransitorySetManager: ChangeHandleManager;
  readonly extendedRecordsetFactoryPatterns: readonly RecordsetPattern[];
}

const sidesOf = (type: string, serviceType: string): PlainObject[] =>
  [[type], ['query', type]].map((types) => ({ source: described(types, serviceType)[0] }));
const tables = sidesOf('dbFeatureType', 'db');

/** Left sides of a WFS. Two tables can't be joined either, but a layer of them must fail, not be empty. */
const joins: readonly PlainObject[] = [
  ...sidesOf('wfsFeatureType', 'wfsService').map((leftSource) => ({ leftSource })),
  ...tables.flatMap((leftSource) => tables.map((rightSource) => ({ leftSource, rightSource }))),
];

/** Queries over these, where each side is a feature type or a query of one. */
const joinPatterns = [[], ['query'], ['schemaProjection'], ['query', 'schemaProjection']].flatMap((between) =>
  joins.map((sides): Pattern => {
    const join: PlainObject = { type: 'join', ...sides };
    return [['query', ...between].reduceRight((source, type) => ({ type, source }), join)];
  }),
);

/** Which recordset reads which description. The first row that matches wins; what none can read is empty. */
export function createRecordsetFactory({
  models,
  services,
  changeHandleTransitorySetManager,
  extendedRecordsetFactoryPatterns,
}: RecordsetTableInputs): RecordsetFactory {
  const pendingChanges = PendingChangesRecordsetCreator(
    changeHandleTransitorySetManager,
    models.modelManager,
    'inMemoryStore',
  );
  const wfs = RemoteRecordsetCreator(services.wfsClient);
  const wms = RemoteRecordsetCreator(services.wmsClient);
  const join = WfsJoinRecordsetCreator(wfs, services.filterConverter);
  const table = new Factory<Pending<Recordset>>([
    ...extendedRecordsetFactoryPatterns,
    { pattern: described(['query', 'inMemoryStore']), creator: pendingChanges },
    { pattern: described(['query', 'wfsFeatureType'], 'wfsService'), creator: wfs },
    { pattern: described(['query', 'blob', 'wfsFeatureType'], 'wfsService'), creator: wfs },
    { pattern: described(['query', 'query', 'wfsFeatureType'], 'wfsService'), creator: wfs },
    { pattern: described(['query', 'query', 'blob', 'wfsFeatureType'], 'wfsService'), creator: wfs },
    { pattern: described(['merge']), creator: MergeRecordsetCreator },
    { pattern: described(['wmsFeature', 'query', 'wmsLayer']), creator: wms },
    {
      pattern: described(['qaptFeature', 'query', 'qaptLayer']),
      creator: RemoteRecordsetCreator(services.qaptFeatureInfoClient),
    },
    ...joinPatterns.map((pattern) => ({ pattern, creator: join })),
    { creator: () => emptyRecordset },
  ]);
  // All but the outermost: a store in memory ignores its filter, so a query of a query of one would show everything.
  return { create: (description, ...more) => table.create(foldInnerQueries(description), ...more) };
}
