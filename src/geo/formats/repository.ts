import { InvalidArgument, isObject } from '../../kernel/checks';
import type { CrsBase } from '../crs';
import {
  PelloraWmsGetFeatureInfoXmlToInternalTranslator,
  QaptFeatureInfoResponseToInternalTranslator,
} from './feature-info';
import { GeoJsonToInternal, InternalToGeoJson, WfsGeoJsonResponseToInternalTranslator } from './geojson';
import { WfsGml3ToGeoJsonTranslator, WfsGml3ToInternalTranslator } from './gml';
import { PlainWithWktGeometryToInternalTranslator } from './plain-records';

/** Makes a list in one format of a source in another. What it takes besides the source is its own affair. */
export type FormatTranslator<R = unknown> = (
  source: unknown,
  crs?: CrsBase | undefined,
  customizerOrOptions?: unknown,
) => R[];

export interface TranslatorEntry {
  readonly input: string;
  readonly output: string;
  // biome-ignore lint/suspicious/noExplicitAny: each translator names the source that it reads.
  readonly translator: (source: any, ...more: any[]) => unknown[];
}

const keyOf = (input: string, output: string): string => `${input}\n${output}`;

/** Finds the translator between two formats by their exact names. Of two entries for one pair the later counts. */
export class FormatTranslatorRepository {
  private readonly translators = new Map<string, TranslatorEntry['translator'] | undefined>();

  constructor(translatorMetadata: readonly TranslatorEntry[]) {
    if (!Array.isArray(translatorMetadata)) {
      throw new InvalidArgument('Invalid translatorMetadata provided');
    }
    for (const entry of translatorMetadata as readonly TranslatorEntry[]) {
      if (!isObject(entry)) throw new InvalidArgument('Invalid translator provided');
      this.translators.set(keyOf(entry.input, entry.output), entry.translator);
    }
  }

  readonly hasTranslator = (input: string, output: string): boolean => this.find(input, output) !== undefined;

  readonly getTranslator = <R = unknown>(input: string, output: string): FormatTranslator<R> => {
    const translator = this.find(input, output);
    if (translator === undefined) throw new Error('Translator does not exist');
    return translator as FormatTranslator<R>;
  };

  private find(input: string, output: string): TranslatorEntry['translator'] | undefined {
    if (typeof output !== 'string') throw new InvalidArgument('Invalid output provided');
    if (typeof input !== 'string') throw new InvalidArgument('Invalid input provided');
    return input === output ? (source) => source : this.translators.get(keyOf(input, output));
  }
}

const readGeoJsonAnswer = WfsGeoJsonResponseToInternalTranslator(GeoJsonToInternal);

/** As services name them. */
const gmlFormats = [
  'gml3',
  'gml32',
  'text/xml; subtype=gml/3.1.1',
  'text/xml; subtype=gml/3.2',
  'text/xml; subtype=gml/3.2.1',
  'application/gml+xml; version=3.1',
  'application/gml+xml; version=3.2',
];
const jsonFormats = [
  'application/json',
  'application/json; subtype=geojson',
  'application/geo+json',
  'application/vnd.geo+json',
];

const entries: readonly TranslatorEntry[] = [
  ...gmlFormats.flatMap((input) => [
    { input, output: 'geojson', translator: WfsGml3ToGeoJsonTranslator },
    { input, output: 'internal', translator: WfsGml3ToInternalTranslator },
  ]),
  ...jsonFormats.map((input) => ({ input, output: 'internal', translator: readGeoJsonAnswer })),
  { input: 'text/xml', output: 'internal', translator: PelloraWmsGetFeatureInfoXmlToInternalTranslator },
  { input: 'plain', output: 'internal', translator: PlainWithWktGeometryToInternalTranslator },
  { input: 'geojson', output: 'internal', translator: GeoJsonToInternal },
  { input: 'internal', output: 'geojson', translator: InternalToGeoJson },
  {
    input: 'qaptFeatureInfoResponse',
    output: 'internal',
    translator: QaptFeatureInfoResponseToInternalTranslator,
  },
];

/** The built-in entries win over those of other rooms. */
export const createFormatTranslators = (
  extendedEntries: readonly TranslatorEntry[] = [],
): FormatTranslatorRepository => new FormatTranslatorRepository([...extendedEntries, ...entries]);
