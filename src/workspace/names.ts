/*
 * Works out a display name from the record of a legend member, a dataset or a source. A table of
 * patterns picks the way: the record's own name, a fixed text, one of its properties, or a title
 * looked up through its service. Records that only lead to sources are named by sending each
 * source through the same table and joining the results. An undefined name means that none was
 * found, whereas a record that cannot be handled rejects.
 */
import {
  checkIfIsNonEmptyString,
  checkIfIsObject,
  checkIfObjectHasPropertiesThat,
  hasMethod,
  InvalidArgument,
  isAbsent,
  type PlainObject,
} from '../kernel/checks';
import { AsyncFactory, type FactoryPattern } from '../kernel/factories';
import { getLogger } from '../kernel/logging';
import type { ModelManager } from '../model/document/model-manager';
import type { Serialisable } from '../model/kit';
import type { SourceRecord } from '../model/sources/feature-sources';
import type { Services } from '../services';

type Name = string | undefined;
/** The record of a source, or of a dataset or a legend's member, as far as it leads to sources. */
export type ShownRecord = Partial<SourceRecord> & {
  readonly attribution?: unknown;
  readonly dataset?: Pick<SourceRecord, 'sources'>;
};

/**
 * Both forms are allowed so that fixed texts and lookups that have to wait fit into the same
 * table.
 */
type Naming = (asset: SourceRecord) => Name | Promise<Name>;

/** Tells what an entry or a group of the legend is called. */
export interface NameProvider {
  /** Fails when any of the sources behind an entry without a name of its own cannot be named. */
  getName(model: Serialisable): Promise<Name>;
}

/**
 * Only the one method needed of each is asked for, so a caller can pass a small substitute.
 */
export interface NameInputs {
  readonly modelManager: Pick<ModelManager, 'getModel'>;
  readonly capabilitiesDetectorFactory: Pick<Services['capabilitiesDetectorFactory'], 'create'>;
}

const logger = getLogger('ConcatNameProvider');
/**
 * Stands in the joined text for a source without a name, and is the whole name when there are no
 * sources.
 */
const noName = 'NameMissing';

/**
 * A null becomes undefined here, because namesOfSources looks for undefined alone when it decides
 * whether to warn. An empty text is kept as a name.
 */
const member =
  (key: 'name' | 'layerName' | 'displayName'): Naming =>
  (asset) =>
    asset[key] ?? undefined;

/**
 * The outer check has to come first: the inner one reads the parts of typeName, and the non-null
 * assertion below relies on both. Namespace 'n' and local name 'trees' give '{n}trees#KVS'.
 */
function qualifiedTypeName(asset: SourceRecord): string {
  checkIfObjectHasPropertiesThat('asset', asset, { typeName: checkIfIsObject });
  checkIfObjectHasPropertiesThat('asset.typeName', asset.typeName, {
    namespace: checkIfIsNonEmptyString,
    localName: checkIfIsNonEmptyString,
  });
  const { namespace, localName } = asset.typeName!;
  return `{${namespace}}${localName}#KVS`;
}

/** The records of the sources that an entry, a dataset or a source is made of. */
export function sourcesOf(asset: ShownRecord): readonly SourceRecord[] | undefined {
  // A dataset takes precedence over the record's own sources, and a list over a single source,
  // which is wrapped in a list of one. The result is undefined when there is neither; an empty
  // list stays an empty list, and namesOfSources treats the two differently.
  const { sources, source }: Partial<SourceRecord> = asset.dataset ?? asset;
  return sources ?? (isAbsent(source) ? undefined : [source]);
}

export function createNameProvider({ modelManager, capabilitiesDetectorFactory }: NameInputs): NameProvider {
  // The service has to be present as a record, because it is used twice: the detector is chosen by
  // it, and the model manager makes from it the service model that the detector asks for the name
  // of this asset.
  const titleInService: Naming = async (asset) => {
    const { service } = asset;
    checkIfIsObject('asset.service', service);
    const detector = capabilitiesDetectorFactory.create(service);
    return detector.getName(await modelManager.getModel('service', service), asset);
  };

  // Sources are named side by side but joined in their order: 'a' and undefined give 'a,
  // NameMissing' and a single warning, however many names are missing. One source that rejects
  // makes the whole name reject.
  const namesOfSources: Naming = async (asset) => {
    const sources = sourcesOf(asset);
    // Reached by a record whose dataset has neither sources nor a source. An empty list does not
    // fail here but ends in the placeholder below.
    if (sources === undefined) throw new InvalidArgument('Sources or source provided');
    const names = await Promise.all(sources.map(nameOf));
    if (names.includes(undefined)) logger.warn('Name for NameProvider not found');
    if (names.length > 0) return names.map((name) => name ?? noName).join(', ');
    logger.warn('NameProviders not found');
    return noName;
  };

  // A row asks for the type of the source and that of its service together. The same source type
  // can thus be named in different ways: a 'wfsFeatureType' is looked up in a 'wfsService' but
  // named from its own record for a 'kvsService'.
  const layer = (type: string, service: string, creator: Naming): FactoryPattern => ({
    pattern: [{ type, service: { type: service } }],
    creator,
  });
  // An entry with both a name and a dataset fits a row at the top and one at the bottom; its own
  // name is meant to win. A new kind of source needs a row here, or every unnamed entry that
  // contains it fails to get a name.
  const rows: readonly FactoryPattern[] = [
    { pattern: [{ type: 'legendEntry' }, 'name'], creator: member('name') },
    { pattern: [{ type: 'legendEntryGroup' }, 'name'], creator: member('name') },
    layer('slippyMapLayer', 'osmService', () => 'Open Street Map'),
    layer('bingMapsLayer', 'bingMapsService', () => 'Bing Maps'),
    layer('wmsLayer', 'wmsService', titleInService),
    layer('zentroPlatformWms', 'zentroPlatformWmsService', titleInService),
    { pattern: [{ type: 'vectorLayer' }], creator: titleInService },
    { pattern: [{ type: 'vectorTileLayer' }], creator: titleInService },
    { pattern: [{ type: 'vectorSetLayer' }], creator: titleInService },
    layer('wmsLayer', 'zentroPlatformService', titleInService),
    layer('simpleImageFile', 'simpleImageFileService', titleInService),
    layer('wmsQuobeLayer', 'wmsQuobeService', titleInService),
    layer('wmtsLayer', 'wmtsService', titleInService),
    layer('qaptLayer', 'qaptService', titleInService),
    layer('wfsFeatureType', 'wfsService', titleInService),
    layer('wfsFeatureType', 'kvsService', qualifiedTypeName),
    layer('geoJsonFile', 'geoJsonFileService', titleInService),
    layer('geoJsonFile', 'geoJsonInMemoryService', titleInService),
    { pattern: [{ type: 'zentroPlatformGeoJsonFile' }], creator: member('displayName') },
    { pattern: [{ type: 'fennicLayer' }], creator: member('layerName') },
    { pattern: [{ type: 'korrindLayer' }], creator: member('layerName') },
    layer('dbFeatureType', 'db', titleInService),
    layer('hereLayer', 'hereService', member('layerName')),
    layer('dbTileLayer', 'db', titleInService),
    { pattern: [{ sources: [] }], creator: namesOfSources },
    { pattern: [{ source: {} }], creator: namesOfSources },
    { pattern: [{ dataset: {} }], creator: namesOfSources },
  ];
  const factory = new AsyncFactory<Name>(rows);
  // Used by namesOfSources above, which is possible because that function runs only after this
  // constant is set. The two call each other, so sources within sources are followed to any depth.
  const nameOf = async (asset: PlainObject): Promise<Name> => factory.create(asset);

  return {
    getName: async (model) => {
      // As the method is async, an unsuitable model leads to a rejected promise and not to an
      // immediate throw.
      if (!hasMethod(model, 'toAsset')) throw new InvalidArgument('Invalid model provided.');
      return nameOf(await model.toAsset());
    },
  };
}
