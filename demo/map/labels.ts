import { textWidth } from './fonts';
import { type Label, LabelLevel, type Spot } from './label-level';
import { once } from './once';
import { readPlaces } from './places';
import type { Box, Plane } from './planes';
import { findCrossings, type Shape } from './shapes';
import { readCountries } from './world';

const seas: readonly (readonly [name: string, lng: number, lat: number, fromLevel: number])[] = [
  ['Pacific Ocean', -140, 8, 1],
  ['Atlantic Ocean', -42, 28, 1],
  ['Indian Ocean', 78, -22, 1],
  ['Pacific Ocean', 165, 22, 3],
  ['South Pacific Ocean', -120, -32, 3],
  ['South Atlantic Ocean', -15, -27, 3],
  ['Southern Ocean', 20, -61, 3],
  ['Southern Ocean', -100, -62, 3],
  ['Arctic Ocean', -10, 82, 3],
  ['Mediterranean Sea', 18.5, 34.2, 4],
  ['Arabian Sea', 64, 15, 4],
  ['Bay of Bengal', 88, 14, 4],
  ['South China Sea', 114, 14, 4],
  ['Philippine Sea', 134, 17, 4],
  ['Sea of Okhotsk', 149, 54, 4],
  ['Bering Sea', -178, 58, 4],
  ['Tasman Sea', 160, -38, 4],
  ['Coral Sea', 156, -16, 4],
  ['Caribbean Sea', -75, 15, 4],
  ['Gulf of Mexico', -90, 25, 4],
  ['Hudson Bay', -85, 60, 4],
  ['Labrador Sea', -54, 58, 4],
  ['Norwegian Sea', 2, 67, 4],
  ['Barents Sea', 40, 74, 4],
  ['Kara Sea', 68, 76, 4],
  ['Gulf of Guinea', 2, 2, 4],
  ['North Sea', 3.2, 56.2, 5],
  ['Baltic Sea', 19.3, 56.4, 5],
  ['Black Sea', 34.5, 43.2, 5],
  ['Caspian Sea', 51, 41.5, 5],
  ['Red Sea', 38.3, 20.3, 5],
  ['Sea of Japan', 134.5, 40, 5],
];

/** The weight that a place needs to be named, by level. */
const leastWeights = [Infinity, Infinity, 3e7, 6e6, 1.5e6, 5e5, 1.5e5, 5e4, 2e4, 8e3, 3e3, 0];
const lastLevel = leastWeights.length - 1;
const lastCountryLevel = 7;

/**
 * The names on a plane, the same for every picture of it: a name that two tiles share is drawn whole by both.
 */
export class Labels {
  readonly #plane: Plane;
  readonly #levels: LabelLevel[] = [];
  #spots: readonly Spot[] | undefined;

  constructor(plane: Plane) {
    this.#plane = plane;
  }

  /** The labels that may reach into a box on pictures with this many units a pixel. */
  find(box: Box, resolution: number): Label[] {
    const nearest = Math.floor(Math.log2(this.#plane.resolution / resolution) + 0.01);
    const level = Math.min(Math.max(nearest, 0), lastLevel);
    this.#levels[level] ??= this.#createLevel(level);
    return this.#levels[level].find(box, resolution);
  }

  #createLevel(level: number): LabelLevel {
    const spots = this.#findSpots(leastWeights[level]!);
    const labels = new LabelLevel(
      this.#plane,
      this.#plane.resolution / 2 ** level,
      spots,
      leastWeights[level]!,
    );
    const { project, area } = this.#plane;
    for (const [text, lng, lat, fromLevel] of seas) {
      if (level < fromLevel || !contains(area, lng, lat)) continue;
      const [east, north] = project(lng, lat);
      labels.addArea({ text, kind: 'sea', east, north, font: 'Map Italic', size: level < 3 ? 11 : 13 });
    }
    if (level <= lastCountryLevel) {
      // A country's name makes way for the cities that are known from one level out.
      labels.settleFirst(this.#findSpots(leastWeights[Math.max(level - 1, 0)]!).length);
      this.#addCountries(labels, level);
    }
    return labels;
  }

  #addCountries(labels: LabelLevel, level: number): void {
    const { project, area, resolution } = this.#plane;
    const font = 'Map Bold';
    for (const { text, runs } of readCountryNames()) {
      const width = textWidth(text, font);
      runs.some(({ west, east, lat }) => {
        const middle = (west + east) / 2;
        if (!contains(area, middle, lat)) return false;
        const [x, y] = project(middle, lat);
        const room = ((project(middle + 0.5, lat)[0] - x) * 2 * (east - west) * 2 ** level) / resolution;
        const size = Math.min(Math.floor((room * 0.85) / width), 10 + level);
        return size >= 9 && labels.addArea({ text, kind: 'country', east: x, north: y, font, size });
      });
    }
  }

  /** The places of at least this weight, the weightiest first. */
  #findSpots(leastWeight: number): readonly Spot[] {
    const { project, area } = this.#plane;
    this.#spots ??= readPlaces()
      .filter(({ lng, lat }) => contains(area, lng, lat))
      .map((place) => {
        const [east, north] = project(place.lng, place.lat);
        return { place, east, north };
      });
    const end = this.#spots.findIndex(({ place }) => place.weight < leastWeight);
    return end < 0 ? this.#spots : this.#spots.slice(0, end);
  }
}

const contains = ({ west, south, east, north }: Box, lng: number, lat: number): boolean =>
  lng >= west && lng <= east && lat >= south && lat <= north;

/** A way through a country along a parallel. */
interface Run {
  readonly lat: number;
  readonly west: number;
  readonly east: number;
}

interface CountryName {
  readonly text: string;
  /** Where the name may stand, the best first. */
  readonly runs: readonly Run[];
}

/** The names of the largest countries come first. */
const readCountryNames = once((): readonly CountryName[] =>
  readCountries('50m')
    .map(({ name, rings }) => {
      const sizeOf = ({ west, south, east, north }: Box) => (east - west) * (north - south);
      const mainland = rings.reduce((a, b) => (sizeOf(b.bounds) > sizeOf(a.bounds) ? b : a));
      return { text: name.replace(' of America', '').toUpperCase(), runs: findRuns(mainland) };
    })
    .sort((a, b) => widthOf(b.runs[0]!) - widthOf(a.runs[0]!)),
);

const widthOf = ({ west, east }: Run): number => east - west;

/** The long ways through a country, those near its middle before those at its ends. */
function findRuns(ring: Shape): Run[] {
  const { south, north } = ring.bounds;
  const found: { run: Run; score: number }[] = [];
  for (let share = 0.14; share < 0.87; share += 0.04) {
    const lat = south + (north - south) * share;
    const crossings = findCrossings(ring, lat);
    for (let i = 0; i + 1 < crossings.length; i += 2) {
      const run = { lat, west: crossings[i]!, east: crossings[i + 1]! };
      found.push({ run, score: widthOf(run) * (1 - Math.abs(share - 0.5)) });
    }
  }
  return found.sort((a, b) => b.score - a.score).map(({ run }) => run);
}
