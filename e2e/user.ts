import { createCanvas, loadImage } from '@napi-rs/canvas';
import type { Page } from 'playwright';
import { expect, vi } from 'vitest';
import { demoAccount } from '../demo/configuration-service';
import type { Demo } from '../demo/server';
import type { ConfigurationDocument } from '../src/model/schema';
import { until } from './until';

export type DocumentChange = (document: ConfigurationDocument, demo: Demo) => unknown;

export const serviceUrl = (demo: Demo) => `${demo.address}/configuration-service`;

const isDocument = (value: unknown) => typeof value === 'object' && value !== null && 'schema' in value;

export type Pixel = readonly [x: number, y: number];

/**
 * Puts fingers on the screen, which stay there until they are lifted. With `pace`, the page is told that so many
 * milliseconds lie between two steps, however busy the machine is.
 */
export async function putFingers(page: Page, pixels: readonly Pixel[], pace?: number) {
  const screen = await page.context().newCDPSession(page);
  const start = Date.now();
  let steps = 0;
  async function send(type: 'touchStart' | 'touchMove' | 'touchEnd', fingers: readonly Pixel[]) {
    await screen.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: fingers.map(([x, y], id) => ({ id, x, y })),
      ...(pace !== undefined && { timestamp: (start + pace * steps++) / 1000 }),
    });
  }
  await send('touchStart', pixels);
  return { moveTo: (...fingers: Pixel[]) => send('touchMove', fingers), lift: () => send('touchEnd', []) };
}

/** One finger goes straight from a pixel by a distance, in four steps, and rests so many milliseconds before it lifts. */
export async function stroke(
  page: Page,
  [x, y]: Pixel,
  [right, down]: Pixel,
  { pace, rest = 0 }: { pace?: number; rest?: number } = {},
): Promise<void> {
  const finger = await putFingers(page, [[x, y]], pace);
  for (const share of [0.25, 0.5, 0.75, 1]) await finger.moveTo([x + right * share, y + down * share]);
  if (rest > 0) await page.waitForTimeout(rest);
  await finger.lift();
}

/** A long press with a finger. */
export async function hold(page: Page, pixel: Pixel): Promise<void> {
  const finger = await putFingers(page, [pixel]);
  await page.waitForTimeout(1200);
  await finger.lift();
}

/** Somebody with a phone, in front of the built page. */
export class User {
  /** What the page threw and nobody caught. Any that is left here at the end fails the test. */
  readonly errors: Error[] = [];

  constructor(
    readonly page: Page,
    readonly demo: Demo,
  ) {
    page.on('pageerror', (error) => this.errors.push(error));
  }

  /** Every document that the service hands out from now on is changed so: in place, or by answering another. */
  async changeDocuments(change: DocumentChange): Promise<void> {
    await this.page.route(`${serviceUrl(this.demo)}/configuration`, async (route) => {
      const document = await (await route.fetch()).json();
      const answer = change(document, this.demo);
      await route.fulfill({ json: isDocument(answer) ? answer : document });
    });
  }

  readonly press = (name: string) => this.page.getByRole('button', { name, exact: true }).click();

  readonly pressBackButton = () => this.page.evaluate(() => document.dispatchEvent(new Event('backbutton')));

  readonly hold = (pixel: Pixel) => hold(this.page, pixel);

  async pressKeys(...keys: string[]): Promise<void> {
    for (const key of keys) await this.page.keyboard.press(key);
  }

  /** Ends once the side bar has slid away: until then it would take the next touch of the map. */
  async pressInSideBar(title: string): Promise<void> {
    await this.press('Menu');
    await this.page.locator('.sideBarButton', { hasText: title }).click();
    await this.page.locator('.sidebar_outer').waitFor({ state: 'hidden' });
  }

  readonly expectScreen = (title: string) => this.page.getByRole('heading', { name: title }).waitFor();
  readonly expectAlert = (text: string) =>
    this.page.getByRole('alert').getByText(text, { exact: true }).waitFor();

  async expectMap(name: string): Promise<void> {
    await until(this.page, () => document.querySelector('.mapSection > .active') === null);
    const headlines = await this.page.locator('.sideBarButtonHeadline').allTextContents();
    expect(headlines).toContain(`Current: ${name}`);
  }

  async openStartScreen(query = ''): Promise<void> {
    await this.page.goto(this.demo.address + query);
    await this.press('Accept');
    await this.expectScreen('Enter Configuration URL');
  }

  async goToService(): Promise<void> {
    await this.page.getByLabel('Configuration URL').fill(serviceUrl(this.demo));
    await this.press('Continue');
  }

  async signIn({ username, password } = demoAccount): Promise<void> {
    await this.page.getByLabel('Login').fill(username);
    await this.page.getByLabel('Password').fill(password);
    await this.press('Sign in');
  }

  async openMap(name = 'World map'): Promise<void> {
    await this.openStartScreen();
    await this.goToService();
    await this.signIn();
    await this.press(name);
    await this.expectMap(name);
  }

  /** From then on the page starts without a network. */
  async waitUntilPageIsKept(): Promise<void> {
    const listed = (await (await fetch(`${this.demo.address}/page-files.json`)).json()) as string[];
    const needed = ['./', 'nls/en/Core.json', ...listed];
    const findMissing = async (names: string[]) =>
      (await Promise.all(names.map(async (name) => ((await caches.match(name)) ? [] : name)))).flat();
    await vi.waitFor(async () => expect(await this.page.evaluate(findMissing, needed)).toEqual([]));
  }

  private async readScreen(): Promise<Uint8ClampedArray> {
    const picture = await loadImage(await this.page.screenshot());
    const context = createCanvas(picture.width, picture.height).getContext('2d');
    context.drawImage(picture, 0, 0);
    return context.getImageData(0, 0, picture.width, picture.height).data;
  }

  /** How many pixels of the screen have about that colour, given as "#rrggbb". */
  async countPixels(color: string): Promise<number> {
    const data = await this.readScreen();
    const channels = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16));
    let count = 0;
    for (let index = 0; index < data.length; index += 4) {
      if (channels.every((value, channel) => Math.abs(data[index + channel]! - value) < 30)) count++;
    }
    return count;
  }

  /** Cuts the network off once the browser has kept the page, and starts the same map again. */
  async restartWithoutNetwork(name: string): Promise<void> {
    await this.waitUntilPageIsKept();
    await this.page.context().setOffline(true);
    this.demo.controls.spoil('/', { isOffline: true });
    await this.page.reload();
    await this.signIn();
    await this.expectMap(name);
  }

  /** The shares of sea and land in what the screen shows. */
  async lookAtMap(): Promise<{ sea: number; land: number }> {
    const data = await this.readScreen();
    let sea = 0;
    let land = 0;
    for (let index = 0; index < data.length; index += 4) {
      const blueness = data[index + 2]! - data[index]!;
      if (blueness > 40) sea++;
      else if (blueness < -4 && data[index]! > 235) land++;
    }
    const total = data.length / 4;
    return { sea: sea / total, land: land / total };
  }
}
