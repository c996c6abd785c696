/*
 * Makes 10,000 parcels with their attributes and writes them as GML and GeoJSON answers, for this
 * benchmark and for others that import them. `measure` then sets the project's format readers and
 * coordinate transformer against the browser's parsers and proj4 on the same data. `compare` does
 * the timing of such a pair. Importing the module builds the parcels at once and puts `measureGeo`
 * on the global object.
 */
import proj4 from 'proj4';
import { CoordinatesTransformer, LineString, MapSpaceCRS, type Position } from '../src/geo';
import { createFormatTranslators } from '../src/geo/formats';

/** Milliseconds of the plain tool and of our own code on the same data. */
export interface Measurement {
  readonly plain: number;
  readonly own: number;
}

const unit = { name: 'metre', fromMetersRatio: 1 };
const wGS84BBox = { north: 90, east: 180, south: -90, west: -180 };
/**
 * Latitude first, while the Mercator system below is east first: a transformation between the two
 * also has to swap the axes.
 */
const wgs84 = new MapSpaceCRS({
  code: 'EPSG:4326',
  name: 'WGS 84',
  axes: 'neu',
  proj4Config: '+proj=longlat +datum=WGS84 +no_defs',
  isGeographic: true,
  unit,
  wGS84BBox,
});
const mercator = new MapSpaceCRS({
  code: 'EPSG:3857',
  name: 'Mercator',
  axes: 'enu',
  proj4Config:
    '+proj=merc +a=6378137 +b=6378137 +lat_ts=0 +lon_0=0 +x_0=0 +y_0=0 +k=1 +units=m +nadgrids=@null +wktext +no_defs',
  isGeographic: false,
  unit,
  wGS84BBox,
});

/** Parcels of 15 corners, some with a hole, each corner latitude first. */
function parcel(index: number): Position[][] {
  const ring = (size: number): Position[] => {
    const corners = Array.from({ length: 15 }, (_, corner): Position => {
      const angle = (corner / 15) * 2 * Math.PI;
      // A hundred parcels share a longitude, 0.01 degrees apart in latitude. Parcel 250 has its
      // center at 50.5, 15.02.
      const latitude = 50 + (index % 100) * 0.01 + size * Math.sin(angle);
      const longitude = 15 + Math.floor(index / 100) * 0.01 + size * Math.cos(angle);
      // Six decimals, as an answer would carry. `Number` drops trailing zeros, so the written
      // lengths vary.
      return [Number(latitude.toFixed(6)), Number(longitude.toFixed(6))];
    });
    // The first corner again, which closes the ring: 16 positions.
    return [...corners, corners[0]!];
  };
  // Every fourth parcel gets a hole of a quarter of its radius. That makes 12,500 rings and
  // 200,000 positions in all.
  return index % 4 === 0 ? [ring(0.004), ring(0.001)] : [ring(0.004)];
}

export const parcels = Array.from({ length: 10_000 }, (_, index) => parcel(index));
export const attributes = (index: number) => ({
  code: `A-${index}`,
  owner: 'Harbour and Sons',
  area_m2: index / 2,
  checked: '2026-03-05',
});

/** Written as a common map server writes it. */
export function gmlAnswer(): string {
  // The first ring is the outer one, further ones are holes. The list of positions ends in a
  // space, which a reader must not take for the start of another number.
  const ring = (positions: Position[], index: number): string => {
    const name = index === 0 ? 'exterior' : 'interior';
    return `                <gml:${name}>
                  <gml:LinearRing>
                    <gml:posList srsDimension="2">${positions.flat().join(' ')} </gml:posList>
                  </gml:LinearRing>
                </gml:${name}>`;
  };
  // Names and values go in unescaped, so `attributes` must not hold characters such as < or &.
  const member = (rings: Position[][], index: number): string => `    <gml:featureMember>
      <ms:parcels gml:id="parcels.${index}">
        <ms:msGeometry>
          <gml:Polygon srsName="EPSG:4326">
${rings.map(ring).join('\n')}
          </gml:Polygon>
        </ms:msGeometry>
${Object.entries(attributes(index))
  .map(([name, value]) => `        <ms:${name}>${value}</ms:${name}>`)
  .join('\n')}
      </ms:parcels>
    </gml:featureMember>`;
  return `<?xml version='1.0' encoding="UTF-8" ?>
<wfs:FeatureCollection xmlns:ms="http://mapserver.gis.umn.edu/mapserver" xmlns:gml="http://www.opengis.net/gml" xmlns:wfs="http://www.opengis.net/wfs">
${parcels.map(member).join('\n')}
</wfs:FeatureCollection>`;
}

export const geoJsonAnswer = (): string =>
  JSON.stringify({
    type: 'FeatureCollection',
    features: parcels.map((coordinates, index) => ({
      type: 'Feature',
      properties: attributes(index),
      geometry: { type: 'Polygon', coordinates },
    })),
  });

/** Runs both in turn and takes the best time of each: the one that no other work of the machine fell into. */
export async function compare(plain: () => unknown, own: () => unknown): Promise<Measurement> {
  // Infinity, so that the first round's time replaces it in any case.
  const best = { plain: Number.POSITIVE_INFINITY, own: Number.POSITIVE_INFINITY };
  for (let round = 0; round < 15; round++) {
    for (const [name, action] of [
      ['plain', plain],
      ['own', own],
    ] as const) {
      const start = performance.now();
      // Awaiting lets the same loop time plain and asynchronous actions. Times of 12, 9 and 10 ms
      // leave 9 as the best.
      await action();
      best[name] = Math.min(best[name], performance.now() - start);
    }
  }
  return best;
}

async function measure(): Promise<Record<string, Measurement>> {
  const { getTranslator } = createFormatTranslators();
  const gml = gmlAnswer();
  const geoJson = geoJsonAnswer();
  // Latitudes climb from -40 to 39.95 in steps of 0.05 and start again after 1,600 positions,
  // longitudes go from 0 to just under 100. That stays well away from the poles, where Mercator
  // has no finite result.
  const line = new LineString(
    wgs84,
    Array.from({ length: 1_000_000 }, (_, index): Position => [(index % 1600) / 20 - 40, index / 10_000]),
  );
  // proj4 wants longitude first. The swap is done ahead of the clock, whereas our own transformer
  // has to see to the axes within its time.
  const positions = line.getCoords().map(([latitude, longitude]) => [longitude, latitude]);
  const converter = proj4(wgs84.getProj4Config(), mercator.getProj4Config());
  const transformer = new CoordinatesTransformer();
  // The entries are awaited one after the other, so no two comparisons run at the same time. The
  // keys are the labels that get printed.
  return {
    'GML answer of 10,000 polygons, to the XML parser': await compare(
      () => new DOMParser().parseFromString(gml, 'text/xml'),
      () => getTranslator('gml3', 'internal')(gml, wgs84),
    ),
    'GeoJSON answer of 10,000 polygons, to JSON.parse': await compare(
      () => JSON.parse(geoJson),
      () => getTranslator('application/json', 'internal')(geoJson, wgs84),
    ),
    '1,000,000 positions EPSG:4326 to EPSG:3857, to proj4': await compare(
      () => positions.map((position) => converter.forward(position)),
      () => transformer.transformGeometry(line, mercator),
    ),
  };
}

(globalThis as { measureGeo?: typeof measure }).measureGeo = measure;
