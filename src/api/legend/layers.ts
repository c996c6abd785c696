/*
 * Turns a script's configuration of layers into records of legend entries, in two steps.
 * `checkLayerConfig` throws at the first broken rule and writes lists and an image format into the
 * script's own record. `describeLayers` then makes one entry for each id; it looks up the kind and
 * the ids without testing them, so it needs a checked configuration. What differs between services
 * stands in the table `kinds`, and `writtenLists` remembers what was written, so that the same
 * record can be checked again.
 */
import { checkThat, isAbsent, isPlainObject, type PlainObject } from '../../kernel/checks';
import { cloneObject, givenMembers } from '../../kernel/objects';
import type { HeightBounds, LayerConfig } from '../contract/legend';

/** The layers that a script can add: what each kind of service needs to be told, and the entry that it becomes. */

interface LayerKind {
  /**
   * The first becomes the type of the dataset source, the second that of the service inside it.
   */
  readonly types: readonly [source: string, service: string];
  /**
   * Gets the record without the lists that an earlier check wrote into it.
   */
  readonly check?: (config: LayerConfig) => void;
  /**
   * Called once for each layer id. Its members are spread over the common ones of the source.
   */
  readonly source?: (config: LayerConfig, layerId: string, name: string | undefined) => PlainObject;
  readonly service?: (config: LayerConfig) => PlainObject;
}

const isGiven = (value: unknown): boolean => !isAbsent(value);
const checkText = (value: unknown, rule: string) => checkThat(typeof value === 'string', rule);

/**
 * Two ways are open: a configurationUrl, or a baseUrl together with a bbox and all of `ownKeys`.
 * Giving neither address or both is refused.
 */
const checkTilePackage =
  (...ownKeys: (keyof LayerConfig)[]) =>
  (config: LayerConfig): void => {
    // Only the two addresses tell the ways apart, so a bbox beside a configurationUrl does no
    // harm.
    const [hasFile, hasBase] = [isGiven(config.configurationUrl), isGiven(config.baseUrl)];
    checkThat(
      hasFile || hasBase,
      `For ${config.definitionName} entry configurationUrl or bbox/baseUrl/blob or bbox/baseUrl/minlevel/maxlevel should be specified`,
    );
    checkThat(
      !(hasFile && hasBase),
      'only configurationUrl or bbox/baseUrl/blob tuple or bbox/baseUrl/minlevel/maxlevel tuple should be specified',
    );
    // For Korrind, a baseUrl with bbox and minlevel but no maxlevel fails here.
    checkThat(
      hasFile || (isGiven(config.bbox) && ownKeys.every((key) => isGiven(config[key]))),
      `all parameters: bbox, baseUrl, ${ownKeys.join(' and ')} should be specified`,
    );
  };

function checkExtent({ bbox, bboxCrs }: LayerConfig): void {
  checkThat(Array.isArray(bbox), 'bbox cannot be null and should be an array');
  checkText(bboxCrs, 'bboxCrs cannot be null');
}

function checkGeometry({ geometryFieldName, geometryType }: LayerConfig): void {
  checkText(geometryFieldName, 'geometryFieldName must be defined');
  checkText(geometryType, 'geometryType must be defined');
}

/**
 * Splits '{ns}roads' into the namespace 'ns' and the local name 'roads'. A name without braces
 * becomes the local name as a whole, with an empty namespace.
 */
function toTypeName(featureClassId: string) {
  const end = featureClassId.lastIndexOf('}');
  // Without a brace `end` is -1, which `slice` would count from the back: 'roads' would give the
  // namespace 'road'. Raising it to 0 gives an empty one.
  const namespace = featureClassId.slice(featureClassId.lastIndexOf('{') + 1, Math.max(end, 0));
  return { localName: featureClassId.slice(end + 1), namespace };
}

function describeFeatureType(config: LayerConfig, layerId: string): PlainObject {
  const { featureClassId, featurePrefix, geometryFieldName, geometryType, primaryKeyFieldName } = config;
  // Without a feature class the layer id serves as the name. A given one is used for all ids of
  // the configuration.
  const typeName = typeof featureClassId === 'string' ? toTypeName(featureClassId) : { localName: layerId };
  return { featurePrefix, typeName, geometryFieldName, geometryType, primaryKeyFieldName };
}

/**
 * The keys are the values of definitionName that scripts write. A kind without a `check` has no
 * rules beyond those of `checkLayerConfig`.
 */
const kinds: Readonly<Record<LayerConfig['definitionName'], LayerKind>> = {
  OSM: { types: ['slippyMapLayer', 'osmService'] },
  WMS: { types: ['wmsLayer', 'wmsService'] },
  WMTS: { types: ['wmtsLayer', 'wmtsService'] },
  QAPT: { types: ['qaptLayer', 'qaptService'] },
  Fennic: { types: ['fennicLayer', 'fennicService'], check: checkTilePackage('blob') },
  Korrind: { types: ['korrindLayer', 'korrindService'], check: checkTilePackage('minlevel', 'maxlevel') },
  WFS: {
    types: ['wfsFeatureType', 'wfsService'],
    check(config) {
      checkGeometry(config);
      checkText(config.primaryKeyFieldName, 'primaryKeyFieldName must be defined');
    },
    source: describeFeatureType,
  },
  KVS: {
    types: ['wfsFeatureType', 'kvsService'],
    check(config) {
      checkGeometry(config);
      checkText(config.kvsId, 'kvsId cannot be null and should be a string');
    },
    // The fixed key field comes after the spread, so it replaces whatever the script gave as
    // primaryKeyFieldName.
    source: (config, layerId) => ({
      ...describeFeatureType(config, layerId),
      primaryKeyFieldName: 'kvsFeatureId',
    }),
    service: ({ kvsId }) => ({ storageId: kvsId }),
  },
  ZentroPlatformWms: {
    types: ['zentroPlatformWms', 'zentroPlatformWmsService'],
    check(config) {
      checkExtent(config);
      checkThat(Array.isArray(config.supportedCrses), 'supportedCrses cannot be null and should be an array');
    },
    source: ({ bbox, bboxCrs, supportedCrses }, layerId, name) => ({
      isPublished: true,
      displayName: name,
      extent: bbox,
      extentCrs: bboxCrs,
      nativeCrses: supportedCrses,
      zentroPlatformId: layerId,
    }),
  },
  ZentroPlatformGeoJson: { types: ['geoJsonFile', 'geoJsonFileService'] },
  SimpleImageFile: {
    types: ['simpleImageFile', 'simpleImageFileService'],
    check: checkExtent,
    service: ({ bbox, bboxCrs }) => ({ boundingBox: bbox, crs: bboxCrs }),
  },
};

/** The lists that were written into scripts' records. Such a record comes again with each load of a configuration. */
const writtenLists = new WeakMap<LayerConfig, Pick<LayerConfig, 'ids' | 'names'>>();

/** A script's record as the script wrote it. */
function asGiven(config: LayerConfig): LayerConfig {
  // A copy, so that the deletions below do not touch the script's record.
  const given = { ...config };
  const written = writtenLists.get(config);
  // After a first check { id: 'a' } also holds ids: ['a'], and a second check would refuse the
  // pair. Being the very list that was written marks it as ours. A list that the script made
  // itself is another object, stays, and is refused beside an id.
  if (isGiven(given.id) && given.ids === written?.ids) delete given.ids;
  if (isGiven(given.name) && given.names === written?.names) delete given.names;
  return given;
}

/**
 * A single id or name becomes a list of one. An absent one adds no member at all, so spreading the
 * result leaves lists given by the script in place.
 */
const listsOf = ({ id, name }: LayerConfig): Pick<LayerConfig, 'ids' | 'names'> => ({
  ...(!isAbsent(id) && { ids: [id] }),
  ...(!isAbsent(name) && { names: [name] }),
});

/** Scripts may read these from their records afterwards. A frozen one stays as it is. */
function writeBack(config: LayerConfig, members: Partial<LayerConfig>): void {
  // `Reflect.set` answers false for a frozen record, where an assignment in a module would throw.
  for (const [key, value] of Object.entries(members)) Reflect.set(config, key, value);
}

const imageFormatOf = (config: LayerConfig): string => config.imageFormat ?? 'image/png';

export function checkLayerConfig(config: LayerConfig): void {
  checkThat(isPlainObject(config), 'config has to be an object');
  const given = asGiven(config);
  const hasBoth = (a: keyof LayerConfig, b: keyof LayerConfig) => isGiven(given[a]) && isGiven(given[b]);
  checkThat(!hasBoth('id', 'ids'), 'you can only specify id or ids at the same time');
  checkThat(!hasBoth('name', 'names'), 'you can only specify name or names at the same time');
  checkThat(
    !hasBoth('name', 'ids') && !hasBoth('id', 'names'),
    'you can only specify single name/id or multiple names/ids pair at the same time',
  );
  const lists = listsOf(given);
  writeBack(config, lists);
  // Stored before the remaining checks, so a record that fails one of them can be corrected and
  // handed in again. It has to be the same objects that were written, since `asGiven` compares by
  // identity.
  writtenLists.set(config, lists);

  // Read from the merged parts and not from `config`, because a frozen record has not taken the
  // lists.
  const { ids, names, opacity, definitionName, url, configurationUrl } = { ...given, ...lists };
  checkThat(Array.isArray(ids) && ids.length > 0, "ids array shouldn't be empty");
  checkThat(isAbsent(names) || Array.isArray(names), 'names should be an array');
  checkThat(
    isAbsent(opacity) || (typeof opacity === 'number' && opacity >= 0 && opacity <= 1),
    'opacity should be in [0..1] range',
  );
  // Names are optional, but where they are given each id needs one, as they are paired by index:
  // two ids with one name are refused.
  checkThat(isAbsent(names) || names.length === ids.length, 'number of names and ids should be equal');
  checkThat(isGiven(definitionName), "service type (definitionName) isn't specified");
  checkThat(
    isGiven(url ?? configurationUrl) || ['GeoJsonData', 'KVS'].includes(definitionName),
    "service URL or configuration URL isn't specified",
  );
  // An own key is asked for, so that a definitionName such as 'toString' does not find an
  // inherited member.
  const kind = Object.hasOwn(kinds, definitionName) ? kinds[definitionName] : undefined;
  kind?.check?.(given);
  // Happens before an unknown kind is refused, so the format stays in the record even then.
  writeBack(config, { imageFormat: imageFormatOf(given) });
  checkThat(
    kind !== undefined,
    'definitionName. Supported values: WFS, WMS, WMTS, QAPT, OSM, Fennic, Korrind, ZentroPlatformWms',
  );
}

/**
 * Copied under the same names for all kinds. A kind's own `service` is left with the renamed
 * members, such as kvsId, which becomes storageId.
 */
const serviceKeys = [
  'url',
  'omitCrsDetection',
  'capabilitiesUrl',
  'application',
  'configurationUrl',
  'serviceMetadata',
  'bbox',
  'blob',
  'baseUrl',
  'maxlevel',
  'minlevel',
  'storageId',
] as const;

function describeStyle(config: LayerConfig): unknown {
  const { transparent, singleTile } = config;
  const style = config.style ?? {};
  // A style that is not a plain object is passed on untouched, without the image settings.
  if (!isPlainObject(style)) return style;
  const image = givenMembers({ format: imageFormatOf(config), transparent, singleTile });
  // The settings of the configuration win over those in style.image: the format there gives way to
  // imageFormat, or to 'image/png' when none is given.
  return { ...style, image: { ...(style.image as object | undefined), ...image } };
}

/** What the entries of layers and of queries have in common. Heights count only where both are given. */
export function describeEntry(count: number, heights: HeightBounds | undefined, members: PlainObject) {
  const { lowerBound, upperBound } = heights ?? {};
  // Tested by type, so a bound of 0 counts.
  const hasBounds = typeof lowerBound === 'number' && typeof upperBound === 'number';
  return {
    id: `apiLegendEntry${count}`,
    ...givenMembers(members),
    ...(hasBounds && { heightBounds: { lowerBound, upperBound } }),
  };
}

/** The records of the entries of a checked configuration, which share nothing with it. */
export function describeLayers(checked: LayerConfig, nextCount: () => number): PlainObject[] {
  // The lists are made again from id and name, since a frozen record lacks them. Cloning the whole
  // then cuts the ties to the script's objects.
  const config = cloneObject({ ...checked, ...listsOf(checked) });
  const kind = kinds[config.definitionName];
  const [sourceType, serviceType] = kind.types;
  return config.ids!.map((layerId, index) => {
    // One count is drawn for each id and shared by its four records: 7 gives apiLegendEntry7,
    // apiLegendEntryDataset7, apiLegendEntryDatasetSource7 and apiLegendEntryService7. Without
    // names the name is undefined.
    const [count, name] = [nextCount(), config.names?.[index]];
    // An empty attribution is turned into undefined, so it is treated like one that was not given.
    const service = {
      id: `apiLegendEntryService${count}`,
      type: serviceType,
      ...kind.service?.(config),
      ...givenMembers({
        subdomains: config.alternativeHostNames,
        attribution: config.attribution || undefined,
        ...Object.fromEntries(serviceKeys.map((key) => [key, config[key]])),
      }),
    };
    const source = givenMembers({
      id: `apiLegendEntryDatasetSource${count}`,
      type: sourceType,
      layerName: layerId,
      service,
      ...kind.source?.(config, layerId, name),
      legendEntries: config.legendentries,
    });
    // Each layer gets an entry with a dataset of a single source, while opacity, style and heights
    // are the same for all ids of the configuration.
    return describeEntry(count, config.heightBounds, {
      name,
      dataset: { id: `apiLegendEntryDataset${count}`, sources: [source] },
      opacity: config.opacity,
      style: describeStyle(config),
    });
  });
}
