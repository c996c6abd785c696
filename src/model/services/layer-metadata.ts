/*
 * Describes the records into which stored capabilities are split, each kind reaching the next by
 * reference. A layer leads to its child layers and to a style, and the style to its legend. On the
 * WMTS side a layer leads to link records, which name a tile matrix set by id, and a set leads to
 * its matrices. The kinds share one `checks` value, made once as the module loads.
 */
import { nullThenObject } from '../argument-checks';
import { field, id, type KindModel, recordKind, referenceOrEmpty, references } from '../kit';

/** The layers, styles and tile matrices of a service's stored capabilities. */

const checks = nullThenObject();

/**
 * The texts given to `field` are fallback values, and they also let TypeScript infer the type of
 * each field without a type argument.
 */
export const LayerMetadataStyleLegendUrl = recordKind(
  'LayerMetadataStyleLegendUrl',
  { checks },
  { id, format: field('image/png'), onlineResource: field('') },
);

export const LayerMetadataStyle = recordKind(
  'LayerMetadataStyle',
  { checks },
  { id, legendUrl: referenceOrEmpty('legendUrl').kept() },
);

/** One node of the layer tree of a WMS or of a published map. */
export const LayerMetadata = recordKind(
  'LayerMetadata',
  { checks },
  {
    id,
    layers: references('layerMetadata').kept(),
    title: field<string>(),
    name: field<string>(),
    crs: field<string[]>(),
    isQueryable: field<boolean>(),
    style: referenceOrEmpty('layerStyle').kept(),
  },
);

/** An interface, because the kind refers to itself. */
export interface LayerMetadataModel extends KindModel<typeof LayerMetadata> {}

/**
 * The layers refer to this same kind, so the tree can nest to any depth. Mind `globalCRS84Pixel`
 * and `googleMapsCompatible`: here they are lists of texts, while a tile matrix set has flags of
 * the same names.
 */
export const WmtsLayerMetadata = recordKind(
  'WmtsLayerMetadata',
  { checks, form: 'fixed' },
  {
    id,
    layers: references('wmtsLayerMetadata').kept(),
    title: field<string>(),
    name: field<string>(),
    crs: field<string[]>(),
    tileMatrixSetLinks: references('tileMatrixSetLinkMetadata').kept(),
    formats: field<string[]>(),
    styles: field<string[]>(),
    globalCRS84Pixel: field<string[]>(),
    googleMapsCompatible: field<string[]>(),
    resources: field<object[]>(),
  },
);

/**
 * An interface again, since this kind refers to itself through `layers` too.
 */
export interface WmtsLayerMetadataModel extends KindModel<typeof WmtsLayerMetadata> {}

export const TileMatrixSetMetadata = recordKind(
  'TileMatrixSetMetadata',
  { checks, form: 'fixed' },
  {
    id,
    tileMatrices: references('tileMatrixMetadata').kept(),
    supportedCRS: field<string>(),
    globalCRS84Scale: field<boolean>(),
    globalCRS84Pixel: field<boolean>(),
    googleCRS84Quad: field<boolean>(),
    googleMapsCompatible: field<boolean>(),
  },
);

/**
 * The set is named by a plain text and not by a reference, so a reader of the link gets an id and
 * must find the set with it.
 */
export const TileMatrixSetLinkMetadata = recordKind(
  'TileMatrixSetLinkMetadata',
  { checks, form: 'fixed' },
  {
    id,
    supportedCRS: field<string>(),
    tileMatrixSetId: field<string>(),
    tileMatrixSetLimits: field<string>(),
  },
);

/**
 * One zoom level of a set. Tile sizes count pixels and matrix sizes count tiles: a `tileWidth` of
 * 256 and a `matrixWidth` of 4 make a level 1024 pixels wide.
 */
export const TileMatrixMetadata = recordKind(
  'TileMatrixMetadata',
  { checks, form: 'fixed' },
  {
    id,
    identifier: field<string>(),
    tileWidth: field<number>(),
    tileHeight: field<number>(),
    matrixWidth: field<number>(),
    matrixHeight: field<number>(),
    scaleDenominator: field<number>(),
    topLeftCorner: field<number[]>(),
  },
);
