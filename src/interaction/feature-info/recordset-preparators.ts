/*
 * Decides how a source is asked about a tap and builds the recordset that asks it. The source's
 * folded asset is matched against a table of patterns, and request.ts drops a source whose kind is
 * null. For the others, that kind is compared with the kind of the map's helper data, and one of
 * three functions wraps the source in a query model and gets the recordset from the manager in the
 * inputs. This runs when the source is read, so an error thrown here becomes the failed result of
 * that source alone.
 */
import { mergeMap, toArray } from 'rxjs';
import {
  emptyRecordset,
  type Recordset,
  type RecordsetDecoratorFactory,
  type RecordsetManager,
} from '../../data';
import type { Feature, Position } from '../../geo';
import { checkThat, hasMethod, type PlainObject } from '../../kernel/checks';
import { PatternListMatcher } from '../../kernel/factories';
import { findFirstFsdModelByPredicate } from '../../kernel/objects';
import type { FeatureInfoHelperData } from '../../map';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { QueryFsdModel, WmsFeatureFsdModel } from '../../model/sources/composed-sources';
import { type FeatureSourceModel, monikerOf } from '../../model/sources/source-kit';
import { foldQueries } from '../../services';

/** From what the map knows of a tap to the query of one source. */

export interface PreparatorInputs {
  readonly recordsetManager: Pick<RecordsetManager, 'getRecordset'>;
  readonly idProviderRecordsetDecoratorFactory: RecordsetDecoratorFactory;
}

/**
 * Picks the member of the union with that kind, so each function below can only be given the data
 * that it destructures.
 */
type HelperDataOf<Kind> = Extract<FeatureInfoHelperData, { kind: Kind }>;

/** Whatever touches the square around the tap, and in any case the shape that was hit. */
async function prepareWfsRecordset(
  { source, currentDisplayCrs, polygonGeometryAroundPoint, hitFeature }: HelperDataOf<'wfs'>,
  { recordsetManager }: PreparatorInputs,
): Promise<Recordset> {
  const filter: FilterAsset = {
    operator: 'intersects',
    operands: [{ operator: 'literal', value: polygonGeometryAroundPoint }],
  };
  const options = { crs: currentDisplayCrs, format: 'internal' };
  const touching = await recordsetManager.getRecordset(new QueryFsdModel(source, filter), options);
  // Without a hit shape there is nothing to add, and the records pass through as they come.
  if (hitFeature === undefined) return touching;
  // The service's copy is the newer one.
  const withHit = (found: Feature[]): Feature[] =>
    found.some((feature) => feature.getId() === hitFeature.getId()) ? found : [hitFeature, ...found];
  // All records are gathered before the ids are compared, since the hit may come last. If a and b
  // are found and c was hit, the result is c, a, b; if a was hit, it stays a, b. With nothing
  // found, toArray still gives an empty list, so the hit comes out alone. An error of the service
  // passes through, and then the hit is not given either.
  return { getRecords: (onFailure) => touching.getRecords(onFailure).pipe(toArray(), mergeMap(withHit)) };
}

/** The tapped feature itself, by its key. Every local layer is asked, and only its own has it. */
async function prepareDbRecordset(
  { source, currentDisplayCrs, feature, featureMoniker }: HelperDataOf<'db'>,
  { recordsetManager }: PreparatorInputs,
): Promise<Recordset> {
  // Another layer's feature, or one without an id to compare the key with, is no failure: the
  // source answers successfully with no features.
  if ((await monikerOf(source)) !== featureMoniker || !feature.getId()) return emptyRecordset;
  // The source may be a blob around the table, so the level that knows the key is found by its
  // method.
  const table = await findFirstFsdModelByPredicate(source, (level) =>
    hasMethod(level, 'getPrimaryKeyFieldName'),
  );
  // Gives false when no level has the method, and the check below turns that into an error as
  // well.
  const keyName = hasMethod(table, 'getPrimaryKeyFieldName') && (await table.getPrimaryKeyFieldName());
  checkThat(typeof keyName === 'string', 'source must have a primary key field name');
  const filter: FilterAsset = {
    operator: 'propertyIsEqualTo',
    operands: [
      { operator: 'valueReference', value: keyName },
      { operator: 'literal', value: feature.getId() },
    ],
  };
  const options = { crs: currentDisplayCrs, format: 'internal' };
  return recordsetManager.getRecordset(new QueryFsdModel(source, filter), options);
}

/** What the service draws at the tapped pixel of the view. Its answers name no ids, so their contents give them. */
async function prepareWmsRecordset(
  helperData: HelperDataOf<'wms'>,
  { recordsetManager, idProviderRecordsetDecoratorFactory }: PreparatorInputs,
): Promise<Recordset> {
  const { source, currentDisplayCrs, boundingBox, layerNames, mapSize, screenCoordinates, style } =
    helperData;
  const [minX, minY, maxX, maxY] = boundingBox;
  const corner = (coordinates: Position) => ({
    type: 'Point' as const,
    crs: currentDisplayCrs.getCode(),
    coordinates,
  });
  const envelope = { lowerCorner: corner([minX, minY]), upperCorner: corner([maxX, maxY]) };
  // The box, mapSize and the screen coordinates describe one and the same view and must stay
  // together. With a box from 0 to 1600 across and a mapSize.x of 800, pixel 400 lies at 800;
  // another width would ask about another place.
  const view = new QueryFsdModel(source, {
    operator: 'bbox',
    operands: [{ operator: 'literal', value: { envelope } }],
  });
  const description = new WmsFeatureFsdModel(screenCoordinates.x, screenCoordinates.y, [...layerNames], view);
  const recordset = await recordsetManager.getRecordset(description, {
    format: 'internal',
    wms: {
      featureInfoFormat: style.featureInfo?.format,
      height: mapSize.y,
      imageFormat: style.image?.format,
      inputCrs: currentDisplayCrs,
      maxFeatures: helperData.maxFeatures,
      styles: style.image?.styleName ? [style.image.styleName] : [],
      width: mapSize.x,
    },
  });
  return idProviderRecordsetDecoratorFactory.create(recordset);
}

type AskedKind = 'wfs' | 'db' | 'wms';

/**
 * A blob goes by what it wraps: around a wfsFeatureType it is asked as wfs, around a dbFeatureType
 * as db. A join is asked as wfs, bare or inside a query. A new type of source needs a row here, or
 * taps pass it over.
 */
const rows: readonly (readonly [source: PlainObject, kind: AskedKind])[] = [
  [{ type: 'wfsFeatureType' }, 'wfs'],
  [{ type: 'join' }, 'wfs'],
  [{ type: 'query', source: { type: 'join' } }, 'wfs'],
  [{ type: 'blob', source: { type: 'wfsFeatureType' } }, 'wfs'],
  [{ type: 'wmsLayer' }, 'wms'],
  [{ type: 'blob', source: { type: 'dbFeatureType' } }, 'db'],
  [{ type: 'dbFeatureType' }, 'db'],
  [{ type: 'query', source: { type: 'wfsFeatureType' } }, 'wfs'],
];
const askedKinds = new PatternListMatcher(rows.map(([source, kind]) => ({ pattern: [source], value: kind })));

/** How a source is asked about a tap; null for one that is never asked. */
export const askedKindOf = async (source: FeatureSourceModel): Promise<AskedKind | null> =>
  askedKinds.match(foldQueries(await source.toAsset()));

export async function prepareRecordset(
  kind: AskedKind,
  helperData: FeatureInfoHelperData,
  inputs: PreparatorInputs,
): Promise<Recordset> {
  // Comes first so that the map's own error is kept; further down it would be replaced by the
  // InvalidState one.
  if (helperData.kind === 'failed') throw helperData.error;
  // The second comparison also narrows the helper data to the type that the function takes. A wfs
  // source with wms data passes all three lines and ends in the error below.
  if (kind === 'wfs' && helperData.kind === kind) return prepareWfsRecordset(helperData, inputs);
  if (kind === 'db' && helperData.kind === kind) return prepareDbRecordset(helperData, inputs);
  if (kind === 'wms' && helperData.kind === kind) return prepareWmsRecordset(helperData, inputs);
  throw new Error(
    `InvalidState: a layer of the kind "${helperData.kind}" cannot be asked as one of "${kind}"`,
  );
}
