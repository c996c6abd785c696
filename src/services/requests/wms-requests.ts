/*
 * Writes the query string of a WMS request for a picture or for what lies under a pixel. The
 * version picks a row of `dialects`, the query type picks a function of `ownPairs`, and
 * `createWmsQuery` joins their pairs to the shared ones. Pairs without a value are dropped at the
 * end, so optional parameters can be handed through as undefined. The box is written as given, so
 * the caller has to bring it into the right axis order first.
 */
import type { Box } from '../../geo';
import { checkThat } from '../../kernel/checks';
import { rowOf } from '../../kernel/factories';

/** What differs between the versions of WMS. */
const dialects = {
  '1.3.0': { crs: 'CRS', x: 'I', y: 'J', hasStyleSheets: false, noLayers: 'Invalid layerNames  provided' },
  '1.1.1': { crs: 'SRS', x: 'X', y: 'Y', hasStyleSheets: true, noLayers: 'Invalid layerNames provided' },
};
type Dialect = (typeof dialects)[keyof typeof dialects];

export interface WmsParameters {
  readonly layerNames: readonly string[];
  /** In the axis order that the version wants. */
  readonly bbox: Box;
  readonly width: number;
  readonly height: number;
  readonly crsCode: string;
  readonly styles: readonly string[];
  /** Of the picture. */
  readonly format: string;

  /**
   * Read for "getFeatureInfo", which requires numbers for `x` and `y`.
   */
  readonly x?: number | undefined;
  readonly y?: number | undefined;
  readonly infoFormat?: string | undefined;
  readonly maxFeatures?: number | undefined;

  /**
   * Read for "getMap"; another query type ignores them without an error.
   */
  readonly transparent?: string | undefined;
  readonly bgColor?: string | undefined;
  readonly time?: string | undefined;
  readonly sld?: string | undefined;
  readonly sldBody?: string | undefined;
}

/**
 * A list ends up joined by commas, so [47, 8, 48, 9] is written as 47,8,48,9.
 */
type Pairs = Record<string, string | number | readonly (string | number)[] | undefined>;

/**
 * The keys must be in lower case, because the query type is lowered before the lookup.
 */
const ownPairs: Readonly<Record<string, (parameters: WmsParameters, dialect: Dialect) => Pairs>> = {
  // Version 1.3.0 drops `sld` and `sldBody` silently, as spreading `false` adds nothing.
  getmap: ({ transparent, bgColor, sld, sldBody, time }, { hasStyleSheets }) => ({
    TRANSPARENT: transparent,
    BGCOLOR: bgColor,
    ...(hasStyleSheets && { SLD: sld, SLDBODY: sldBody }),
    TIME: time,
  }),
  // Rounding down keeps the pixel that was hit: 10.6 lies in pixel 10, while the nearest whole
  // number would name its neighbour.
  getfeatureinfo: ({ x, y, layerNames, infoFormat, maxFeatures }, dialect) => {
    checkThat(typeof x === 'number', 'Invalid x provided.');
    checkThat(typeof y === 'number', 'Invalid y provided.');
    // A finger lands between pixels; services take whole ones only.
    return {
      [dialect.x]: Math.floor(x),
      [dialect.y]: Math.floor(y),
      QUERY_LAYERS: layerNames,
      INFO_FORMAT: infoFormat,
      FEATURE_COUNT: maxFeatures,
    };
  },
};

/** No more than would end or change the value: some services do not decode ":", "," and "/". */
const encodeValue = (value: string): string => value.replace(/[%&#+\s]/g, encodeURIComponent);

/** The query of a "getMap" or "getFeatureInfo" request. */
export function createWmsQuery(version: string, queryType: string, parameters: WmsParameters): string {
  const dialect = rowOf(dialects, version);
  const { layerNames, bbox, width, height, crsCode, styles, format } = parameters;
  checkThat(typeof queryType === 'string', 'Invalid queryType provided');
  checkThat(Array.isArray(layerNames), dialect.noLayers);
  checkThat(Array.isArray(bbox), 'Invalid bbox provided');
  checkThat(typeof width === 'number', 'Invalid width provided');
  checkThat(typeof height === 'number', 'Invalid height provided');
  checkThat(typeof crsCode === 'string', 'Invalid crsCode provided');
  checkThat(Array.isArray(styles), 'Invalid styles provided');
  checkThat(typeof format === 'string', 'Invalid format provided');
  // The case of the query type is free for the lookup, but REQUEST keeps the caller's spelling.
  const kind = queryType.toLowerCase();
  // An own key is demanded, or an inherited name such as "constructor" would pass as a query type.
  if (!Object.hasOwn(ownPairs, kind)) throw new Error('Unsupported query type');
  // The pairs are written in this order, with those of the query type last.
  const pairs: Pairs = {
    VERSION: version,
    SERVICE: 'WMS',
    REQUEST: queryType,
    [dialect.crs]: crsCode,
    HEIGHT: height,
    WIDTH: width,
    LAYERS: layerNames,
    STYLES: styles,
    FORMAT: format,
    BBOX: bbox,
    ...ownPairs[kind]!(parameters, dialect),
  };
  // An empty list is no missing value: without styles the query still says "STYLES=".
  return Object.entries(pairs)
    .filter(([, value]) => value !== undefined && value !== null)
    .map(([key, value]) => `${key}=${encodeValue(String(value))}`)
    .join('&');
}
