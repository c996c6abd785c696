import { Feature, MetadataDecoratedFeature } from '../../geo';
import { InternalToGeoJson } from '../../geo/formats';
import { isPlainObject, type PlainObject } from '../../kernel/checks';
import type { Translator } from '../../kernel/contracts';
import { bodyOnly, createHttpClient, failFromStatus, type HttpError } from '../../kernel/http';
import { getLogger } from '../../kernel/logging';
import { PromiseMemo } from '../../kernel/memoizator';
import { ownMember } from '../../kernel/objects';
import { escapeMarkup, showMarkup } from '../../view/markup';
import { asText, compileTemplate, type TextTemplate } from './text-template';

const kinds = ['resultlist', 'tooltip', 'detailed'] as const;
export type TemplateKind = (typeof kinds)[number];

/** A GeoJSON feature, as far as the choice of a template goes. */
interface FeatureRecord {
  readonly properties?: PlainObject | null;
}

export interface TemplateManagerInputs {
  readonly i18nCoreTranslator: Translator;
  readonly i18nControlsTranslator: Translator;
  /** Answers the text of a file in the page's own folder. */
  readonly readFile?: (path: string) => Promise<unknown>;
  readonly moreInfoPanel?: HTMLElement;
}

const logger = getLogger('TemplateManager');
const descriptorPath = 'resources/templates/templates.json';
const shippedDescriptor = {
  default: { default: { resultlist: 'resources/templates/default.resultlist.tmpl' } },
};

/** An entry names each file, or the beginning that the names of all three share. */
function pathOf(entry: unknown, kind: TemplateKind): string | undefined {
  const path = typeof entry === 'string' ? `${entry}.${kind}.tmpl` : ownMember(entry, kind);
  return typeof path === 'string' ? path : undefined;
}

const membersOf = (value: unknown): unknown[] => (isPlainObject(value) ? Object.values(value) : []);

const lowerCased = (value: unknown): string => asText(value).toLowerCase();

/** The text as markup, with the first place marked at which the search text stands, whatever its case. */
function highlight(text: string, searchText: string): string {
  const found = new RegExp(searchText.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'iu').exec(text);
  if (found === null) return escapeMarkup(text);
  const [before, after] = [text.slice(0, found.index), text.slice(found.index + found[0].length)];
  const match = `<span class="webgis-search-match">${escapeMarkup(found[0])}</span>`;
  return escapeMarkup(before) + match + escapeMarkup(after);
}

/** Writes the markup of a hit with the deployment's templates, which a descriptor names by service type and layer. */
export class TemplateManager {
  private descriptor: unknown = shippedDescriptor;
  /** By path. A file that has not arrived yet counts as missing. */
  private readonly templates = new Map<string, TextTemplate>();
  private readonly failedPaths = new Set<string>();
  private readonly files = new PromiseMemo<string, unknown>();
  private readonly readFile: (path: string) => Promise<unknown>;
  private ready: Promise<this> | undefined;

  constructor(private readonly inputs: TemplateManagerInputs) {
    this.readFile = inputs.readFile ?? bodyOnly(createHttpClient(failFromStatus()));
  }

  /** Done when the descriptor is there and its files have been asked for. Again, it asks for what failed to come. */
  readonly initialize = (): Promise<this> => {
    this.ready = this.load();
    return this.ready;
  };

  readonly getReadyPromise = (): Promise<this> => {
    if (this.ready === undefined) {
      throw new Error('No ready promise pending yet. Template manager has not been initialized');
    }
    return this.ready;
  };

  /** With a search text, templates find the description in `data.match`, as markup, with that text marked. */
  readonly getTemplateForType = (
    kind: TemplateKind,
    feature: Feature | FeatureRecord,
    searchText?: string,
  ): string => {
    const record = feature instanceof Feature ? InternalToGeoJson<FeatureRecord>([feature])[0]! : feature;
    const { description, Title, name, serviceType, type } = record.properties ?? {};
    const text = asText(description ?? Title ?? name);
    const data = searchText === undefined ? record : { ...record, match: highlight(text, searchText) };

    const isDecorated = feature instanceof MetadataDecoratedFeature;
    const defaults = ownMember(this.descriptor, 'default');
    const fallback = ownMember(defaults, 'default');
    const group =
      ownMember(this.descriptor, isDecorated ? feature.getServiceType() : lowerCased(serviceType)) ??
      defaults;
    const entry =
      ownMember(group, isDecorated ? feature.getLayerId() : lowerCased(type)) ?? ownMember(group, 'default');
    return (
      this.render(pathOf(entry, kind), data) ??
      this.render(pathOf(fallback, kind), data) ??
      this.inputs.i18nCoreTranslator.getTranslation('TemplateManager', `No default ${kind} template`)
    );
  };

  readonly fillMoreInfoPanel = (markup?: string): void => {
    const { moreInfoPanel, i18nControlsTranslator } = this.inputs;
    if (moreInfoPanel === undefined) return;
    const noResult = i18nControlsTranslator.getTranslation('Bootstrap.SearchBar', 'Nothing found.');
    showMarkup(moreInfoPanel, markup || `<span id="noSearchResultInfo">${escapeMarkup(noResult)}</span>`);
  };

  /** A descriptor that is no JSON fails, but hits keep their rows: the shipped one stands in, as for a missing one. */
  private async load(): Promise<this> {
    const descriptor = (await this.read(descriptorPath)) ?? shippedDescriptor;
    try {
      this.descriptor = typeof descriptor === 'string' ? JSON.parse(descriptor) : descriptor;
    } finally {
      const entries = membersOf(this.descriptor).flatMap(membersOf);
      const paths = entries.flatMap((entry) => kinds.flatMap((kind) => pathOf(entry, kind) ?? []));
      for (const path of new Set(paths)) this.loadTemplate(path).catch((error) => this.report(path, error));
    }
    return this;
  }

  /** Nothing for a file that did not come. That the server has none is kept as its answer. */
  private read(path: string): Promise<unknown> {
    const ask = () =>
      this.readFile(path).catch((error: HttpError) =>
        error.status === 404 ? undefined : Promise.reject(error),
      );
    return this.files.get(path, ask).catch(() => undefined);
  }

  private async loadTemplate(path: string): Promise<void> {
    // An entry in the short form need not have all three files.
    const body = await this.read(path);
    if (body === undefined) return;
    // Servers call files with an ending that they don't know binary.
    this.templates.set(path, compileTemplate(body instanceof Blob ? await body.text() : String(body)));
  }

  private render(path: string | undefined, data: object): string | undefined {
    if (path === undefined) return undefined;
    try {
      return this.templates.get(path)?.(data);
    } catch (error) {
      this.report(path, error);
      return undefined;
    }
  }

  /** Once, not for each row. */
  private report(path: string, error: unknown): void {
    if (!this.failedPaths.has(path)) logger.warn(`The template ${path} counts as missing`, error);
    this.failedPaths.add(path);
  }
}
