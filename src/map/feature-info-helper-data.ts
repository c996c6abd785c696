import type { Box, CrsBase, Feature } from '../geo';
import type { PlainObject } from '../kernel/checks';
import type { GeometryRecord } from '../model/filters/filter-tree';
import type { DatasetModelBase } from '../model/sources/composed-sources';
import type { QaptLegendEntry } from '../model/sources/raster-sources';
import type { FeatureSourceModel } from '../model/sources/source-kit';

/** What the map knows, for one legend entry, of the question "what stands at this tap?". */

type Pixels = Readonly<Record<'x' | 'y', number>>;

export interface AskedSource {
  /** The legend entry's dataset. */
  readonly clusterDataset: DatasetModelBase;
  /** The first source of that dataset. */
  readonly source: FeatureSourceModel;
}

export interface AskedInCrs extends AskedSource {
  /** With the own axis order of its code, in which all coordinates here stand. */
  readonly currentDisplayCrs: CrsBase;
}

export interface FeatureInfoStyleRecord extends PlainObject {
  readonly format?: string | undefined;
}

export interface FeatureInfoWmsHelperDataModel extends AskedInCrs {
  readonly kind: 'wms';
  /** Of the view. */
  readonly boundingBox: Box;
  readonly layerNames: readonly string[];
  readonly mapSize: Pixels;
  readonly maxFeatures: number;
  readonly screenCoordinates: Pixels;
  /** The legend entry's whole style. */
  readonly style: PlainObject & {
    readonly featureInfo?: FeatureInfoStyleRecord;
    readonly image?: { readonly format?: string | undefined; readonly styleName?: string | undefined };
  };
}

export interface AskedAroundPoint extends AskedInCrs {
  /** A square of a few pixels around the tap. */
  readonly polygonGeometryAroundPoint: GeometryRecord;
  readonly style: FeatureInfoStyleRecord;
}

export interface FeatureInfoWfsHelperDataModel extends AskedAroundPoint {
  readonly kind: 'wfs';
  /** Where the tap has hit a shape of this layer. A finger reaches further than the square, so it may lie outside. */
  readonly hitFeature: Feature | undefined;
}

export interface FeatureInfoQaptHelperDataModel extends AskedAroundPoint {
  readonly kind: 'qapt';
  readonly qaptLegendEntries: readonly QaptLegendEntry[];
}

export interface FeatureInfoDbHelperDataModel extends AskedInCrs {
  readonly kind: 'db';
  /** The tapped feature, which may be of another layer. */
  readonly feature: Feature;
  /** Of the layer that was tapped. */
  readonly featureMoniker: string;
}

/** The question could not even be prepared. The other layers answer all the same. */
export interface FailedHelperData extends AskedSource {
  readonly kind: 'failed';
  readonly error: unknown;
}

export type FeatureInfoHelperData =
  | FeatureInfoWmsHelperDataModel
  | FeatureInfoWfsHelperDataModel
  | FeatureInfoQaptHelperDataModel
  | FeatureInfoDbHelperDataModel
  | FailedHelperData;
