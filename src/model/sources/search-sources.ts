import { isFunction, isObject, type PlainObject } from '../../kernel/checks';
import { nullThenObject, objectOnly } from '../argument-checks';
import { field, id, kept, recordKind, type } from '../kit';
import { type AddressedService, getMonikerByService, service, serviceUrl } from './source-kit';

/** Descriptions of sources that answer searches. All datasets of one search service share its moniker. */

export const SearchBackendDatasetFsd = recordKind(
  'SearchBackendDatasetFsd',
  { type: 'searchBackendDataset', checks: nullThenObject(), keepsForm: true },
  { id, type, service, backendDatasetId: field<string>() },
  getMonikerByService,
);

export const CalveraCatalogDatasetFsd = recordKind(
  'CalveraCatalogDatasetFsd',
  { type: 'calveraCatalogDataset', checks: nullThenObject(), keepsForm: true },
  { id, service, type },
  getMonikerByService,
);

export const QaptFeatureClassFsd = recordKind(
  'QaptFeatureClassFsd',
  { type: 'qaptFeatureClass', checks: nullThenObject(), keepsForm: true },
  {
    geometryAttributeName: field<string>(),
    id,
    resultType: field<string>(),
    service,
    sourceItemId: field<string | number>(),
    type,
  },
  {
    getMoniker: kept(
      async (model: {
        getService(): Promise<AddressedService>;
        getSourceItemId(): Promise<string | number | undefined>;
      }) => `{${await serviceUrl(model)}}${await model.getSourceItemId()}`,
    ),
  },
);

export const HerePlacesDatasetFsd = recordKind(
  'HerePlacesDatasetFsd',
  { type: 'herePlacesDataset', checks: objectOnly() },
  { id, type, service, appId: field<string>(), appCode: field<string>() },
  getMonikerByService,
);

const customSearchChecks = (asset: unknown): void => {
  const refuse = (rule: string): never => {
    throw new Error(`InvalidArgument: Invalid asset provided, it must ${rule}`);
  };
  if (!isObject(asset)) refuse('be an object');
  const { id: assetId, handler } = asset as PlainObject;
  if (typeof assetId !== 'string' || assetId === '') refuse('have an id');
  if (!isFunction(handler)) refuse('have a handler function');
};

/** A source that a customization script supplies: it takes the text and answers a search function. */
export type CustomSearchHandler = (text: string | null) => unknown;

export const CustomSearchDatasetFsd = recordKind(
  'CustomSearchDatasetFsd',
  { type: 'customSearchDataset', checks: customSearchChecks, keepsForm: true },
  { id, name: field<string>(), type, handler: field<CustomSearchHandler>() },
  { getMoniker: kept(async (model: { getId(): string | undefined }) => `custom-search-{${model.getId()}}`) },
);
