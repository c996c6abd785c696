/*
 * Reshapes polygons by finger and judges the outcome by the handles on the screen and by the
 * geometry that the page writes to the console. One corner is selected, the other corners have
 * main handles, and indirect ones sit halfway along the edges. Expected places are computed from
 * the handles' pixels before a stroke plus the way of the finger, so the map must not move during
 * a reshaping.
 */
import type { ExpectStatic } from 'vitest';
import { editionTest as test } from './fixtures';
import { findHandles, type Place, tapMiddle, withPolygon } from './reshaping';
import { type Pixel, stroke, type User } from './user';

/**
 * Runs counter-clockwise from the south-west corner and repeats it at the end to close the ring.
 * Tests rely on this order: outer[2] is the north-east corner and outer[3] the north-west one.
 */
const ring = (west: number, south: number, east: number, north: number): Place[] => [
  [west, south],
  [east, south],
  [east, north],
  [west, north],
  [west, south],
];

/** In the sea off Poland. */
const outer = ring(17.5, 55.1, 18.5, 55.7);
const hole = ring(17.65, 55.5, 17.85, 55.6);
/**
 * The view is centred on 18, 55.4, which lies inside the polygon but outside its hole, so a tap in
 * the middle hits it.
 */
const reef = withPolygon([outer, hole], [18, 55.4], 500_000);

/** Drags the south-west corner and the northern midpoint, and removes the south-east corner. */
async function reshape(user: User, expect: ExpectStatic): Promise<void> {
  const { page } = user;
  // A precision of -0.5 admits a difference of about 1.6 pixels. The list has one entry, so
  // exactly one handle may be selected.
  const expectActiveAt = ([x, y]: Pixel) =>
    expect
      .poll(() => findHandles(user, 'selected'))
      .toEqual([[expect.closeTo(x, -0.5), expect.closeTo(y, -0.5)]]);
  // A miss shifts only where the finger lands. The handle must move by the finger's way without
  // jumping under it, so the expected place leaves the miss out.
  async function drag(from: Pixel, right: number, down: number, miss = 0): Promise<void> {
    await stroke(page, [from[0] + miss, from[1]], [right, down]);
    await expectActiveAt([from[0] + right, from[1] + down]);
  }

  await tapMiddle(user);
  await user.pressInSideBar('Reshape');
  // Four corners and four midpoints of the outer ring: the hole gets no handles.
  await expect.poll(() => findHandles(user)).toHaveLength(8);
  // The ring's first corner is selected at the start, and the rest come in the order of the ring,
  // so the third midpoint is the northern one.
  const [southWest] = await findHandles(user, 'selected');
  const [southEast, ...northern] = await findHandles(user, 'main');
  const [, , northMiddle] = await findHandles(user, 'indirect');

  // Beside its picture, as a glove would take it.
  await drag(southWest!, -20, 60, 19);
  await drag(northMiddle!, 0, -60);
  // A dragged midpoint becomes a corner and gets a new midpoint on either side, which makes two
  // handles more.
  await expect.poll(() => findHandles(user)).toHaveLength(10);
  // The drag also selects this corner, and the selected corner is the one that the button removes.
  await drag(southEast!, 0, 40);
  await page.getByRole('button', { name: 'Remove vertex' }).tap();
  await expect.poll(() => findHandles(user)).toHaveLength(8);
  // The map has stayed put.
  expect(await findHandles(user)).toEqual(expect.arrayContaining(northern));

  await page.getByText('Changed', { exact: true }).waitFor();
  // Waits from before the press, so that the line cannot be missed.
  const report = page.waitForEvent('console', (line) => line.text().startsWith('Reshaped: '));
  await user.press('Done');
  const { geometry } = JSON.parse((await report).text().replace('Reshaped: ', ''));
  // The ring now starts at the north-east corner and closes there. Corners that no finger touched
  // must keep their exact coordinates, as must the hole.
  const [[northEast, added, northWest, moved, ...rest], ...holes] = geometry.coordinates;
  expect([geometry.type, northEast, northWest, rest, holes]).toEqual([
    'Polygon',
    outer[2],
    outer[3],
    [outer[2]],
    [hole],
  ]);
  // The polygon was 0.6 degrees high, from 55.1 to 55.7, so its height in pixels gives the scale
  // that turns a drag of 60 pixels into degrees.
  const degreesPerPixel = 0.6 / (southEast![1] - northern[0]![1]);
  expect(added).toEqual([expect.closeTo(18, 1), expect.closeTo(55.7 + 60 * degreesPerPixel, 1)]);
  expect(moved[0]).toBeLessThan(17.5);
  expect(moved[1]).toBeCloseTo(55.1 - 60 * degreesPerPixel, 1);
  await page.getByRole('button', { name: 'Menu' }).waitFor();
  expect(await findHandles(user)).toEqual([]);
  expect(await page.getByRole('button', { name: 'Remove vertex' }).count()).toBe(0);
}

test('a finger reshapes a polygon, which keeps its hole; the same in the next configuration’s grid', async ({
  openMap,
  expect,
}) => {
  const user = await openMap('World map', reef);
  await reshape(user, expect);
  await user.pressInSideBar('Configurations');
  await user.press('Poland, national grid');
  await user.expectMap('Poland, national grid');
  // The expected degrees are the same in this grid, so the result must come back as longitude and
  // latitude here too.
  await reshape(user, expect);
});

test('of the handles that a finger reaches, the nearest takes it, and only one in sight can be removed', async ({
  openMap,
  expect,
}) => {
  // So small on the screen that a finger on one handle reaches its neighbours as well.
  const [width, height] = [0.2, 0.113];
  const user = await openMap(
    'World map',
    withPolygon([ring(18, 55.4, 18 + width, 55.4 + height)], [18 + width / 2, 55.4 + height / 2], 500_000),
  );
  await tapMiddle(user);
  await user.pressInSideBar('Reshape');
  await expect.poll(() => findHandles(user)).toHaveLength(8);
  const corners = [...(await findHandles(user, 'selected')), ...(await findHandles(user, 'main'))];
  for (const [x, y] of corners) {
    // Away from the middle of the screen at 180, 370: a corner at 100, 300 goes 20 pixels left and
    // 20 up, and so keeps clear of the corners still to come.
    const outwards: Pixel = [x < 180 ? -20 : 20, y < 370 ? -20 : 20];
    await stroke(user.page, [x, y], outwards);
    await expect
      .poll(() => findHandles(user, 'selected'))
      .toEqual([[expect.closeTo(x + outwards[0], -0.5), expect.closeTo(y + outwards[1], -0.5)]]);
  }
  // A midpoint taken by mistake would have become a corner and raised the number.
  expect(await findHandles(user)).toHaveLength(8);

  // What the button would remove must be on the screen.
  const remove = user.page.getByRole('button', { name: 'Remove vertex' });
  await remove.waitFor();
  // Starts beside the polygon and so moves the map, which carries the selected corner off the
  // screen. The second stroke brings it back by the same way.
  await stroke(user.page, [60, 660], [0, -420], { rest: 300 });
  await remove.waitFor({ state: 'hidden' });
  await stroke(user.page, [60, 240], [0, 420], { rest: 300 });
  await remove.waitFor();
});

test('a start on a country fails, and the way back to the map works', async ({ openMap, expect }) => {
  // The middle of this view lies on a country and not on the polygon in the sea, so the tap picks
  // the country.
  const user = await openMap('World map', withPolygon([outer], [19, 52], 500_000));
  await tapMiddle(user);
  await user.pressInSideBar('Reshape');
  await user.page.getByText('This feature cannot be reshaped').waitFor();
  expect(await findHandles(user)).toEqual([]);
  await user.pressBackButton();
  await user.page.getByRole('button', { name: 'Menu' }).waitFor();
  // The country is drawn again, and a tap opens its panel.
  await tapMiddle(user);
});
