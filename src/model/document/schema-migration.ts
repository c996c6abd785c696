/*
 * Upgrades a document by asking a factory for the step that leads on from its schema, and repeats
 * this until the wanted version is reached. The step from 0.1 to 1.0 works on a clone: it pulls
 * datasets and services out of the records that carry them, turns datasets into sources, then
 * moves members between entries, sources, services and searchables. Lookups by id return the very
 * objects that end up in the result, so later moves see what earlier ones changed and their order
 * matters.
 */
import {
  checkThat,
  hasMethod,
  InvalidArgument,
  isAbsent,
  isObject,
  isPlainObject,
  type PlainObject,
} from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { Factory, matchesPartially } from '../../kernel/factories';
import { IdGen } from '../../kernel/ids';
import { cloneObject } from '../../kernel/objects';
import { knownSchemaOf, SCHEMA_V01, SCHEMA_V10 } from './schema-versions';

/** Answers the same document in a later version of its format. */
export type VersionTransformer = (document: PlainObject) => PlainObject;

/** Brings documents to one version of the format, step by step. */
export class AssetsTransformer {
  constructor(
    private readonly assetVersionTransformerFactory: { create(document: PlainObject): VersionTransformer },
    private readonly defaultOutputSchemaVersion: string,
  ) {
    checkThat(!isAbsent(assetVersionTransformerFactory), 'assetVersionTransformerFactory has to be defined');
    checkThat(
      hasMethod(assetVersionTransformerFactory, 'create'),
      "assetVersionTransformerFactory doesn't have `create` method",
    );
    checkVersion(defaultOutputSchemaVersion);
  }

  /**
   * An arrow function in a field keeps its `this`, so transform can be handed on as a plain
   * function and still find its default version.
   */
  readonly transform = (
    asset: PlainObject,
    outputSchemaVersion = this.defaultOutputSchemaVersion,
  ): PlainObject => {
    checkThat(
      isObject(asset) && typeof asset.schema === 'string',
      "asset is not a valid WebGIS asset - it doesn't have schema property",
    );
    checkVersion(outputSchemaVersion);
    // The spread copies the outer object only, which is enough to replace schema without touching
    // the caller's document; steps have to clone what they change deeper down.
    let document: PlainObject = { ...asset, schema: knownSchemaOf(asset.schema) };
    // A document already in the wanted version skips the loop. Each step has to answer another
    // schema than it was given, or the loop would not end.
    while (document.schema !== outputSchemaVersion) {
      document = this.transformerFor(document, outputSchemaVersion)(document);
    }
    return document;
  };

  private transformerFor(document: PlainObject, outputSchemaVersion: string): VersionTransformer {
    try {
      return this.assetVersionTransformerFactory.create(document);
    } catch (error) {
      // The factory's failure to find a step is recognised by its wording, so this text has to
      // stay in line with the factory's message. Other errors pass through unchanged.
      if (!errorText(error).includes('match was made')) throw error;
      throw new InvalidArgument(
        `cannot transform asset with schema "${document.schema}" because no transformer for this schema exist in transformation path to outputSchemaVersion "${outputSchemaVersion}"`,
      );
    }
  }
}

/**
 * The constructor calls this, so it has to stand above the creation of assetsTransformer: a const
 * cannot be read before its line has run.
 */
const checkVersion = (version: unknown): void =>
  checkThat(typeof version === 'string', 'outputSchemaVersion is not a string');

/** For each service type of version 0.1: the type of its feature sources, then its own, in version 1.0. */
const typesOf10 = new Map<unknown, { source: string; service: string }>([
  ['OSM', { source: 'slippyMapLayer', service: 'osmService' }],
  ['QAPT', { source: 'qaptLayer', service: 'qaptService' }],
  ['Fennic', { source: 'fennicLayer', service: 'fennicService' }],
  ['Korrind', { source: 'korrindLayer', service: 'korrindService' }],
  ['WMS', { source: 'wmsLayer', service: 'wmsService' }],
  ['WMTS', { source: 'wmtsLayer', service: 'wmtsService' }],
  ['QAPTSearch', { source: 'qaptFeatureClass', service: 'qaptService' }],
  ['SearchBackend', { source: 'searchBackendDataset', service: 'searchBackendService' }],
  ['CalveraCatalog', { source: 'calveraCatalogDataset', service: 'calveraCatalogService' }],
]);

/**
 * An existing list is returned itself, not copied, so additions to it land in the clone; anything
 * but an array counts as empty.
 */
const listOf = (value: unknown): PlainObject[] => (Array.isArray(value) ? value : []);

/**
 * In version 0.1 a dataset carries its service, filters, layer key, opacity and visibility itself. Version 1.0
 * has feature source descriptions for these, and legend entries say how they are shown.
 */
export const AssetVersion01to10Transformer: VersionTransformer = (inputAsset) => {
  checkThat(inputAsset.schema === SCHEMA_V01, `inputAsset is not in valid schema version ${SCHEMA_V01}`);
  const document = cloneObject(inputAsset);
  const legendEntries = listOf(document.legends).flatMap(({ entries }) => listOf(entries));
  const searchables = listOf(document.searchables);
  const foundServices = listOf(document.services);
  const oldDatasets = listOf(document.datasets);
  // Datasets come first: one taken out of a legend entry joins oldDatasets and may carry a service
  // of its own, which the next call then finds.
  takeOut('dataset', [...legendEntries, ...searchables], oldDatasets);
  takeOut('service', oldDatasets, foundServices);
  // One may stand in place at several datasets.
  const services = [...new Map(foundServices.map((service) => [service.id, service])).values()];

  const datasets = oldDatasets.map((dataset) => ({ id: dataset.id, sources: describeSources(dataset) }));
  const descriptions = datasets.flatMap(({ sources }) => sources);
  const sourcesOf = ({ dataset }: PlainObject): Sources => findById(datasets, dataset, 'dataset').sources;
  const serviceOf = ({ service }: PlainObject): PlainObject => findById(services, service, 'service');

  // Moving also deletes, so the first entry of a dataset takes the values. In a document where the
  // dataset has opacity 0.5 and its second entry says 1, the first entry gets 0.5 and the second
  // keeps 1.
  for (const entry of legendEntries) {
    const [first] = sourcesOf(entry);
    moveMember(first, 'opacity', entry, 'opacity');
    moveMember(first, 'isVisible', entry, 'visible');
  }
  for (const description of descriptions) {
    // Sources made from filters are marked searchable beforehand, so their key becomes
    // backendDatasetId, as does that of a dataset marked so itself.
    const keyName = description.searchable === true ? 'backendDatasetId' : 'layerName';
    moveMember(description, 'key', description, keyName);
    moveMember(description, 'legendentries', description, 'legendEntries');
  }
  for (const description of descriptions) moveApplication(description, serviceOf, services);
  for (const searchable of searchables) moveWhereColumns(sourcesOf(searchable), searchable);
  nameTypes(descriptions, serviceOf);
  // This has to follow moveApplication, which may have pointed a source to a copy: the setting is
  // taken from the service that the entry ends up with.
  moveTiling(legendEntries.map((entry) => ({ entry, service: serviceOf(sourcesOf(entry)[0]) })));

  return {
    ...document,
    schema: SCHEMA_V10,
    datasets: datasets.map(({ id, sources }) => ({ id, sources: sources.map((source) => source.id) })),
    services,
    searchables,
    featureSourceDescriptions: descriptions,
  };
};

export const assetsTransformer = new AssetsTransformer(
  new Factory<VersionTransformer>([
    { pattern: [{ schema: SCHEMA_V01 }], creator: () => AssetVersion01to10Transformer },
  ]),
  SCHEMA_V10,
);

/**
 * At least one source is guaranteed by the type, so the first can be read without a check.
 */
type Sources = [PlainObject, ...PlainObject[]];

function findById<T extends { id?: unknown }>(assets: readonly T[], id: unknown, kind: string): T {
  const asset = assets.find((candidate) => candidate.id === id);
  if (isAbsent(id) || asset === undefined) {
    throw new InvalidArgument(`asset refers to a missing ${kind} (${id})`);
  }
  return asset;
}

/** Puts records that stand in their owners into the list and leaves their ids in place. */
function takeOut(member: string, owners: readonly PlainObject[], list: PlainObject[]): void {
  for (const owner of owners) {
    const asset = owner[member];
    if (!isPlainObject(asset)) continue;
    list.push(asset);
    owner[member] = asset.id;
  }
}

/** A dataset is one source, or each of its filters is one that can be searched. */
function describeSources(dataset: PlainObject): Sources {
  const filters = listOf(dataset.filters);
  if (filters.length === 0) return [{ ...dataset, id: IdGen() }];
  const { service, application } = dataset;
  // An absent application is left out altogether, so that it does not replace one that a filter
  // brings along.
  const shared: PlainObject = isAbsent(application) ? { service } : { service, application };
  // Later spreads win: the dataset's service replaces one named by the filter, and the new id
  // replaces the filter's own.
  const describe = (filter: PlainObject): PlainObject => ({
    ...filter,
    ...shared,
    id: IdGen(),
    searchable: true,
  });
  return filters.map(describe) as Sources;
}

/**
 * A member that is absent leaves the target as it is; one that is present overwrites it. When both
 * records are the same object this is a renaming, and the two names have to differ.
 */
function moveMember(from: PlainObject, member: string, to: PlainObject, name: string): void {
  if (!Object.hasOwn(from, member)) return;
  to[name] = from[member];
  delete from[member];
}

/** A service has one application: sources of another one get a copy of the service, shared among them. */
function moveApplication(
  description: PlainObject,
  serviceOf: (description: PlainObject) => PlainObject,
  services: PlainObject[],
): void {
  const { application } = description;
  if (isAbsent(application)) return;
  delete description.application;
  const service = serviceOf(description);
  // The first source with an application claims the service itself, so the order of descriptions
  // decides which application keeps the original id.
  if (isAbsent(service.application)) {
    service.application = application;
    return;
  }
  const { id: _id, ...settings } = service;
  // The id is left out because a fitting service may have any. With application "inventory"
  // already on the service, the search can find that service again and no copy is made.
  const wanted = { ...cloneObject(settings), application };
  let match = services.find((candidate) => matchesPartially(wanted, candidate));
  if (match === undefined) {
    match = { ...wanted, id: IdGen() };
    services.push(match);
  }
  description.service = match.id;
}

function moveWhereColumns(sources: Sources, searchable: PlainObject): void {
  // The first source decides for all of them; the names are then listed in the order of the
  // filters, such as ['name', 'label'].
  if (!Object.hasOwn(sources[0], 'whereColumn')) return;
  searchable.anyTextSupport = false;
  searchable.anyTextProperties = sources.map(({ whereColumn }) => whereColumn);
  for (const source of sources) delete source.whereColumn;
}

/** Sources first: what they are follows from the old type of their service. */
function nameTypes(
  descriptions: readonly PlainObject[],
  serviceOf: (description: PlainObject) => PlainObject,
): void {
  const services = new Set(descriptions.map(serviceOf));
  for (const description of descriptions) {
    // QAPT and QAPTSearch both become qaptService, so the kind of source could no longer be told
    // once the services were renamed. Types that the table does not hold stay as they are.
    const types = typesOf10.get(serviceOf(description).type);
    if (types !== undefined) description.type = types.source;
  }
  for (const service of services) {
    const types = typesOf10.get(service.type);
    if (types !== undefined) service.type = types.service;
  }
}

/** Whether images come as one was a matter of the service; now each legend entry says it. */
function moveTiling(shown: readonly { entry: PlainObject; service: PlainObject }[]): void {
  const tiled = shown.filter(({ service }) => Object.hasOwn(service, 'nonTiled'));
  // The whole style is replaced, and a nonTiled of false is carried over too. Deleting waits for a
  // second loop because several entries may show one service and each has to read the value.
  for (const { entry, service } of tiled) entry.style = { image: { singleTile: service.nonTiled } };
  for (const { service } of tiled) delete service.nonTiled;
}
