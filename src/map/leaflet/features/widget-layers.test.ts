/*
 * Checks how geometries and GML documents become real Leaflet layers, and how features get their
 * origin and id. Geometries go in with the latitude first, and the layers are judged mostly by
 * their GeoJSON, which has the longitude first. One factory, built on the Leaflet namespace
 * itself, serves the tests.
 */
import type { Feature as GeoJsonFeature } from 'geojson';
import L from 'leaflet';
import { expect, test } from 'vitest';
import { mapCrs } from '../../../geo/crs.fixture';
import { Feature } from '../../../geo/feature';
import { createFormatTranslators } from '../../../geo/formats';
import {
  EmptyGeometry,
  type Geometry,
  GeometryCollection,
  MultiPoint,
  MultiPolygon,
  Point,
} from '../../../geo/geometry';
import {
  AddMetadataToFeatureBasedOnMap2DFeature,
  GeoJsonMap2DFactory,
  widgetLayerTranslators,
} from './widget-layers';

const crs = mapCrs('EPSG:4326');
const factory = new GeoJsonMap2DFactory<L.Layer & { toGeoJSON(): unknown }>(L as never);
const layerOf = (geometry: Geometry) => factory.createFeatureFromInternal(new Feature(geometry));
/**
 * The last position repeats the first, as a closed ring needs.
 */
const square = (latitude: number): [number, number][] => [
  [latitude, 18],
  [latitude, 19],
  [latitude + 1, 19],
  [latitude, 18],
];
/**
 * Swaps to the order of GeoJSON: [54, 18] becomes [18, 54].
 */
const turned = (ring: [number, number][]) => ring.map(([latitude, longitude]) => [longitude, latitude]);

test('several polygons stay several polygons, with their holes', () => {
  // The first polygon has a second ring as its hole and the other has none, so a lost level of
  // nesting would show in the result.
  const shape = new MultiPolygon(crs, [[square(54), square(54)], [square(60)]]);
  expect((layerOf(shape)!.toGeoJSON() as GeoJsonFeature).geometry).toEqual({
    type: 'MultiPolygon',
    coordinates: [[turned(square(54)), turned(square(54))], [turned(square(60))]],
  });
  // Starts from an empty polygon, so the type can only come from the nesting that createGeometry
  // keeps.
  const polygon = L.polygon([]).setLatLngs(
    factory.createGeometry({ type: 'MultiPolygon', coordinates: shape.getCoords() }) as never,
  );
  expect(polygon.toGeoJSON().geometry.type).toBe('MultiPolygon');
});

test('points become markers where they are, and features without a place nothing', () => {
  expect((layerOf(new Point(crs, [54, 18])) as L.Marker).getLatLng()).toMatchObject({ lat: 54, lng: 18 });
  const members = new GeometryCollection([new Point(crs, [54, 18])]);
  // The two groups are made in different ways, from markers and by way of GeoJSON. With a single
  // point, the centre of the bounds is that point.
  for (const group of [layerOf(new MultiPoint(crs, [[54, 18]])), layerOf(members)]) {
    expect((group as L.FeatureGroup).getBounds().getCenter()).toMatchObject({ lat: 54, lng: 18 });
  }
  expect(layerOf(EmptyGeometry)).toBeUndefined();
});

test("a customized feature has the widget feature's id and its origin", () => {
  const origin = { layerId: 'Roads', serviceType: 'WFS' };
  const customize = AddMetadataToFeatureBasedOnMap2DFeature(origin);
  const feature = new Feature(EmptyGeometry, { a: 1 });
  const decorated = customize({ toGeoJSON: () => ({ id: 'roads.1' }) }, feature);
  expect(decorated.getMetadata()).toEqual({ ...origin, id: 'roads.1' });
  expect(decorated.getProperties()).toEqual({ a: 1 });
  // The id goes into a copy, so one customizer can serve many features.
  expect(origin).not.toHaveProperty('id');
  expect(() => customize({ toGeoJSON: () => ({}) }, feature)).toThrow(
    'id must be provided and must be valid',
  );
});

test('a document becomes layers that carry their features', () => {
  const { getTranslator } = createFormatTranslators(widgetLayerTranslators(factory));
  const point = '<g:Point><g:pos>54 18</g:pos></g:Point>';
  const feature = (geometry: string) =>
    `<g:featureMember><a><name>Quay</name><at>${geometry}</at></a></g:featureMember>`;
  // The second feature wraps the same point in a multi-point, whose type must survive although it
  // has one member.
  const source = `<c xmlns:g="http://www.opengis.net/gml">${feature(point)}${feature(`<g:MultiPoint><g:pointMember>${point}</g:pointMember></g:MultiPoint>`)}</c>`;
  const layers = getTranslator<{ feature: GeoJsonFeature }>('gml3', 'map2d')(source);
  expect(layers.map((layer) => layer.feature)).toEqual([
    { type: 'Feature', properties: { name: 'Quay' }, geometry: { type: 'Point', coordinates: [18, 54] } },
    {
      type: 'Feature',
      properties: { name: 'Quay' },
      geometry: { type: 'MultiPoint', coordinates: [[18, 54]] },
    },
  ]);
});
