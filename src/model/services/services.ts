/*
 * Declares the kinds of service that a document can hold, each as a table of members from which a
 * model class and a record type follow. Some members are read as stored, others are worked out
 * from the whole record, and the globe engine's configuration may be downloaded. The kinds are
 * gathered in one list near the end, which yields both the factory patterns and the union of
 * record types. A record thus goes to the kind with its type, whose model answers questions and
 * writes the record again through toAsset.
 */
import type { AxisOrder } from '../../geo/axes';
import type { Box } from '../../geo/geometry';
import { appendPath } from '../../kernel/addresses';
import { checkIfIsArray, checkIfIsNonEmptyString, isAbsent, type PlainObject } from '../../kernel/checks';
import { convertMime, createHttpClient, failFromStatus } from '../../kernel/http';
import { getLogger } from '../../kernel/logging';
import {
  nullThenObject,
  objectOnly,
  plainRecordGiven,
  plainRecordWith,
  recordWith,
} from '../argument-checks';
import type { ModelOf } from '../document/model-manager';
import {
  byType,
  derived,
  field,
  id,
  type KindModel,
  type KindRecord,
  recordKind,
  reference,
  storedType,
  type,
} from '../kit';
import type { AnyOf } from '../records';
import {
  imageServerBase,
  osmSubdomains,
  osmTileUrl,
  resolveAgainst,
  wmtsCapabilitiesUrl,
  wmtsSubdomains,
  wmtsTileUrl,
} from './service-addresses';
import {
  _name,
  endpointMetadata,
  namedService,
  plainService,
  platformService,
  serviceMetadata,
} from './service-kit';

/**
 * These two have no default. A kind that needs one declares its own field, as OsmService does for
 * its attribution.
 */
const url = field<string>();
const attribution = field<string>();

/**
 * The two flags have defaults, so a record that leaves them out is written back with both as
 * false.
 */
export const WmsService = namedService(
  'WmsService',
  { type: 'wmsService', checks: nullThenObject() },
  {
    _name,
    attribution,
    endpointMetadata,
    id,
    nonTiled: field(false),
    omitCrsDetection: field(false),
    serviceMetadata,
    type: storedType,
    url,
  },
);

/**
 * The stored address is first cut back to the server's base and then extended, which makes the
 * result stable when a written record is read again: x/ogc/wms/old with the service d gives
 * x/ogc/wms/d, not a path with both. Members that are hidden can be asked of the model but stay
 * out of the written record.
 */
const imageServerUrl = (path: (asset: PlainObject) => string) =>
  derived(({ asset }) => appendPath(imageServerBase(asset.url as string), path(asset)));

/** The WMS side of an image web server; its addresses follow from the server's base address. */
export const WmsQuobeService = namedService(
  'WmsQuobeService',
  { type: 'wmsQuobeService', checks: objectOnly(), form: 'fixed' },
  {
    id,
    _name,
    url: imageServerUrl(({ dqnService }) => `/ogc/wms/${dqnService ?? ''}`),
    omitCrsDetection: field(false),
    attribution,
    type: storedType,
    nonTiled: field(false),
    dqnService: field<string>(),
    capabilitiesUrl: derived(({ asset }) => {
      // Whatever follows a question mark or hash is dropped, because the address below brings its
      // own query.
      const [base] = imageServerBase(asset.url as string).split(/[?#]/);
      // The name becomes a query value and is therefore encoded, so "a b" turns into a%20b. An
      // absent name gives an empty value instead of the word null or undefined.
      const service = encodeURIComponent((asset.dqnService as string | null | undefined) ?? '');
      return `${base}/discovery.dll?request=getdqninfo&recursive=true&format=json&service=${service}`;
    }).hidden(),
    datasetRegistrationUrl: imageServerUrl(() => '/hlvqmgr.dll').hidden(),
    adminUrl: imageServerUrl(() => '/tamsk/admin').hidden(),
  },
);

const platformWmsLogger = getLogger('ZentroPlatformWmsServiceModelAssetBased');

export const ZentroPlatformWmsService = namedService(
  'ZentroPlatformWmsService',
  { type: 'zentroPlatformWmsService', checks: objectOnly(), form: 'fixed' },
  {
    id,
    _name,
    url,
    omitCrsDetection: field(false),
    attribution: derived(({ value }) => {
      // Everything except the empty text passes unchanged, including null and undefined.
      if (value !== '') return value as string | undefined;
      // An empty text counts as no attribution at all, and the warning is given when the member is
      // worked out, not when the model is made.
      platformWmsLogger.warn(
        'DEPRECATED: empty string attribution is not a valid attribution anymore. Fix the configuration',
      );
      return undefined;
    }),
    type: storedType,
    nonTiled: field(false),
  },
  {
    // The function throws at once and does not return a rejected promise, so handling a rejection
    // is not enough for a caller.
    isPromoted: (): never => {
      throw new Error('NotImplemented');
    },
  },
);

/**
 * CRS detection is omitted by default here, the reverse of WmsService. The two axis orders have no
 * default, so undefined means that the record says nothing about them.
 */
export const WfsService = plainService(
  'WfsService',
  { type: 'wfsService', checks: nullThenObject() },
  {
    id,
    type,
    serviceMetadata,
    endpointMetadata,
    url,
    omitCrsDetection: field(true),
    expectsInputWithAxes: field<AxisOrder>(),
    providesOutputWithAxes: field<AxisOrder>(),
  },
);

export const WmtsService = namedService(
  'WmtsService',
  { type: 'wmtsService', checks: objectOnly() },
  {
    _name,
    attribution,
    capabilitiesUrl: derived(({ asset }) => wmtsCapabilitiesUrl(asset)),
    endpointMetadata,
    id,
    serviceMetadata,
    subdomains: derived(({ asset }) => wmtsSubdomains(asset)),
    type: storedType,
    url: derived(({ asset }) => wmtsTileUrl(asset)),
  },
);

/**
 * Both arguments go into the markup unchanged, so they have to be valid HTML already, as the
 * &copy; entity below is.
 */
const link = (address: string, text: string): string =>
  `<a href="${address}" target="_blank" rel="noopener">${text}</a>`;

/**
 * A stored availability wins, even when it is false; only null or undefined lets the presence of
 * an address decide. Without an address there are no subdomains either, and the written record
 * holds url as null.
 */
export const OsmService = namedService(
  'OsmService',
  { type: 'osmService', checks: nullThenObject(), form: 'fixed' },
  {
    id,
    _name,
    url: derived(({ asset }) => osmTileUrl(asset)),
    availability: derived(
      ({ value, asset }) => (value as boolean | null | undefined) ?? !isAbsent(asset.url),
    ),
    subdomains: derived(({ asset }) => osmSubdomains(asset)),
    type: storedType,
    attribution: field(link('https://www.openstreetmap.org/copyright', '&copy; OpenStreetMap contributors')),
  },
);

/**
 * Nothing is derived here: key and url are handed on as the record has them, and neither has a
 * default.
 */
export const BingMapsService = namedService(
  'BingMapsService',
  { type: 'bingMapsService', checks: plainRecordGiven },
  { _name, id, key: field<string>(), type, url },
);

/**
 * The defaults fill in the parts of a tile request, so a record needs to name only what differs.
 * Mind the types: subdomains is one text with a character per subdomain, not a list as in
 * OsmService, and tileSize may be a number although its default is a text.
 */
export const HereService = namedService(
  'HereService',
  { type: 'hereService', checks: objectOnly('', 'invalid') },
  {
    _name,
    appCode: field<string>(),
    appId: field<string>(),
    attribution: field(link('https://legal.here.com/terms', 'HERE')),
    base: field('base'),
    id,
    language: field('eng'),
    mapId: field('newest'),
    subdomains: field('1234'),
    tileFormat: field('png8'),
    tileSize: field<string | number>('256'),
    tileType: field('maptile'),
    type: storedType,
    url,
  },
);

/**
 * Unlike the WMS kinds, this one is not tiled unless the record says otherwise. omitCrsDetection
 * has no default, which keeps an unset flag distinct from false. The application is also the first
 * part of the moniker of a layer on this service.
 */
export const QaptService = namedService(
  'QaptService',
  { type: 'qaptService', checks: nullThenObject() },
  {
    _name,
    application: field<string>(),
    attribution,
    endpointMetadata,
    id,
    nonTiled: field(true),
    omitCrsDetection: field<boolean>(),
    serviceMetadata,
    type: storedType,
    url,
  },
);

/**
 * Both id and namedServiceId must be non-empty texts before a model exists. The text at the end
 * belongs to the old name parameter and points its users to namedServiceId.
 */
export const ZentroPlatformService = platformService(
  'ZentroPlatformService',
  {
    type: 'zentroPlatformService',
    checks: recordWith({ id: checkIfIsNonEmptyString, namedServiceId: checkIfIsNonEmptyString }),
  },
  {
    id,
    namedServiceId: field<string>(),
    nonTiled: field(false),
    omitCrsDetection: field(false),
    serviceMetadata: reference('serviceMetadata'),
    type,
    url,
  },
  'call for name parameter of zentroPlatformService, change it to call for namedServiceId property',
);

/**
 * This kind asks more of a record than its neighbours: url must be a non-empty text and subdomains
 * an array, though that array may be empty.
 */
export const VectorService = platformService(
  'VectorService',
  {
    type: 'vectorService',
    checks: recordWith({
      id: checkIfIsNonEmptyString,
      namedServiceId: checkIfIsNonEmptyString,
      subdomains: checkIfIsArray,
      url: checkIfIsNonEmptyString,
    }),
  },
  {
    attribution,
    id,
    namedServiceId: field<string>(),
    serviceMetadata: reference('serviceMetadata'),
    subdomains: field<string[]>(),
    type,
    url,
  },
);

/**
 * The stored type differs from the kind's name, and it is the stored type by which the factory
 * finds the kind.
 */
export const GeoJsonService = namedService(
  'GeoJsonService',
  { type: 'geoJsonFileService', checks: nullThenObject('') },
  { _name, endpointMetadata, id, serviceMetadata, type, url },
);

/**
 * There is no address to identify this service by, so a layer on it uses the service's id in its
 * moniker, as in {m}x for the id m.
 */
export const GeoJsonInMemoryService = recordKind(
  'GeoJsonInMemoryService',
  { type: 'geoJsonInMemoryService', checks: recordWith({ id: checkIfIsNonEmptyString }) },
  {
    endpointMetadata: reference('endpointMetadata'),
    id,
    serviceMetadata: reference('serviceMetadata'),
    type,
  },
);

export const KvsService = recordKind(
  'KvsService',
  {
    type: 'kvsService',
    checks: plainRecordWith({ id: checkIfIsNonEmptyString, storageId: checkIfIsNonEmptyString }),
    // The moniker is added to a copy of the form on writing and is not a declared member, so
    // reading the record back ignores it and works it out again from storageId.
    finishForm: (form) => ({ ...form, moniker: form.storageId }),
  },
  { id, type, storageId: field<string>() },
  {
    // The getter's type allows undefined, but the checks above demand a non-empty storageId, so
    // this conversion only settles the type.
    getMoniker: async (model: { getStorageId(): Promise<string | undefined> }) =>
      String(await model.getStorageId()),
  },
);

/** A local database; its name is answered at once, like its id. */
export const DbService = plainService(
  'Db',
  { type: 'db', checks: nullThenObject() },
  {
    id,
    name: field<string>().sync(),
    type: storedType,
    dbType: field<string>(),
    connectionString: field<string>(),
    serviceMetadata: reference('serviceMetadata'),
  },
);

/**
 * Both engine kinds share this client. A status of 400 or more becomes a rejection, so the body of
 * an error page is not taken for a configuration even if it parses well.
 */
const documentClient = createHttpClient(failFromStatus(400), convertMime());

/**
 * The values stay unknown because the shape of a published document is not verified. Addresses are
 * checked when they are resolved; the other values are passed on as found.
 */
type ServiceDocument = Record<string, unknown>;

/**
 * What the globe engine needs to know of a 3D service: from the record, or from the document that the service
 * publishes. A document that cannot be had leaves the model without a configuration.
 */
const engineConfiguration = (
  engine: string,
  fromAsset: (asset: PlainObject) => PlainObject,
  fromDocument: (document: ServiceDocument, resolve: (address: unknown) => string) => PlainObject,
) => {
  // The engine's name serves only the log: it names the logger and appears in the message.
  const logger = getLogger(`${engine}ServiceModelAssetBased`);
  return derived(async ({ asset }): Promise<PlainObject | undefined> => {
    const { configurationUrl } = asset;
    // Without a configuration address the record itself is the source, and no request is made.
    if (isAbsent(configurationUrl)) return fromAsset(asset);
    try {
      // The awaited request sits inside the try, so a network failure, an error status and an
      // unreadable body all end in the catch below.
      const { entity } = await documentClient(configurationUrl as string);
      // fromDocument has to stay synchronous. Its result is returned without being awaited, so a
      // promise that rejected later would slip past the catch.
      return fromDocument(entity as ServiceDocument, (address) => {
        // One missing address gives up the whole configuration instead of handing the engine half
        // of one.
        if (typeof address !== 'string') throw new Error('An address is missing from the configuration');
        return resolveAgainst(configurationUrl as string, address);
      });
    } catch (error) {
      // The failure ends here and callers see undefined. Since the result is kept, the same model
      // does not try again; a new model does.
      logger.error(`An error occurred during the download of ${engine} configuration`);
      logger.error(error);
      return undefined;
    }
  })
    .kept()
    .hidden();
};

/** The record says where the configuration comes from: whoever only reads records, as a flat map does, fetches nothing. */
const engineMembers = {
  id,
  _name,
  url,
  attribution,
  type: storedType,
  configurationUrl: field<string>(),
  bbox: field<unknown>(),
};

/**
 * The document may spell the base address in two ways, and baseurl goes first. The height map flag
 * is true for the text "true" alone, so a boolean true in the document gives false. A
 * configuration taken from the record has no such flag.
 */
const korrindConfiguration = engineConfiguration(
  'Korrind',
  ({ bbox, url: baseurl, minlevel, maxlevel }) => ({ bbox, baseurl, minlevel, maxlevel }),
  (document, resolve) => ({
    bbox: document.bbox,
    baseurl: resolve(document.baseurl ?? document['base-url']),
    minlevel: document.minlevel,
    maxlevel: document.maxlevel,
    isheightmap: document['is-heightmap'] === 'true',
  }),
);

/**
 * In a document the blob address is as necessary as the base address, and its absence leaves no
 * configuration. From the record both are taken as they are, without resolving, and either may be
 * undefined.
 */
const fennicConfiguration = engineConfiguration(
  'Fennic',
  ({ bbox, url: baseurl, blob }) => ({ bbox, baseurl, blob }),
  (document, resolve) => ({
    bbox: document.bbox,
    baseurl: resolve(document.baseurl ?? document['base-url']),
    blob: resolve(document.blob),
  }),
);

/**
 * The configuration is not written into the record, but configurationUrl is, so a model built from
 * the written record can find the configuration again.
 */
export const KorrindService = namedService(
  'KorrindService',
  { type: 'korrindService', checks: nullThenObject(), form: 'fixed' },
  {
    ...engineMembers,
    minlevel: field<number>(),
    maxlevel: field<number>(),
    configuration: korrindConfiguration,
  },
);

export const FennicService = namedService(
  'FennicService',
  { type: 'fennicService', checks: objectOnly(), form: 'fixed' },
  { ...engineMembers, blob: field<string>(), configuration: fennicConfiguration },
);

export const TerrainHeightMapService = namedService(
  'TerrainHeightMapService',
  { type: 'terrainHeightMapService', checks: nullThenObject(), form: 'fixed' },
  { id, type: storedType, _name, url, attribution },
);

export const SearchBackendService = namedService(
  'SearchBackendService',
  { type: 'searchBackendService', checks: nullThenObject(), form: 'fixed' },
  { id, type, _name, url },
);

/**
 * The pair is complete or absent as a whole; there is no form with a user name alone.
 */
export interface Credentials {
  readonly username: string;
  readonly password: string;
}

/**
 * Separate username and password take precedence, but only when both are present. Otherwise the
 * stored credentials are used, and null if there are none. A document with u and p is therefore
 * written with one credentials object, and reading that back gives the same pair.
 */
export const CalveraCatalogService = namedService(
  'CalveraCatalogService',
  {
    type: 'calveraCatalogService',
    checks: nullThenObject(),
    form: 'fixed',
    notImplemented: 'Not implemented',
  },
  {
    id,
    _name,
    url,
    type: storedType,
    // The document holds them apart, a record that a model wrote together.
    credentials: derived(({ value, asset: { username, password } }): Credentials | null =>
      isAbsent(username) || isAbsent(password)
        ? ((value as Credentials | null | undefined) ?? null)
        : ({ username, password } as Credentials),
    ),
  },
);

export const HerePlacesService = namedService(
  'HerePlacesService',
  { type: 'herePlacesService', checks: objectOnly() },
  { _name, id, type, url },
);

export const GeoprocessingService = namedService(
  'GeoprocessingService',
  { type: 'geoprocessingService', checks: nullThenObject() },
  { _name, id, type: storedType, url },
);

/**
 * The stored type again differs from the kind's name. The box and its CRS are independent fields
 * without defaults, so either can be missing.
 */
export const SimpleImageService = plainService(
  'SimpleImageService',
  { type: 'simpleImageFileService', checks: nullThenObject(), form: 'fixed' },
  { id, type, url, boundingBox: field<Box>(), crs: field<string>() },
);

/**
 * A kind left out of this list is unknown to the factory and to ServiceRecord. Each entry has a
 * type of its own, so no two compete for one record. The constant assertion keeps the individual
 * kinds visible to the type system instead of merging them into one array type.
 */
const serviceKinds = [
  DbService,
  WfsService,
  KvsService,
  OsmService,
  BingMapsService,
  WmsService,
  WmtsService,
  QaptService,
  KorrindService,
  FennicService,
  TerrainHeightMapService,
  SearchBackendService,
  CalveraCatalogService,
  GeoprocessingService,
  WmsQuobeService,
  ZentroPlatformWmsService,
  ZentroPlatformService,
  GeoJsonService,
  GeoJsonInMemoryService,
  SimpleImageService,
  HerePlacesService,
  HereService,
  VectorService,
] as const;

/** Which kind serves a service record, by its type. */
export const baseServiceFactoryPatterns = byType<ServiceModel>(serviceKinds);

/**
 * The union follows from the list, so it grows with every kind added there.
 */
export type ServiceRecord = AnyOf<KindRecord<(typeof serviceKinds)[number]>>;

/** What every service model offers, and what most do. For the rest, ask the kind: `WfsService.is(model)`. */
export interface ServiceModel {
  toAsset(): Promise<ServiceRecord>;
  /**
   * The id is answered at once, while the other methods give promises.
   */
  getId(): string | undefined;
  getType(): Promise<string | undefined>;
  _getName?(): Promise<string | undefined>;
  /**
   * The methods marked optional are missing from some kinds: a database, a key-value store and
   * in-memory GeoJSON have no address. Callers need an optional call here.
   */
  getUrl?(): Promise<string | undefined>;
  /**
   * Null means that this service has no metadata; a missing method means that its kind does not
   * know the notion.
   */
  getServiceMetadata?(): Promise<ModelOf<'serviceMetadata'> | null>;
  getEndpointMetadata?(): Promise<ModelOf<'endpointMetadata'> | null>;
}
/**
 * These types are computed from the kinds, so a change in a member table reaches their users
 * without an edit here.
 */
export type WmsServiceModel = KindModel<typeof WmsService>;
export type WfsServiceModel = KindModel<typeof WfsService>;
export type WmtsServiceModel = KindModel<typeof WmtsService>;
export type QaptServiceModel = KindModel<typeof QaptService>;
export type DbServiceModel = KindModel<typeof DbService>;
