/*
 * Looks up the choices for an enumeration whose values are held by another source. One position of
 * the given feature is transformed to latitude and longitude, a box is laid around it, and a query
 * limited to that box is run through a dataset made for this call alone. The records found become
 * pairs of stored value and title. No result is kept here between calls.
 */
import { lastValueFrom, toArray } from 'rxjs';
import type { Data } from '../../data';
import {
  type Feature,
  type Geometry,
  GeometryCollection,
  type LatLng,
  latLngDefinition,
  latLngOf,
  Point,
  type Position,
} from '../../geo';
import { linesOf, type Structure } from '../../geo/coordinates';
import { checkThat, hasMethod, isAbsent } from '../../kernel/checks';
import { IdGen } from '../../kernel/ids';
import type { BboxFilter } from '../../model/filters/filter-tree';
import type { Models } from '../../model/models';
import { DatasetModel, QueryFsdModel } from '../../model/sources/composed-sources';
import type { DynamicEnumerationAsset, EnumerationItemRecord } from './field-helpers';

export interface EnumerationItemsInputs {
  readonly models: Pick<Models, 'modelManager' | 'crsManager' | 'coordinatesTransformer'>;
  readonly data: Pick<Data, 'searchRecordsetProvider'>;
}

/**
 * For one unit of radius: a radius of 100 reaches 0.001 degrees north and south.
 */
const degreesOfRadius = 0.00001;

/** The possible values of a dynamic enumeration are the features of another source that lie near the shown one. */
export class EnumerationItemsProvider {
  constructor(private readonly inputs: EnumerationItemsInputs) {}

  readonly getEnumerationKeyValuePairs = async (
    feature: Feature,
    { source, radius, displayPropertyId, displayPropertyName }: DynamicEnumerationAsset,
  ): Promise<EnumerationItemRecord[]> => {
    const { models, data } = this.inputs;
    const crs = await models.crsManager.getCRS(latLngDefinition);
    const start = await models.coordinatesTransformer.transformGeometry(startOf(feature.getGeometry()), crs);
    const query = new QueryFsdModel(
      await models.modelManager.getModel('featureSourceDescription', source),
      windowAround(latLngOf(start.getCoords(), crs.getAxes()), radius, crs.getCode()),
    );
    const dataset = new DatasetModel(IdGen(), [query]);
    const recordset = await data.searchRecordsetProvider.getRecordset(
      dataset,
      'internal',
      undefined,
      crs.getCode(),
    );
    // The stream must complete before anything is returned. Through toArray an empty one gives an
    // empty list, where lastValueFrom alone would reject.
    const found = await lastValueFrom(recordset.getRecords().pipe(toArray()));
    // A record without a title is dropped, while one without a value stays, and so do duplicates.
    return found
      .map((near) => near.getProperties())
      .map((properties) => ({
        attributeValue: properties[displayPropertyId],
        title: properties[displayPropertyName],
      }))
      .filter(({ title }) => !isAbsent(title));
  };
}

/** The first position, however deep it stands. */
function startOf(geometry: Geometry): Point {
  // Only the first member counts, at each level of nesting.
  if (geometry instanceof GeometryCollection) return startOf(geometry.getGeometries()[0]!);
  const position = hasMethod(geometry, 'getCoords')
    ? linesOf(geometry.getCoords() as Structure)[0]?.[0]
    : undefined;
  checkThat(position !== undefined, 'feature must have a place to look around');
  // Still in the geometry's own system; the caller transforms it.
  return new Point(geometry.getCRS(), position);
}

/** About as wide as high on the ground. Latitude first, as the code of the system has it. */
function windowAround({ latitude, longitude }: LatLng, radius: number, crs: string): BboxFilter {
  const halfHeight = degreesOfRadius * radius;
  // Meridians draw together towards the poles. At latitude 60 the cosine is 0.5, so a half height
  // of 0.001 degrees needs a half width of 0.002.
  const halfWidth = halfHeight / Math.cos((latitude * Math.PI) / 180);
  const corner = (coordinates: Position) => ({ type: 'Point', crs, coordinates }) as const;
  const envelope = {
    lowerCorner: corner([latitude - halfHeight, longitude - halfWidth]),
    upperCorner: corner([latitude + halfHeight, longitude + halfWidth]),
  };
  return { operator: 'bbox', operands: [{ operator: 'literal', value: { envelope } }] };
}
