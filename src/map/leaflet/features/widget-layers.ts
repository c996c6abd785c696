import type { Feature as GeoJsonFeature } from 'geojson';
import type { Position } from '../../../geo/axes';
import type { CoordsGeometry } from '../../../geo/builders';
import type { Structure } from '../../../geo/coordinates';
import { type Feature, type FeatureOrigin, MetadataDecoratedFeature } from '../../../geo/feature';
import type { TranslatorEntry } from '../../../geo/formats';
import { InternalToGeoJson } from '../../../geo/formats/geojson';
import { WfsGml3ToInternalTranslator } from '../../../geo/formats/gml';
import { EmptyGeometry, GeometryCollection } from '../../../geo/geometry';
import { hasMethod, InvalidArgument, isObject } from '../../../kernel/checks';

/** A layer of the map widget, as far as formats are concerned. */
export interface WidgetLayer {
  feature?: unknown;
  toGeoJSON(): unknown;
}

/** What is used of the map widget. It takes positions with the latitude first. */
export interface MapWidget<L extends WidgetLayer> {
  marker(position: unknown): L;
  polyline(positions: unknown): L;
  polygon(positions: unknown): L;
  featureGroup(layers: L[]): L;
  geoJSON(value: unknown): L;
}

interface Shape {
  readonly type: string;
  readonly coordinates: Structure;
}

const makers: Readonly<Record<string, 'marker' | 'polyline' | 'polygon' | 'featureGroup'>> = {
  Point: 'marker',
  MultiPoint: 'featureGroup',
  LineString: 'polyline',
  MultiLineString: 'polyline',
  Polygon: 'polygon',
  MultiPolygon: 'polygon',
};

/** Makes layers of the map widget from geometries in degrees, latitude first. */
export class GeoJsonMap2DFactory<L extends WidgetLayer> {
  constructor(private readonly widget: MapWidget<L>) {}

  readonly createFeature = (shape: Shape): L => {
    const maker = makers[shape.type];
    if (maker === undefined) throw new InvalidArgument(`No layer can be made of the type ${shape.type}`);
    return this.widget[maker](this.createGeometry(shape) as never);
  };

  /** The positions in the form that the setters of the matching layer take; for a multi-point its markers. */
  readonly createGeometry = ({ type, coordinates }: Shape): unknown => {
    if (type === 'MultiPoint') {
      return (coordinates as readonly Position[]).map((each) => this.widget.marker(each));
    }
    return coordinates;
  };

  /** Nothing for a feature without a place. */
  readonly createFeatureFromInternal = (feature: Feature): L | undefined => {
    const geometry = feature.getGeometry();
    if (geometry === EmptyGeometry) return undefined;
    if (geometry instanceof GeometryCollection) return this.widget.geoJSON(InternalToGeoJson([feature]));
    return this.createFeature({
      type: geometry.getType(),
      coordinates: (geometry as CoordsGeometry).getCoords(),
    });
  };
}

/** Layers of a document in degrees, latitude first. Each carries its GeoJSON feature; features without a place have none. */
export const WfsGml3ToMap2DTranslator =
  <L extends WidgetLayer>(factory: GeoJsonMap2DFactory<L>) =>
  (source: unknown): L[] =>
    WfsGml3ToInternalTranslator(source, EmptyGeometry.getCRS()).flatMap((feature) => {
      const layer = factory.createFeatureFromInternal(feature);
      if (layer === undefined) return [];
      const described = { type: 'Feature', properties: feature.getProperties() };
      // A group of markers exports itself as one geometry only when it knows the type.
      layer.feature = { ...described, geometry: { type: feature.getGeometry().getType() } };
      const { geometry } = layer.toGeoJSON() as GeoJsonFeature;
      layer.feature = { ...described, geometry };
      return [layer];
    });

/** The rows of the format "map2d" for the table of translators. */
export const widgetLayerTranslators = <L extends WidgetLayer>(
  factory: GeoJsonMap2DFactory<L>,
): TranslatorEntry[] =>
  ['gml3', 'text/xml; subtype=gml/3.1.1'].map((input) => ({
    input,
    output: 'map2d',
    translator: WfsGml3ToMap2DTranslator(factory),
  }));

/** Answers a customizer that gives a feature its origin and the id of the widget's layer. */
export function AddMetadataToFeatureBasedOnMap2DFeature(metadata: FeatureOrigin) {
  if (!isObject(metadata)) throw new InvalidArgument('metadata must be provided and must be an object');
  return (inputFeature: WidgetLayer, outputFeature: Feature): MetadataDecoratedFeature => {
    if (!hasMethod(inputFeature, 'toGeoJSON')) {
      throw new InvalidArgument('inputFeature must be provided and must be valid');
    }
    if (!isObject(outputFeature)) throw new InvalidArgument('outputFeature must be provided');
    const { id } = inputFeature.toGeoJSON() as GeoJsonFeature;
    if (typeof id !== 'string' || id === '') {
      throw new InvalidArgument('id must be provided and must be valid');
    }
    return new MetadataDecoratedFeature(outputFeature, { ...metadata, id });
  };
}
