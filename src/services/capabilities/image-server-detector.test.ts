import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type CrsBase, ImageSpaceCRS, LineString } from '../../geo';
import { type Footprint, WmsQuobeCapabilitiesDetector } from './image-server-detector';

const titles: Record<string, string> = { a: 'scene.v2.jp2', b: 'plain' };
const onGround = { srs: 'EPSG:4326', bbox: { minx: 10, miny: 50, maxx: 11, maxy: 51 } };
const styles: Record<string, object[]> = { plain: [{ name: 'relief' }, { name: 'grey' }] };
let footprints: Footprint[];
const network = vi.fn(async (address: string) => {
  // For '…&dataset=%2Fa' the match decodes to '/a', and slice drops the slash, which leaves the
  // key 'a'.
  const title = titles[decodeURIComponent(/dataset=(.*)$/.exec(address)![1]!).slice(1)];
  const answer = title
    ? { dqninfo: { dataset: { title, footprints, styles: styles[title] } } }
    : { error: 'no such picture' };
  return new Response(JSON.stringify(answer));
});

beforeEach(() => {
  footprints = [onGround];
  network.mockClear();
  vi.stubGlobal('fetch', network);
});
afterEach(() => void vi.unstubAllGlobals());

const service = (server: string) =>
  ({ getCapabilitiesUrl: async () => `https://${server}/discovery.dll?service=s` }) as never;

const imageCrs = (axes: 'enu' | 'esu') =>
  new ImageSpaceCRS({ code: 'CRS:1', axes, imageFileUri: 'scene.jp2', elevationFileUri: null });
const transformGeometry = async (line: LineString, crs: CrsBase) =>
  new LineString(
    crs,
    line.getCoords().map(([east, north]) => [(east - 10) * 400, (51 - north) * 300]),
  );
const getCRS = vi.fn(async () => imageCrs('esu'));
const create = () =>
  new WmsQuobeCapabilitiesDetector({ getCRS }, { transformGeometry: transformGeometry as never });

it('names pictures by their titles, asking each server once for each', async () => {
  const detector = create();
  const nameOf = (server: string, layerName: string) => detector.getName(service(server), { layerName });
  expect(await Promise.all([nameOf('a.example', 'a'), nameOf('a.example', 'a')])).toEqual([
    'scene.v2',
    'scene.v2',
  ]);
  expect(network.mock.calls.map(([address]) => address)).toEqual([
    'https://a.example/discovery.dll?service=s&dataset=%2Fa',
  ]);
  // The new title shows that the second server is really asked. The change stays in place for the
  // tests that follow.
  titles.a = 'other.tif';
  expect(await nameOf('b.example', 'a')).toBe('other');
  expect(await nameOf('b.example', 'b')).toBe('plain');
  for (let time = 0; time < 2; time++) {
    await expect(nameOf('b.example', 'c')).rejects.toThrow('no such picture');
  }
  // Four addresses: 'a' on the first server, then 'a', 'b' and 'c' on the second. The repeated
  // refusal of 'c' adds no request.
  expect(network).toHaveBeenCalledTimes(4);
});

it.each([
  ['a', []],
  ['b', ['relief', 'grey']],
])('lists the styles of the picture %s as the server does', async (layerName, names) => {
  expect(await create().getStyleNames(service('a.example'), layerName)).toEqual(names);
});

it('finds where a picture lies, and how many pixels it has', async () => {
  const layer = {
    getLayerName: async () => 'b',
    getService: async () => service('c.example'),
    getLocalFileInfo: async () => ({ getFullName: async () => 'scene.jp2' }),
  };
  const detector = create();
  expect(await detector.getLayerFootprint(layer, 'EPSG:4326')).toEqual(onGround);
  // The server lists no footprint in this system and it is not the pixel system, so nothing is
  // worked out.
  expect(await detector.getLayerFootprint(layer, 'EPSG:3857')).toBeUndefined();
  expect(await detector.getLayerFootprint(layer, 'CRS:1')).toEqual({
    native: false,
    srs: 'CRS:1',
    bbox: { minx: 0, miny: 0, maxx: 400, maxy: 300 },
  });
  expect(getCRS.mock.calls).toEqual([
    [{ base: 'EPSG:4326', fixedAxes: 'enu' }],
    [{ base: 'CRS:1', elevationFileUri: null, imageFileUri: 'scene.jp2' }],
  ]);
  footprints = [];
  // A new detector is needed here, because the earlier one still holds the answer with a
  // footprint.
  await expect(create().getLayerFootprint(layer, 'CRS:1')).rejects.toThrow(
    'InvalidState: Missing footprints response',
  );
});
