/*
 * Keeps a table from pairs of format names to the functions that translate between them. The
 * entries are put into a map once, in the constructor, and each lookup goes through `find`, which
 * checks the names and answers equal names without the map. Callers take either a plain translator
 * or one that works in turns; where an entry has none of the latter, the plain one is wrapped to
 * look the same. `createFormatTranslators` builds a repository from the built-in entries and those
 * given.
 */
import { InvalidArgument, isObject } from '../../kernel/checks';
import type { Turns } from '../../kernel/turns';
import type { CrsBase } from '../crs';
import {
  PelloraWmsGetFeatureInfoXmlToInternalTranslator,
  QaptFeatureInfoResponseToInternalTranslator,
} from './feature-info';
import {
  GeoJsonToInternal,
  InternalToGeoJson,
  readGeoJsonAnswer,
  WfsGeoJsonResponseToInternalTranslator,
} from './geojson';
import { readGmlInTurns, WfsGml3ToGeoJsonTranslator, WfsGml3ToInternalTranslator } from './gml';
import { PlainWithWktGeometryToInternalTranslator, readPlainRecords } from './plain-records';

/** Makes a list in one format of a source in another. What it takes besides the source is its own affair. */
export type FormatTranslator<R = unknown> = (
  source: unknown,
  crs?: CrsBase | undefined,
  customizerOrOptions?: unknown,
) => R[];

/** The same for a source of any size: the page answers meanwhile. */
export type TranslatorInTurns<R = unknown> = (
  turns: Turns,
  source: unknown,
  crs: CrsBase,
  options?: unknown,
) => Promise<R[]>;

/**
 * One row of the table. The source is typed loosely here because the rows read different things:
 * texts, documents, objects or lists.
 */
export interface TranslatorEntry {
  readonly input: string;
  readonly output: string;
  // biome-ignore lint/suspicious/noExplicitAny: each translator names the source that it reads.
  readonly translator: (source: any, ...more: any[]) => unknown[];
  /** Without it, a large source is translated in one go. */
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  readonly inTurns?: (turns: Turns, source: any, crs: CrsBase, options?: any) => Promise<unknown[]>;
}

/**
 * The line break keeps pairs apart that would otherwise run together: 'a' with 'bc' and 'ab' with
 * 'c' would both be 'abc'.
 */
const keyOf = (input: string, output: string): string => `${input}\n${output}`;

/** Finds the translator between two formats by their exact names. Of two entries for one pair the later counts. */
export class FormatTranslatorRepository {
  private readonly entries = new Map<string, TranslatorEntry>();

  constructor(translatorMetadata: readonly TranslatorEntry[]) {
    if (!Array.isArray(translatorMetadata)) {
      throw new InvalidArgument('Invalid translatorMetadata provided');
    }
    for (const entry of translatorMetadata as readonly TranslatorEntry[]) {
      if (!isObject(entry)) throw new InvalidArgument('Invalid translator provided');
      // A later `set` replaces the whole entry, `inTurns` included, so the two functions of
      // different entries are never mixed.
      this.entries.set(keyOf(entry.input, entry.output), entry);
    }
  }

  /**
   * An arrow function in a field keeps its `this`, so callers can take it off the repository by
   * destructuring. The same holds for the two getters below.
   */
  readonly hasTranslator = (input: string, output: string): boolean => this.find(input, output) !== undefined;

  readonly getTranslator = <R = unknown>(input: string, output: string): FormatTranslator<R> => {
    const translator = this.find(input, output);
    if (translator === undefined) throw new Error('Translator does not exist');
    // The cast is the caller's word: nothing checks at run time that the list holds what `R` says.
    return translator as FormatTranslator<R>;
  };

  readonly getTranslatorInTurns = <R = unknown>(input: string, output: string): TranslatorInTurns<R> => {
    // This comes first for its checks: wrong names or an unknown pair throw here at once, and not
    // later through a promise.
    const translate = this.getTranslator<R>(input, output);
    const inTurns = this.entries.get(keyOf(input, output))?.inTurns as TranslatorInTurns<R> | undefined;
    // The wrapper drops `turns` and passes on the rest. Being async, it turns an error thrown by
    // the translator into a rejected promise, as callers of the other kind expect.
    return inTurns ?? (async (_turns, ...given) => translate(...given));
  };

  private find(input: string, output: string): TranslatorEntry['translator'] | undefined {
    if (typeof output !== 'string') throw new InvalidArgument('Invalid output provided');
    if (typeof input !== 'string') throw new InvalidArgument('Invalid input provided');
    // Equal names give back the very same source, neither copied nor put into a list, even for
    // names that no entry knows. Otherwise the spelling must match exactly, so 'GML3' doesn't find
    // 'gml3'.
    return input === output ? (source) => source : this.entries.get(keyOf(input, output))?.translator;
  }
}

/**
 * Shared by all the names in `jsonFormats`; only the input is filled in for each.
 */
const geoJsonAnswers: Omit<TranslatorEntry, 'input'> = {
  output: 'internal',
  translator: WfsGeoJsonResponseToInternalTranslator(GeoJsonToInternal),
  // `readGeoJsonAnswer` gives steps, and `turns.run` decides when each is taken.
  inTurns: (turns, answer, crs) => turns.run(readGeoJsonAnswer(answer, GeoJsonToInternal, crs)),
};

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

/**
 * Each GML name gives two entries, one for each output, so the seven names make fourteen. Only
 * those to 'internal' can work in turns. A new spelling of a format needs no more than a line in
 * one of the lists above.
 */
const entries: readonly TranslatorEntry[] = [
  ...gmlFormats.flatMap((input) => [
    { input, output: 'geojson', translator: WfsGml3ToGeoJsonTranslator },
    { input, output: 'internal', translator: WfsGml3ToInternalTranslator, inTurns: readGmlInTurns },
  ]),
  ...jsonFormats.map((input) => ({ input, ...geoJsonAnswers })),
  { input: 'text/xml', output: 'internal', translator: PelloraWmsGetFeatureInfoXmlToInternalTranslator },
  {
    input: 'plain',
    output: 'internal',
    translator: PlainWithWktGeometryToInternalTranslator,
    // What is left after `turns` is the source, the CRS and the options, in the order in which
    // `readPlainRecords` takes them.
    inTurns: (turns, ...given) => turns.run(readPlainRecords(...given)),
  },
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
