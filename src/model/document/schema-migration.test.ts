/*
 * Checks how documents of format version 0.1 become version 1.0, and how the transformer treats
 * current, unknown and differently addressed formats. One large old document goes through the
 * whole step and is compared with the complete result, so members, lists and their order are
 * checked together. Generated ids cannot be predicted, hence a helper swaps them for readable
 * names before the comparison. Smaller documents then cover repeated services, absent lists and
 * references that lead nowhere.
 */
import { describe, expect, it } from 'vitest';
import type { PlainObject } from '../../kernel/checks';
import { assetsTransformer } from './schema-migration';
import { SCHEMA_V01, SCHEMA_V10 } from './schema-versions';

/**
 * The datasets differ in what they exercise: roads stands inside a legend entry and carries its
 * own service, base has an empty filter list, signs and lamps share an application, places has two
 * filters, and archive is searchable without any. The service wms is missing from the services
 * list and comes in only through roads.
 */
const oldDocument = {
  schema: SCHEMA_V01,
  appName: 'Fields',
  legends: [
    {
      id: 'l1',
      entries: [
        {
          title: 'Roads',
          dataset: {
            id: 'roads',
            key: 'ns:roads',
            opacity: 0.5,
            isVisible: false,
            legendentries: [{ title: 'A1' }],
            application: 'maintenance',
            service: { id: 'wms', type: 'WMS', url: 'https://maps.example/wms', nonTiled: true },
          },
        },
        { title: 'Roads again', dataset: 'roads', opacity: 1 },
        { title: 'Base map', dataset: 'base', style: { image: {} } },
      ],
    },
  ],
  datasets: [
    { id: 'base', service: 'osm', filters: [] },
    { id: 'signs', service: 'wms', key: 'ns:signs', application: 'inventory' },
    { id: 'lamps', service: 'wms', key: 'ns:lamps', application: 'inventory' },
    {
      id: 'places',
      key: 'dropped',
      opacity: 0.1,
      service: 'search',
      filters: [
        { key: 'towns', whereColumn: 'name' },
        { key: 'parks', whereColumn: 'label' },
      ],
    },
    { id: 'archive', key: 'docs', searchable: true, service: { id: 'backend', type: 'SearchBackend' } },
  ],
  services: [
    { id: 'osm', type: 'OSM' },
    { id: 'search', type: 'QAPTSearch' },
  ],
  searchables: [
    { id: 'find places', dataset: 'places' },
    { id: 'find documents', dataset: 'archive' },
  ],
};

/** Names the new ids after what carries them, so that references can be read. */
function withReadableIds(document: PlainObject): unknown {
  // Working on the JSON text renames an id wherever it occurs, so a source and the dataset that
  // lists it stay in step.
  let text = JSON.stringify(document);
  for (const {
    id,
    layerName,
    backendDatasetId,
    type,
  } of document.featureSourceDescriptions as PlainObject[]) {
    // The first name present wins: roads gives "source of ns:roads", towns has no layerName and
    // uses its backendDatasetId, and base has neither, which leaves its type slippyMapLayer.
    text = text.replaceAll(String(id), `source of ${layerName ?? backendDatasetId ?? type}`);
  }
  for (const { id, application } of document.services as PlainObject[]) {
    // Generated ids are 36 hexadecimal digits and dashes; ids written in the document, such as osm
    // or wms, do not fit and stay.
    if (/^[\da-f-]{36}$/.test(String(id))) text = text.replaceAll(String(id), `copy for ${application}`);
  }
  return JSON.parse(text);
}

describe('the step from version 0.1 to 1.0', () => {
  it('moves what datasets carried to sources, services, legend entries and searchables', () => {
    const before = structuredClone(oldDocument);
    const migrated = withReadableIds(assetsTransformer.transform(oldDocument));
    // The step edits entries and services in place on its own clone, and none of this may reach
    // the caller's document.
    expect(oldDocument).toEqual(before);
    // Roads comes last among the datasets because it is appended to the five listed ones. The
    // first source with an application, signs, gives inventory to wms; lamps fits the same
    // service, and roads with maintenance needs a copy. Of these two services legend entries show
    // just the copy, so its nonTiled becomes singleTile while wms keeps its own.
    expect(migrated).toEqual({
      schema: SCHEMA_V10,
      appName: 'Fields',
      legends: [
        {
          id: 'l1',
          entries: [
            {
              title: 'Roads',
              dataset: 'roads',
              opacity: 0.5,
              visible: false,
              style: { image: { singleTile: true } },
            },
            { title: 'Roads again', dataset: 'roads', opacity: 1, style: { image: { singleTile: true } } },
            { title: 'Base map', dataset: 'base', style: { image: {} } },
          ],
        },
      ],
      datasets: [
        { id: 'base', sources: ['source of slippyMapLayer'] },
        { id: 'signs', sources: ['source of ns:signs'] },
        { id: 'lamps', sources: ['source of ns:lamps'] },
        { id: 'places', sources: ['source of towns', 'source of parks'] },
        { id: 'archive', sources: ['source of docs'] },
        { id: 'roads', sources: ['source of ns:roads'] },
      ],
      featureSourceDescriptions: [
        { id: 'source of slippyMapLayer', type: 'slippyMapLayer', service: 'osm', filters: [] },
        { id: 'source of ns:signs', type: 'wmsLayer', service: 'wms', layerName: 'ns:signs' },
        { id: 'source of ns:lamps', type: 'wmsLayer', service: 'wms', layerName: 'ns:lamps' },
        {
          id: 'source of towns',
          type: 'qaptFeatureClass',
          service: 'search',
          searchable: true,
          backendDatasetId: 'towns',
        },
        {
          id: 'source of parks',
          type: 'qaptFeatureClass',
          service: 'search',
          searchable: true,
          backendDatasetId: 'parks',
        },
        {
          id: 'source of docs',
          type: 'searchBackendDataset',
          service: 'backend',
          searchable: true,
          backendDatasetId: 'docs',
        },
        {
          id: 'source of ns:roads',
          type: 'wmsLayer',
          service: 'copy for maintenance',
          layerName: 'ns:roads',
          legendEntries: [{ title: 'A1' }],
        },
      ],
      services: [
        { id: 'osm', type: 'osmService' },
        { id: 'search', type: 'qaptService' },
        { id: 'backend', type: 'searchBackendService' },
        {
          id: 'wms',
          type: 'wmsService',
          url: 'https://maps.example/wms',
          application: 'inventory',
          nonTiled: true,
        },
        {
          id: 'copy for maintenance',
          type: 'wmsService',
          url: 'https://maps.example/wms',
          application: 'maintenance',
        },
      ],
      searchables: [
        {
          id: 'find places',
          dataset: 'places',
          anyTextSupport: false,
          anyTextProperties: ['name', 'label'],
        },
        { id: 'find documents', dataset: 'archive' },
      ],
    });
  });

  it('takes one copy of a service that stands in place at several datasets', () => {
    // The callback builds a new service object for each dataset, so the two agree in their id but
    // are not the same object.
    const datasets = ['roads', 'signs'].map((id) => ({ id, service: { id: 'wms', type: 'WMS' } }));
    const { services } = assetsTransformer.transform({ schema: SCHEMA_V01, datasets });
    expect(services).toEqual([{ id: 'wms', type: 'wmsService' }]);
  });

  it('takes a document that only holds settings', () => {
    const settings = { activeMode: 'map', modes: [{ id: 'map' }], isLoginSkipped: false };
    // Settings pass through unchanged. The four lists that the step writes appear even when empty,
    // while legends, which it edits only where present, is not added.
    expect(assetsTransformer.transform({ schema: SCHEMA_V01, ...settings })).toEqual({
      schema: SCHEMA_V10,
      ...settings,
      datasets: [],
      services: [],
      searchables: [],
      featureSourceDescriptions: [],
    });
  });

  // An entry without a dataset is refused like one with an unknown id, and the message then shows
  // undefined.
  it.each([
    [{ legends: [{ entries: [{}] }] }, 'refers to a missing dataset (undefined)'],
    [{ searchables: [{ dataset: 'd' }] }, 'refers to a missing dataset (d)'],
    [{ datasets: [{ id: 'd', service: 's' }] }, 'refers to a missing service (s)'],
  ])('refuses %j, whose reference leads nowhere', (assets, message) => {
    expect(() => assetsTransformer.transform({ schema: SCHEMA_V01, ...assets })).toThrow(message);
  });
});

describe('AssetsTransformer', () => {
  it('answers a current document as a copy', () => {
    // A text in place of the datasets list shows that no step reads a document that already has
    // the target version.
    const document = { schema: SCHEMA_V10, datasets: 'whatever' };
    const copy = assetsTransformer.transform(document);
    expect(copy).toEqual(document);
    expect(copy).not.toBe(document);
  });

  it('refuses versions that nothing leads from', () => {
    expect(() => assetsTransformer.transform({ schema: 'v7' })).toThrow(
      `InvalidArgument: cannot transform asset with schema "v7" because no transformer for this schema exist in transformation path to outputSchemaVersion "${SCHEMA_V10}"`,
    );
    expect(() => assetsTransformer.transform({})).toThrow("it doesn't have schema property");
  });
});

it('knows a format by the path of its name, under any address', () => {
  const read = (schema: string) => assetsTransformer.transform({ schema });
  // Port, leading path and the closing # do not matter: what is left ends in
  // /webgis/jsonSchema/v1.0, and the answer carries this client's own address.
  expect(read('http://gis.example:8080/a/webgis/jsonSchema/v1.0#')).toEqual({ schema: SCHEMA_V10 });
  expect(read('http://gis.example/webgis/jsonSchema/v0.1')).toHaveProperty('featureSourceDescriptions');
  // The end of the path has to fit exactly, so v1.01 is not taken for v1.0.
  expect(() => read('http://gis.example/webgis/jsonSchema/v1.01')).toThrow(
    'gis.example/webgis/jsonSchema/v1.01',
  );
});
