/*
 * Describes the kinds of services that a configuration may name, each a closed record told apart
 * by its type. The member maps at the top and further down are spread into several kinds. They
 * stay unexported, since every export here becomes a kind that the document's list of services
 * admits.
 */
import { boolean, choice, closed, listOf, number, open, text } from './authoring';

/**
 * Spread among the required members, so kinds that use it need both an id and a name.
 */
const named = { id: text, name: text };
const texts = listOf(text);

export const osmService = closed(
  { type: choice('osmService'), ...named, url: text },
  { availability: boolean, subdomains: texts, attribution: text },
);

/**
 * Here subdomains is a single text, while osmService takes a list of texts. The language must have
 * exactly three characters: "eng" passes, "en" does not.
 */
export const hereService = closed(
  { type: choice('hereService'), ...named, url: text, appCode: text, appId: text },
  {
    subdomains: text,
    attribution: text,
    base: choice('base', 'aerial', 'traffic'),
    language: { ...text, minLength: 3, maxLength: 3 },
    mapId: text,
    tileType: choice(
      'maptile',
      'basetile',
      'alabeltile',
      'blinetile',
      'labeltile',
      'linetile',
      'streettile',
      'trucktile',
      'truckonlytile',
      'xbasetile',
      'traffictile',
      'flowbasetile',
      'flowlabeltile',
      'flowtile',
    ),
    tileSize: number,
    tileFormat: choice('png', 'png8', 'jpg'),
  },
);

/**
 * The key is required and the url optional, the reverse of most other kinds, which need a url.
 */
export const bingMapsService = closed(
  { type: choice('bingMapsService'), ...named, key: text },
  { url: text },
);

export const qaptService = closed(
  { type: choice('qaptService'), ...named, url: text },
  { attribution: text, application: text, serviceMetadata: text, omitCrsDetection: boolean },
);

export const wmsService = closed(
  { type: choice('wmsService'), ...named, url: text },
  { attribution: text, serviceMetadata: text, omitCrsDetection: boolean },
);

const axes = choice('enu', 'neu');

export const wfsService = closed(
  { type: choice('wfsService'), ...named, url: text },
  {
    serviceMetadata: text,
    endpointMetadata: open({}, { providesAccessControlHeaders: boolean, connectionId: text }),
    expectsInputWithAxes: axes,
    providesOutputWithAxes: axes,
  },
);

export const wmtsService = closed(
  { type: choice('wmtsService'), ...named, url: text },
  { capabilitiesUrl: text, attribution: text, subdomains: texts, serviceMetadata: text },
);

/**
 * Exactly four numbers, as both limits are 4. Their order is not checked.
 */
const box = { ...listOf(number), minItems: 4, maxItems: 4 };
const threeDimensional = {
  configurationUrl: text,
  baseUrl: text,
  bbox: box,
  attribution: text,
  subdomains: texts,
};

export const fennicService = closed(
  { type: choice('fennicService'), ...named, url: text },
  { ...threeDimensional, blob: text },
);

/**
 * The two levels are not compared with each other.
 */
export const korrindService = closed(
  { type: choice('korrindService'), ...named, url: text },
  { ...threeDimensional, minlevel: number, maxlevel: number },
);

export const searchBackendService = closed({ type: choice('searchBackendService'), ...named, url: text });

/**
 * With no second map, every member is required, username and password included.
 */
export const calveraCatalogService = closed({
  type: choice('calveraCatalogService'),
  ...named,
  url: text,
  username: text,
  password: text,
});

/**
 * The type is "db", not the constant's name, and the name is optional here.
 */
export const dbService = closed(
  { type: choice('db'), id: text, connectionString: text },
  { name: text, dbType: choice('gpkg'), serviceMetadata: text },
);

/**
 * The type to write is "syncService", which differs from the constant's name.
 */
export const synchronizationService = closed({ type: choice('syncService'), ...named, url: text });

/**
 * Has no name member, so a record that gives one is refused.
 */
export const kvsService = closed({ type: choice('kvsService'), id: text, storageId: text });
