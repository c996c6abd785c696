/*
 * Gives the schemas of the records that say where features come from, one constant for each kind
 * of source. Each schema is closed and is marked by a `type` with a single permitted value, which
 * is what tells two records of otherwise equal shape apart. Sources that belong to a service
 * spread `served` into their members; a blob and a query name a `source` instead. The constants
 * are built from top to bottom as the module loads, so a schema that embeds another must come
 * after it.
 */
import { anyRecord, choice, closed, listOf, nonEmptyText, oneOf, ref, refs, text } from './authoring';
import { qaptLegendEntry } from './capabilities';
import { featureTypeMetadata, geometryType, readonlyFeatureTypeMetadata } from './feature-metadata';

/** What nearly every feature source description holds: its id and the id of its service. */
const served = { id: text, service: text };

export const slippyMapLayerFsd = closed({ type: choice('slippyMapLayer'), ...served }, { layerName: text });

/**
 * The layer name must match one of the listed texts exactly: 'normal.day.grey' passes, while
 * 'satellite.night' is refused because it is not in the list.
 */
export const hereMapLayerFsd = closed({
  type: choice('hereLayer'),
  ...served,
  layerName: choice(
    'normal.day',
    'normal.day.grey',
    'normal.day.transit',
    'normal.day.custom',
    'reduced.day',
    'pedestrian.day',
    'carnav.day.grey',
    'normal.night',
    'normal.night.grey',
    'reduced.night',
    'pedestrian.night',
    'satellite.day',
    'terrain.day',
    'hybrid.day',
    'hybrid.grey.day',
    'normal.traffic.day',
    'normal.traffic.night',
  ),
});

export const bingMapsLayerFsd = closed(
  { type: choice('bingMapsLayer'), ...served },
  { imagerySet: choice('Aerial', 'AerialWithLabels', 'Road'), culture: text },
);

/**
 * `ref` receives an object with the constant's own name as its key, so renaming the imported
 * constant also changes the key that `ref` sees.
 */
export const qaptLayerFsd = closed({
  type: choice('qaptLayer'),
  ...served,
  legendEntries: listOf(ref({ qaptLegendEntry })),
});

export const wmsLayerFsd = closed(
  { type: choice('wmsLayer'), ...served, layerName: text },
  { featureTypeMetadata: ref({ readonlyFeatureTypeMetadata }) },
);

/**
 * From here to `korrindLayerFsd` the shapes differ in nothing but the value of `type`, so a wrong
 * `type` would let a record pass as another source.
 */
export const wmtsLayerFsd = closed({ type: choice('wmtsLayer'), ...served, layerName: text });
export const tileLayerFsd = closed({ type: choice('tileLayer'), ...served, layerName: text });
export const dbTileLayerFsd = closed({ type: choice('dbTileLayer'), ...served, layerName: text });
export const fennicLayerFsd = closed({ type: choice('fennicLayer'), ...served, layerName: text });
export const korrindLayerFsd = closed({ type: choice('korrindLayer'), ...served, layerName: text });

/**
 * The spread copies `text` before adding the minimum length, so the shared definition stays as it
 * is for its other users. A namespace of 10 characters is refused and one of 11 passes.
 */
export const wfsFeatureTypeFsd = closed(
  {
    type: choice('wfsFeatureType'),
    ...served,
    typeName: closed({ localName: text, namespace: { ...text, minLength: 11 } }),
    geometryFieldName: text,
    primaryKeyFieldName: text,
    geometryType: ref({ geometryType }),
  },
  { featurePrefix: nonEmptyText, featureTypeMetadata: ref({ featureTypeMetadata }) },
);

/**
 * The stored `type` is 'dbFeatureType', which the name of the constant does not show.
 */
export const dbFeatureFsd = closed(
  {
    type: choice('dbFeatureType'),
    ...served,
    tableName: text,
    geometryColumnName: text,
    primaryKeyFieldName: text,
    geometryType: ref({ geometryType }),
  },
  { remoteId: text, featureTypeMetadata: ref({ featureTypeMetadata }) },
);

/**
 * The source is either a text or a whole WFS feature type or WMS layer in place. The two embedded
 * schemas demand different `type` values, so no record can match both.
 */
export const blobFsd = closed({
  type: choice('blob'),
  id: text,
  name: text,
  source: oneOf(text, ...refs({ wfsFeatureTypeFsd, wmsLayerFsd })),
  featureTypeMetadata: ref({ featureTypeMetadata }),
});

/**
 * Here the filter is taken as `anyRecord`, not checked against the filter schema that the styles
 * refer to.
 */
export const queryFsd = closed({ type: choice('query'), id: text, source: text, filter: anyRecord });

export const qaptFeatureClassFsd = closed({
  type: choice('qaptFeatureClass'),
  ...served,
  sourceItemId: text,
  geometryAttributeName: text,
  resultType: text,
});

export const searchBackendFsd = closed({
  type: choice('searchBackendDataset'),
  ...served,
  backendDatasetId: text,
});

export const calveraCatalogFsd = closed({ type: choice('calveraCatalogDataset'), ...served });
