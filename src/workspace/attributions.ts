import { InvalidArgument, isAbsent, isObject, isPlainObject, type PlainObject } from '../kernel/checks';
import { AsyncFactory } from '../kernel/factories';
import type { ServiceRecord } from '../model/services/services';
import type { SourceRecord } from '../model/sources/feature-sources';
import type { HereCapabilitiesDetector } from '../services';
import { type ShownRecord, sourcesOf } from './names';

/** A credit that the map shows. Its text is markup from outside: whoever shows it cleans it first. */
export class StringValueAttributionModel {
  constructor(private readonly value: string) {
    if (typeof value !== 'string') throw new InvalidArgument('Invalid value provided');
  }

  async getValue(): Promise<string> {
    return this.value;
  }

  async getType(): Promise<'stringValueAttribution'> {
    return 'stringValueAttribution';
  }

  async toAsset() {
    return { value: this.value, type: await this.getType() };
  }
}

/** The provider's own mark, which is drawn to suit dark maps or bright ones. */
export class HereAttributionModel {
  constructor(private readonly isDarkMode: boolean) {
    if (typeof isDarkMode !== 'boolean') throw new InvalidArgument('isDarkMode must be a boolean');
  }

  async isInDarkMode(): Promise<boolean> {
    return this.isDarkMode;
  }

  async getType(): Promise<'hereAttribution'> {
    return 'hereAttribution';
  }

  async toAsset() {
    return { isInDarkMode: this.isDarkMode, type: await this.getType() };
  }
}

/** What a map without credits of its own answers. */
export const NoAttributionModel = {
  getType: async () => 'noAttribution' as const,
  toAsset: async () => ({ type: 'noAttribution' as const }),
};

export type AttributionModel = StringValueAttributionModel | HereAttributionModel | typeof NoAttributionModel;

export interface AttributionsProvider {
  /** Whom to credit for a legend entry, a dataset, a source or a service, given its record. */
  getAttributions(asset: ShownRecord): Promise<readonly AttributionModel[]>;
}

/** The credit stands in the record as a text or as a record with a value. */
function textCredit({ attribution }: PlainObject): StringValueAttributionModel {
  const text = isPlainObject(attribution) ? attribution.value : attribution;
  const required = (what: string): string =>
    `asset.attribution must be ${what} or must have a value property that is ${what}`;
  if (isAbsent(attribution)) throw new InvalidArgument('asset must have an attribution property');
  if (typeof text !== 'string') throw new InvalidArgument(required('a string'));
  if (text === '') throw new InvalidArgument(required('a non-empty string'));
  return new StringValueAttributionModel(text);
}

/** The service from which a source reads, however many sources lie between them. */
const serviceOf = ({ service, source }: SourceRecord): ServiceRecord | undefined =>
  service ?? (isAbsent(source) ? undefined : serviceOf(source));

export function createAttributionsProvider({
  hereCapabilitiesDetector,
}: {
  readonly hereCapabilitiesDetector: Pick<HereCapabilitiesDetector, 'verifyIfLayerIsInDarkMode'>;
}): AttributionsProvider {
  const creditsOfSources = async (asset: ShownRecord): Promise<AttributionModel[]> => {
    const sources = sourcesOf(asset);
    if (sources === undefined) throw new InvalidArgument('No sources or source provided');
    const parts = sources.flatMap(
      (source): PlainObject[] => source.sources ?? [source, serviceOf(source) ?? {}],
    );
    const credits = await Promise.all(parts.map(async (part) => factory.create(part)));
    return credits.flat();
  };

  const factory = new AsyncFactory<readonly AttributionModel[]>([
    { pattern: [{ style: { display: 'pins' } }], creator: () => [] },
    { pattern: [{ attribution: { type: 'string' } }], creator: (asset) => [textCredit(asset)] },
    {
      pattern: [{ type: 'hereLayer', service: { type: 'hereService' } }],
      creator: (asset) => [
        textCredit(asset.service),
        new HereAttributionModel(hereCapabilitiesDetector.verifyIfLayerIsInDarkMode(asset)),
      ],
    },
    { pattern: [{ sources: [] }], creator: creditsOfSources },
    { pattern: [{ source: {} }], creator: creditsOfSources },
    { pattern: [{ dataset: {} }], creator: creditsOfSources },
    { creator: (asset) => (isAbsent(asset.attribution) ? [] : [textCredit(asset)]) },
  ]);

  return {
    getAttributions: (asset) => {
      if (!isObject(asset)) throw new InvalidArgument('Invalid asset provided');
      return factory.create(asset);
    },
  };
}
