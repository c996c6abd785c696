/*
 * Offers a driver, through one global object, functions that time and count a map in the page.
 * `own` and `bare` both go through `time` and differ only in how the map is made, which keeps
 * their times comparable. `time` leaves its changed `src` setter and its listener behind, and all
 * functions draw into the same element, so each call needs a fresh page.
 */
import L from 'leaflet';
import { openMap } from '../e2e/map-page';
import type { ConfigurationDocument } from '../src/model/schema';

/** Milliseconds from the configuration in hand. */
export interface MapTimes {
  readonly firstTileAsked: number;
  readonly allTilesShown: number;
}

const container = (): HTMLElement => document.getElementById('map')!;

/** Watches the pictures of two layers, whoever makes them. */
async function time(showMap: () => unknown): Promise<MapTimes> {
  const start = performance.now();
  const timePassed = (): number => performance.now() - start;
  let firstTileAsked = 0;
  const source = Object.getOwnPropertyDescriptor(HTMLImageElement.prototype, 'src')!;
  // Changed on the prototype, the setter sees each image whose `src` is assigned, in whichever
  // code; the spread keeps the getter.
  Object.defineProperty(HTMLImageElement.prototype, 'src', {
    ...source,
    set(address: string) {
      firstTileAsked ||= timePassed();
      source.set!.call(this, address);
    },
  });
  // The listener is in place before `showMap` runs, so no early picture is missed. Without the
  // count of two layers, a finished base map could pass for the whole map.
  const allTilesShown = new Promise<number>((resolve) => {
    const listener = (): void => {
      const hasBoth = container().querySelectorAll('.leaflet-layer').length === 2;
      const isWhole = [...container().querySelectorAll('img')].every(({ complete }) => complete);
      if (hasBoth && isWhole) resolve(timePassed());
    };
    // Load events of images don't bubble, so only capturing brings them to the container.
    container().addEventListener('load', listener, { capture: true });
  });
  await showMap();
  // The order of the properties matters: `firstTileAsked` is read only after the wait, when the
  // setter has filled it in.
  return { allTilesShown: await allTilesShown, firstTileAsked };
}

/** What the configuration says, written down for the widget alone. */
function showBareMap(address: string): void {
  const map = L.map(container(), { attributionControl: false, zoomControl: false });
  map.setView([52, 15], 4);
  L.tileLayer(`${address}/tiles/{z}/{x}/{y}.png`).addTo(map);
  L.tileLayer
    .wms(`${address}/wms`, {
      layers: 'land,borders,places',
      format: 'image/png',
      transparent: true,
      version: '1.3.0',
    })
    .addTo(map);
}

/** How often the legend is read while the map is moved by hand. */
async function countReadings(configuration: ConfigurationDocument, moves: number): Promise<number> {
  const { activeLegendHandleMain, activeCameraPositionHandleMain, widget } = await openMap(
    configuration,
    container(),
  );
  // After the moves of its own, the map tells those by hand.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  // Counting starts after the map has opened and settled, so reads made while opening stay out.
  let readings = 0;
  const { getFlattenedLegendEntries } = activeLegendHandleMain;
  Object.assign(activeLegendHandleMain, {
    getFlattenedLegendEntries: () => {
      readings++;
      return getFlattenedLegendEntries();
    },
  });
  for (let move = 0; move < moves; move++) {
    // Listens before the move, since the event may come while `panBy` is still running.
    const told = new Promise((resolve) =>
      activeCameraPositionHandleMain.once('cameraPositionChanged', resolve),
    );
    widget.getMap().panBy([50, 0], { animate: false });
    await told;
  }
  return readings;
}

const functions = {
  own: (configuration: ConfigurationDocument) => time(() => openMap(configuration, container())),
  bare: (address: string) => time(() => showBareMap(address)),
  countReadings,
};
/**
 * `var` is needed for the name to become a typed property of `globalThis`.
 */
declare global {
  var measurements: typeof functions;
}
globalThis.measurements = functions;
