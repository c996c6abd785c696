/*
 * Turns features of the map into the GeoJSON objects that scripts receive, in the CRS of the
 * display. Features are grouped by their own CRS, each group is transformed in one call, and the
 * results are then written in the order of the input. Geometry that has no finite place is
 * replaced by null, while its feature stays in the list.
 */
import type * as GeoJson from 'geojson';
import { type CrsBase, EmptyGeometry, type Feature, transformFeatures } from '../geo';
import { InternalToGeoJson, type WrittenFeature } from '../geo/formats/geojson';
import { cloneObject } from '../kernel/objects';
import { Turns } from '../kernel/turns';
import type { ApiFeature } from './contract/geojson';
import type { ApiRooms } from './inputs';

/** The one way by which features leave the API. It keeps their order. */
export type GeoJsonOutput = (features: readonly Feature[]) => Promise<ApiFeature[]>;

export interface GeoJsonOutputInputs {
  readonly models: Pick<ApiRooms['models'], 'coordinatesTransformer'>;
  readonly workspace: Pick<ApiRooms['workspace'], 'currentCrsProvider'>;
}

export const createGeoJsonOutput =
  ({ models, workspace }: GeoJsonOutputInputs): GeoJsonOutput =>
  async (features) => {
    // Read once for each call, so all features of an answer are in the same CRS.
    const displayCrs = await workspace.currentCrsProvider.getCurrentDisplayCrs();
    // Leads from a feature to its transformed copy, which lets the writing follow the input
    // instead of the groups. A feature without geometry is missing here and is written as it is.
    const moved = new Map<Feature, Feature>();
    for (const group of groupByCrs(features)) {
      const results = await transformFeatures(group, displayCrs, models.coordinatesTransformer);
      // Results are matched by index, so the transformation has to answer one for each feature in
      // the same order.
      for (const [index, feature] of group.entries()) moved.set(feature, results[index]!);
    }
    const turns = new Turns();
    const written: ApiFeature[] = [];
    for (const feature of features) {
      if (turns.isOver()) await turns.next();
      written.push(...InternalToGeoJson([moved.get(feature) ?? feature], null, toApiFeature));
    }
    return written;
  };

/** Those that have a place. */
function groupByCrs(features: readonly Feature[]): Iterable<Feature[]> {
  // Keyed by the CRS object itself: two objects for one CRS make two groups.
  const groups = new Map<CrsBase, Feature[]>();
  for (const feature of features) {
    if (feature.getGeometry() === EmptyGeometry) continue;
    const group = groups.get(feature.getCRS()) ?? [];
    groups.set(feature.getCRS(), group);
    group.push(feature);
  }
  return groups.values();
}

/** What lies far outside a projection comes out of it as infinities. */
export function hasPlace(item: GeoJson.GeoJSON<GeoJson.Geometry | null>): boolean {
  // A missing geometry passes, as there is nothing in it to refuse.
  if (item === null) return true;
  if (item.type === 'FeatureCollection') return item.features.every(hasPlace);
  if (item.type === 'Feature') return hasPlace(item.geometry);
  if (item.type === 'GeometryCollection') return item.geometries.every(hasPlace);
  return areFinite(item.coordinates);
}

/**
 * Goes down through any depth of nesting. One bad number is enough: [[0, 1], [Infinity, 2]] fails,
 * and the whole geometry goes with it.
 */
const areFinite = (part: unknown): boolean =>
  Array.isArray(part) ? part.every(areFinite) : Number.isFinite(part);

/** The properties are copied: the map draws by the feature's own. */
const toApiFeature = (feature: Feature, { geometry }: WrittenFeature): ApiFeature => ({
  type: 'Feature',
  id: feature.getId(),
  properties: cloneObject(feature.getProperties()),
  geometry: hasPlace(geometry) ? geometry : null,
});
