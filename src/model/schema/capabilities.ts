/*
 * Describes the layers, operations, feature types and tile matrices of map services, both as
 * records inside service metadata and as records with an id of their own. Member maps such as the
 * one for operations are spread into several schemas, so a change to one reaches all its users.
 * Layer trees recur through references by name, which the check resolves among the root schema's
 * definitions.
 */
import {
  boolean,
  choice,
  closed,
  idOr,
  integer,
  listOf,
  number,
  oneOf,
  open,
  pairOf,
  refTo,
  type Schema,
  text,
} from './authoring';

/**
 * A plain map of members, not a schema, so that an id can be put beside it. The endpoints member
 * must be present, but an empty record fits it, since get and post are both optional.
 */
const operation = { endpoints: closed({}, { get: text, post: text }) };
const operationParameters = { parameters: closed({ formats: listOf(text) }) };

export const operationMetadata = closed(operation, operationParameters);
/** An operation that service metadata name by id. */
export const operationsMetadata = closed({ id: text, ...operation }, operationParameters);

/** A node of a service's layer tree; its children are named by id or stand in place. */
export interface WmsLayer {
  title: string;
  name: string;
  crs?: string[];
  layers?: (string | WmsLayer)[];
  isQueryable?: boolean;
}
export interface QaptLayer {
  title: string;
  name: string;
  crs?: string[];
  layers?: (string | QaptLayer)[];
}

const texts = listOf(text);
/**
 * Refers by name because wmsLayer is declared further down and itself holds this list. The text
 * must equal the exported constant's name, or the check finds no definition for it.
 */
const wmsLayers = listOf(idOr(refTo<WmsLayer>('wmsLayer')));
const qaptLayers = listOf(idOr(refTo<QaptLayer>('qaptLayer')));

export const wmsLayer: Schema<WmsLayer> = closed(
  { title: text, name: text },
  { crs: texts, layers: wmsLayers, isQueryable: boolean },
);
export const wmsLayersMetadata = closed(
  { id: text, title: text, name: text },
  { crs: texts, layers: wmsLayers },
);

export const qaptLayer: Schema<QaptLayer> = closed(
  { title: text, name: text },
  { crs: texts, layers: qaptLayers },
);
/**
 * Unlike in wmsLayersMetadata, crs and layers must be present here.
 */
export const qaptLayersMetadata = closed({
  id: text,
  title: text,
  name: text,
  crs: texts,
  layers: qaptLayers,
});

/** One item of the legends that the map-publishing service draws from. */
export const qaptLegendEntry = closed({ Id: integer, LegendId: integer });

const tileMatrixSetLinks = listOf(
  closed({ tileMatrixSetId: text, supportedCRS: text }, { tileMatrixSetLimits: text }),
);
const wmtsLayerMembers = {
  title: text,
  crs: texts,
  formats: texts,
  styles: texts,
  globalCRS84Pixel: texts,
  googleMapsCompatible: texts,
  resources: listOf(open({ format: text, resourceType: text, template: text })),
};

/**
 * No member is required, so an empty record fits.
 */
export const wmtsLayer = closed({}, { name: text, tileMatrixSetLinks, ...wmtsLayerMembers });
/** Either a root that lists its layers' ids, or one of those layers. */
export const wmtsLayersMetadata = oneOf(
  closed({ id: text, layers: texts }, { zoomLevel: text }),
  closed({ id: text, name: text, tileMatrixSetLinks }, wmtsLayerMembers),
);

export const tileMatrix = closed({
  identifier: text,
  tileWidth: integer,
  tileHeight: integer,
  matrixWidth: integer,
  matrixHeight: integer,
  scaleDenominator: number,
  topLeftCorner: pairOf(number),
});

/**
 * The namespace may be left out, but one that is given needs at least 11 characters: 10 fail, 11
 * pass.
 */
const featureTypeMembers = {
  name: closed({ localName: text }, { namespace: { ...text, minLength: 11 } }),
  outputFormats: texts,
  defaultCrs: text,
};
export const featureType = closed(featureTypeMembers, { title: text, otherCrses: texts });
export const featureTypes = closed({ id: text, ...featureTypeMembers }, { title: text, otherCrses: texts });

export const gpkgContent = closed(
  {},
  {
    title: text,
    name: text,
    tileMatrixSetId: text,
    format: text,
    dataType: choice('tiles', 'features'),
    supportedCrses: texts,
  },
);
