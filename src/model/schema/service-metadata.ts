/*
 * Describes what is known of each kind of service: its operations, layers, tables or contents.
 * Each exported record carries a fixed type that tells it apart in the document's list. Helpers
 * stay unexported, because every export here becomes a kind which that list admits.
 */
import { boolean, choice, closed, idOr, listOf, open, ref, text } from './authoring';
import {
  featureType,
  gpkgContent,
  operationMetadata,
  qaptLayer,
  tileMatrix,
  wmsLayer,
  wmtsLayer,
} from './capabilities';

const idOrOperation = idOr(ref({ operationMetadata }));

/**
 * Open, with no required members, so a set may carry more than is named here. The tile matrices
 * inside are closed and must be complete.
 */
const tileMatrixSets = listOf(
  open(
    {},
    {
      id: text,
      supportedCRS: text,
      tileMatrices: listOf(ref({ tileMatrix })),
      globalCRS84Scale: boolean,
      globalCRS84Pixel: boolean,
      googleCRS84Quad: boolean,
      googleMapsCompatible: boolean,
    },
  ),
);

/**
 * Capabilities and map operations are required, feature info is optional. The version must match
 * one of the texts exactly, so "1.3" fails.
 */
export const wmsServiceMetadata = closed({
  type: choice('wmsServiceMetadata'),
  id: text,
  operationsMetadata: closed(
    { getCapabilities: idOrOperation, getMap: idOrOperation },
    { getFeatureInfo: idOrOperation },
  ),
  rootLayer: idOr(ref({ wmsLayer })),
  serviceTitle: text,
  version: choice('1.1.1', '1.3.0'),
});

export const wfsServiceMetadata = closed({
  type: choice('wfsServiceMetadata'),
  id: text,
  operationsMetadata: closed(
    { getCapabilities: idOrOperation, getFeature: idOrOperation },
    { transaction: idOrOperation, describeFeatureType: idOrOperation },
  ),
  featureTypes: listOf(idOr(ref({ featureType }))),
  serviceTitle: text,
  version: choice('1.1.0', '2.0.0'),
});

/**
 * The root layer in place is an open wrapper around a flat list, not a recursive layer as in the
 * wms kind.
 */
export const wmtsServiceMetadata = closed({
  type: choice('wmtsServiceMetadata'),
  id: text,
  operationsMetadata: closed(
    { getCapabilities: idOrOperation, getTile: idOrOperation },
    { getFeatureInfo: idOrOperation },
  ),
  rootLayer: idOr(open({}, { layers: listOf(ref({ wmtsLayer })) })),
  serviceTitle: text,
  version: choice('1.0.0'),
  tileMatrixSets,
});

export const qaptServiceMetadata = closed({
  type: choice('qaptServiceMetadata'),
  id: text,
  rootLayer: idOr(ref({ qaptLayer })),
});

export const dbServiceMetadata = closed({
  type: choice('dbServiceMetadata'),
  id: text,
  tables: listOf(open({}, { name: text, supportedCrses: listOf(text) })),
});

/**
 * The tile matrix sets are optional here but required in the wmts kind.
 */
export const gpkgServiceMetadata = closed(
  { type: choice('gpkgServiceMetadata'), id: text, contents: listOf(ref({ gpkgContent })) },
  { tileMatrixSets },
);
