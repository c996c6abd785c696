/*
 * Prepares and drives tests that work on the shape of a country. The options from withPolygon open
 * the map above a place and add a polygon to the answers of the feature service; tapMiddle then
 * selects what lies there, and findHandles tells where its handles are. The place must lie within
 * the polygon or another country, since tapMiddle waits for a drawn pixel in the exact middle.
 */
import type { MapOptions } from './fixtures';
import { until } from './until';
import type { Pixel, User } from './user';

/** Degrees, the east first. */
export type Place = readonly [east: number, north: number];

function toMember(rings: readonly (readonly Place[])[]): string {
  // The first ring is the outer boundary, and those after it are holes.
  const boundaries = rings.map((ring, at) => {
    const name = at === 0 ? 'gml:exterior' : 'gml:interior';
    // This reference system puts latitude first, so [21, 52] is written as "52 21".
    const positions = ring.map(([east, north]) => `${north} ${east}`).join(' ');
    return `<${name}><gml:LinearRing><gml:posList>${positions}</gml:posList></gml:LinearRing></${name}>`;
  });
  return `<wfs:member><world:countries gml:id="countries.999">
    <world:shape><gml:Polygon srsName="urn:ogc:def:crs:EPSG::4326">${boundaries.join('')}</gml:Polygon></world:shape>
    <world:id>999</world:id><world:name>Reef</world:name>
  </world:countries></wfs:member>`;
}

/** Opens above a place with the countries alone, and a Polygon among them: the demo's own are MultiPolygons. */
export const withPolygon = (rings: readonly (readonly Place[])[], coords: Place, height: number) =>
  ({
    serviceWorkers: 'block',
    change({ cameraPositions: [camera], legends: [legend] }) {
      Object.assign(camera!, { height });
      Object.assign(camera!.geoPosition!, { coords });
      for (const entry of legend!.entries) {
        if (typeof entry !== 'object') continue;
        // Without height bounds the countries show from whatever height the caller chose.
        if (entry.id === 'countries') Object.assign(entry, { visible: true, heightBounds: undefined });
        if (['borders', 'capitals', 'places'].includes(entry.id!)) Object.assign(entry, { visible: false });
      }
    },
    prepare: ({ page }) =>
      page.route(/\/wfs/, async (route) => {
        const request = route.request();
        // A GET names the feature type in its address and a POST in its body, so both are
        // searched.
        if (!`${request.url()}${request.postData()}`.includes('countries')) return route.continue();
        const response = await route.fetch();
        // The $& puts the closing tag back behind the added member.
        const body = (await response.text()).replace('</wfs:FeatureCollection>', `${toMember(rings)}$&`);
        await route.fulfill({ response, body });
      }),
  }) as const satisfies MapOptions;

const isMiddleDrawn = () => {
  const canvas = document.querySelector<HTMLCanvasElement>('#map canvas');
  const pixel = canvas?.getContext('2d')?.getImageData(canvas.width / 2, canvas.height / 2, 1, 1);
  return pixel !== undefined && pixel.data[3]! > 0;
};

/** Taps what is drawn in the middle of the map, which the test edition's row then offers to reshape. */
export async function tapMiddle({ page }: User): Promise<void> {
  // A tap before the shape is drawn would find nothing to select.
  await until(page, isMiddleDrawn);
  await page.locator('#map').tap();
  await page
    .getByRole('region', { name: 'Feature Attributes' })
    .getByRole('button', { name: 'Close' })
    .click();
}

/** The middles of the handles on the screen. */
export const findHandles = ({ page }: User, kind = ''): Promise<Pixel[]> =>
  page.locator(`#map img[src*="${kind}-vertex"]`).evaluateAll((images) =>
    images.map((image): Pixel => {
      // With no kind given, the selector takes the images of all kinds of vertex.
      const { x, y, width, height } = image.getBoundingClientRect();
      return [x + width / 2, y + height / 2];
    }),
  );
