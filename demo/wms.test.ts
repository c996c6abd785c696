/*
 * Checks the map service of the demo over HTTP, from axis orders and tiles to feature information
 * and error reports. One server is started before the tests, shared by them and closed at the end.
 * Pictures are decoded into raw pixel values and compared with a known colour or with each other,
 * while text answers are searched for the part that matters.
 */
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { type Demo, startDemo } from './server';

let demo: Demo;
beforeAll(async () => {
  // Port 0 lets the system pick a free port, so requests have to go through demo.address.
  demo = await startDemo({ port: 0, pageFolder: '.' });
});
afterAll(() => demo.close());

const ask = (query: string): Promise<Response> => fetch(`${demo.address}/wms?SERVICE=WMS&${query}`);

async function pixelsOf(response: Response): Promise<{ width: number; data: Uint8ClampedArray }> {
  // A refused request also comes back with status 200, so the type is what tells a picture from an
  // error report before decoding.
  expect(response.headers.get('content-type')).toBe('image/png');
  const image = await loadImage(Buffer.from(await response.arrayBuffer()));
  const context = createCanvas(image.width, image.height).getContext('2d');
  context.drawImage(image, 0, 0);
  return { width: image.width, data: context.getImageData(0, 0, image.width, image.height).data };
}

describe('maps', () => {
  const picture = 'REQUEST=GetMap&LAYERS=water,land&STYLES=&WIDTH=4&HEIGHT=4&FORMAT=image/png';

  // Each box lies on land, and at sea when its axes are taken the wrong way round.
  it.each([
    ['1.3.0', 'CRS=EPSG:4326', '48.8,2.3,48.9,2.4'],
    ['1.1.1', 'SRS=EPSG:4326', '2.3,48.8,2.4,48.9'],
    ['1.3.0', 'CRS=CRS:84', '2.3,48.8,2.4,48.9'],
    ['1.3.0', 'CRS=EPSG:3857', '260000,6240000,261000,6241000'],
    ['1.3.0', 'CRS=EPSG:2180', '480000,780000,480100,780100'],
    ['1.1.1', 'SRS=EPSG:2180', '780000,480000,780100,480100'],
  ])('reads the box of version %s with %s', async (version, system, box) => {
    const { data } = await pixelsOf(await ask(`VERSION=${version}&${system}&BBOX=${box}&${picture}`));
    // The red, green, blue and alpha of the first pixel, in the colour of land.
    expect([...data.slice(0, 4)]).toEqual([247, 244, 234, 255]);
  });

  it('are the same in tiles, with names whole across their edges', async () => {
    const half = Math.PI * 6378137;
    // At zoom 6 the world is 64 tiles wide, so a side is about 626,172 m. Column 34 and row 21
    // then start at about 1,252,344 east and 6,887,893 north.
    const side = (2 * half) / 64;
    const [column, row] = [34, 21];
    const west = column * side - half;
    const north = half - row * side;
    // Two tiles wide and one high, drawn at 512 by 256 pixels, so the picture has the resolution
    // of the tiles and can be compared pixel by pixel.
    const box = [west, north - side, west + 2 * side, north].join();
    const whole = await pixelsOf(
      await ask(
        `VERSION=1.3.0&REQUEST=GetMap&LAYERS=map&STYLES=&CRS=EPSG:3857&BBOX=${box}&WIDTH=512&HEIGHT=256&FORMAT=image/png`,
      ),
    );
    for (const index of [0, 1]) {
      const tile = await pixelsOf(await fetch(`${demo.address}/tiles/6/${column + index}/${row}.png`));
      let different = 0;
      for (let i = 0; i < tile.data.length; i++) {
        const pixel = Math.floor(i / 4);
        const x = (pixel % 256) + index * 256;
        // The same pixel in the wide picture. In the second tile, pixel 257 is column 1 of row 1,
        // so x is 257 and its values start at (512 + 257) * 4 = 3076.
        const other = whole.data[(Math.floor(pixel / 256) * whole.width + x) * 4 + (i % 4)]!;
        if (Math.abs(tile.data[i]! - other) > 40) different++;
      }
      // A letter cut by the edge is smoothed a little differently; a missing one would be hundreds of values.
      expect(different).toBeLessThan(30);
    }
  });
});

describe('feature information', () => {
  it.each([
    ['text/xml', '<Attribute Name="name">Warsaw</Attribute>'],
    ['application/json', '"coordinates":[21.01178,52.22977]'],
    ['application/vnd.ogc.gml', '<gml:coordinates>21.011780,52.229770 21.011780,52.229770</gml:coordinates>'],
  ])('tells in %s what is under a pixel', async (format, part) => {
    const rest = `LAYERS=map&QUERY_LAYERS=map&WIDTH=1000&HEIGHT=600&FORMAT=image/png&INFO_FORMAT=${format}`;
    // Warsaw lies (21.01178 - 15) / 10 * 1000 = 601.2 pixels from the left and (56 - 52.22977) / 6
    // * 600 = 377.0 from the top. Both queries mean the same box and point, in the axis order and
    // parameter names of their version.
    for (const query of [
      'VERSION=1.3.0&CRS=EPSG:4326&BBOX=50,15,56,25&I=602&J=377',
      'VERSION=1.1.1&SRS=EPSG:4326&BBOX=15,50,25,56&X=602&Y=377',
    ]) {
      const response = await ask(`REQUEST=GetFeatureInfo&${query}&${rest}`);
      expect(response.headers.get('content-type')).toContain(format);
      expect(await response.text()).toContain(part);
    }
  });
});

it.each([
  ['1.1.1', 'application/vnd.ogc.se_xml', 'SRS=EPSG:9999&LAYERS=map', 'InvalidSRS'],
  ['1.3.0', 'text/xml', 'CRS=EPSG:9999&LAYERS=map', 'InvalidCRS'],
  ['1.3.0', 'text/xml', 'CRS=CRS:84&LAYERS=nothing', 'LayerNotDefined'],
  ['1.3.0', 'text/xml', 'CRS=CRS:84&LAYERS=map&FORMAT=image/gif', 'InvalidFormat'],
])('reports a wrong request in the form of version %s', async (version, type, query, code) => {
  // The case of image/gif sends FORMAT twice and expects the later one to count, so the query has
  // to follow these defaults.
  const rest = 'REQUEST=GetMap&BBOX=0,0,1,1&WIDTH=4&HEIGHT=4&FORMAT=image/png';
  const response = await ask(`VERSION=${version}&${rest}&${query}`);
  expect(response.headers.get('content-type')).toContain(type);
  const report = await response.text();
  expect(report).toContain(`<ServiceExceptionReport version="${version}"`);
  expect(report).toContain(`<ServiceException code="${code}">`);
});
