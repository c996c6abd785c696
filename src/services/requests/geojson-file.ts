import type * as GeoJson from 'geojson';
import {
  type CoordinatesTransformer,
  type CrsBase,
  crsCodeOf,
  EmptyGeometry,
  Feature,
  type Geometry,
  transformFeatures,
} from '../../geo';
import { GeoJsonToInternal, InternalToGeoJson, parseGeoJson, readableFeatures } from '../../geo/formats';
import { checkThat, isObject, isPlainObject, type PlainObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { beginsAsPage, createHttpClient, failFromStatus } from '../../kernel/http';
import { isEqual, ownAtPath, ownMember } from '../../kernel/objects';
import { SerialQueue } from '../../kernel/queues';
import { mapInSteps, Turns } from '../../kernel/turns';
import { asTextOrValue } from './answers';

/** A feature as the file has it, with members and values that ours may not hold. */
type StoredFeature = GeoJson.Feature<GeoJson.Geometry | null>;

/** Puts features into a document like the one that was read. */
type Form = (features: readonly StoredFeature[]) => unknown;

const client = createHttpClient(failFromStatus());

const isFeature = (item: unknown): item is StoredFeature =>
  isPlainObject(item) && (item.type ?? 'Feature') === 'Feature';

function takeApart(document: unknown): { features: StoredFeature[]; form: Form } {
  if (Array.isArray(document)) {
    const others = document.filter((item) => !isFeature(item));
    return { features: document.filter(isFeature), form: (features) => [...features, ...others] };
  }
  // The box around the features would be wrong after a change.
  const { bbox: _box, ...members }: PlainObject = isPlainObject(document) ? document : {};
  if (members.type === 'Feature') {
    const form: Form = (features) => (features.length === 1 ? features[0] : features);
    return { features: [document as StoredFeature], form };
  }
  if (!Array.isArray(members.features)) throw new Error('The file holds no GeoJSON features');
  const { features, form } = takeApart(members.features);
  return { features, form: (written) => ({ ...members, features: form(written) }) };
}

/**
 * A document that is written back with all digits of its whole numbers, also of those beyond our precision, where the
 * web view can do that. Nothing when there are no such numbers.
 */
function parseVerbatim(text: string): unknown {
  const { rawJSON } = JSON as { rawJSON?: (source: string) => unknown };
  if (rawJSON === undefined || !/[^\d.]\d{16}/.test(text)) return undefined;
  return JSON.parse(text, (_key, value, context?: { source?: string }) =>
    /^-?\d{16,}$/.test(context?.source ?? '') ? rawJSON(context!.source!) : value,
  );
}

/** A value that is still what was read goes back as it came, with the digits that the reading rounded off. */
function keepingDigits(
  properties: StoredFeature['properties'],
  stored: unknown,
): StoredFeature['properties'] {
  const entries = Object.entries(properties ?? {}).map(([name, value]) => {
    const before = ownMember(stored, name);
    const isUnchanged = isObject(before) && isEqual(JSON.parse(JSON.stringify(before)), value);
    return [name, isUnchanged ? before : value];
  });
  return Object.fromEntries(entries);
}

const crsNameOf = (item: unknown): unknown => ownAtPath(item, 'crs.properties.name');

function withUsableId({ id, ...feature }: StoredFeature): GeoJson.Feature {
  const isUsable = typeof id === 'number' || (typeof id === 'string' && id !== '');
  return { ...feature, ...(isUsable && { id }) } as GeoJson.Feature;
}

const failure = (action: 'retreive' | 'save', cause: unknown): Error =>
  new Error(`InvalidResponse: Error while ${action} the features ${errorText(cause)}`, { cause });

/** One document that is read and written whole. Writes take turns, and what they don't touch goes back as it came. */
export class GeoJsonFile {
  private readonly writes = new SerialQueue();
  private readonly storedFeatures = new WeakMap<Feature, StoredFeature>();
  /** A way there and back through another CRS would change the last digits. */
  private readonly storedGeometries = new WeakMap<Geometry, StoredFeature['geometry']>();
  private form: Form = (features) => features;
  private crsName: unknown;

  /** @param crs of all such files: longitude, then latitude */
  constructor(
    private readonly address: string,
    private readonly crs: CrsBase,
    private readonly transformer: Pick<CoordinatesTransformer, 'transformGeometry'>,
  ) {}

  read(crs = this.crs): Promise<Feature[]> {
    return this.download(crs, 'no-cache');
  }

  /** The features may stand in any CRS, each in its own. */
  replace(features: readonly Feature[]): Promise<void> {
    return this.writes.run(() => this.upload(features, []));
  }

  /** Reads, changes and writes in one turn, and never from a copy: that would undo what was written since. */
  change(edit: (stored: readonly Feature[]) => readonly Feature[], crs = this.crs): Promise<void> {
    return this.writes.run(async () => {
      const stored = await this.download(crs, 'no-store');
      await this.upload(edit(stored), stored);
    });
  }

  private async download(crs: CrsBase, cache: RequestCache): Promise<Feature[]> {
    try {
      const { entity } = await client({ path: this.address, cache });
      const text = String(await asTextOrValue(entity));
      const turns = new Turns();
      const document = await turns.run(parseGeoJson(text));
      const usable = await turns.run(readableFeatures(takeApart(document).features.map(withUsableId)));
      const read = await turns.run(
        mapInSteps(usable, (each) => GeoJsonToInternal(each, this.crs)[0] as Feature),
      );
      const { features: stored, form } = takeApart(parseVerbatim(text) ?? document);
      const features = await transformFeatures(read, crs, this.transformer, turns);
      this.form = form;
      this.crsName = crsNameOf(document) ?? crsNameOf(stored[0]);
      features.forEach((feature, index) => {
        const origin = stored[index]!;
        this.storedFeatures.set(feature, origin);
        if (feature.getGeometry() !== EmptyGeometry)
          this.storedGeometries.set(feature.getGeometry(), origin.geometry);
      });
      return features;
    } catch (error) {
      throw failure('retreive', error);
    }
  }

  private async upload(features: readonly Feature[], before: readonly Feature[]): Promise<void> {
    const predecessors = new Map(
      before.map((feature) => [feature.getId(), this.storedFeatures.get(feature)]),
    );
    predecessors.delete(null);
    const written = await Promise.all(
      features.map(
        (feature) =>
          this.storedFeatures.get(feature) ?? this.write(feature, predecessors.get(feature.getId())),
      ),
    );
    const entity = JSON.stringify(this.form(written));
    try {
      const headers = { 'Content-Type': 'application/json' };
      const answer = await client({ path: this.address, method: 'PUT', headers, entity });
      if (typeof answer.entity === 'string' && beginsAsPage(answer.entity)) {
        throw new Error('A web page came in place of the answer');
      }
    } catch (error) {
      throw failure('save', error);
    }
  }

  /** Without a geometry of its own the feature keeps its predecessor's, which may be one that we can't read. */
  private async write(feature: Feature, predecessor: StoredFeature | undefined): Promise<StoredFeature> {
    const geometry = feature.getGeometry();
    const kept =
      geometry === EmptyGeometry ? (predecessor?.geometry ?? null) : this.storedGeometries.get(geometry);
    const moved =
      kept === undefined ? await this.transformer.transformGeometry(geometry, this.crs) : EmptyGeometry;
    const [own] = InternalToGeoJson<StoredFeature>([new Feature(moved, feature.getProperties())]);
    if (kept === undefined) this.checkPlace(own!.geometry, crsNameOf(predecessor) ?? this.crsName);
    const { bbox: _box, ...members } =
      predecessor ??
      ({
        type: 'Feature' as const,
        id: feature.getId() ?? undefined,
        crs: { type: 'name', properties: { name: this.crs.getCode() } },
      } as Partial<StoredFeature>);
    return {
      ...members,
      type: 'Feature',
      properties: keepingDigits(own!.properties, members.properties),
      geometry: kept ?? own!.geometry,
    };
  }

  /** Degrees would land among the metres of a file that names another system. */
  private checkPlace(geometry: unknown, crsName: unknown): void {
    const isOurs = typeof crsName !== 'string' || ['CRS:84', 'EPSG:4326'].includes(crsCodeOf(crsName));
    checkThat(isOurs, `the file takes no geometries, since its coordinates are in ${crsName}`);
    // JSON writes infinities so.
    checkThat(!JSON.stringify(geometry).includes('null'), 'the geometry has no place in degrees');
  }
}
