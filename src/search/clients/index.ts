import { described, type RecordsetPattern, RemoteRecordsetCreator } from '../../data';
import type { Pattern } from '../../kernel/factories';
import type { SearchClient } from '../../services';
import { SearchBackendClient } from './backend-client';
import { CalveraCatalogSearchClient } from './catalog-client';
import { CustomSearchClient } from './custom-client';
import { type HereClientInputs, HerePlacesSearchClient } from './here-client';
import { QAPTSearchClient, qaptFeatureClass } from './qapt-client';

const clients: readonly [Pattern, (inputs: HereClientInputs) => SearchClient][] = [
  [described(['query', 'searchBackendDataset'], 'searchBackendService'), SearchBackendClient],
  [described(['query', 'qaptFeatureClass'], 'qaptService'), QAPTSearchClient],
  [[{ type: 'query', source: { type: 'merge', sources: [qaptFeatureClass] } }], QAPTSearchClient],
  [described(['query', 'calveraCatalogDataset'], 'calveraCatalogService'), CalveraCatalogSearchClient],
  [described(['query', 'herePlacesDataset'], 'herePlacesService'), HerePlacesSearchClient],
  [described(['query', 'customSearchDataset']), CustomSearchClient],
];

/** The rows of the recordset table for services that answer searches. */
export const searchRecordsetPatterns = (inputs: HereClientInputs): RecordsetPattern[] =>
  clients.map(([pattern, client]) => ({ pattern, creator: RemoteRecordsetCreator(client(inputs)) }));
