import type { SKRSContext2D } from '@napi-rs/canvas';
import {
  findLabels,
  type Painter,
  paintBorders,
  paintLand,
  paintNames,
  paintWater,
  pixelsOf,
  type View,
} from './painting';
import type { Place } from './places';
import { findCountry } from './world';

/** What a layer knows about something on the map. */
export interface Feature {
  readonly properties: Readonly<Record<string, string | number>>;
  /** In degrees; absent for what is no point. */
  readonly point?: readonly [lng: number, lat: number];
}

export interface Layer {
  readonly name: string;
  readonly title: string;
  /** A group is drawn as all that it holds, the first at the bottom. */
  readonly layers?: readonly Layer[];
  readonly paint?: Painter;
  /** What lies at a pixel of a picture, the nearest first. */
  readonly find?: (view: View, x: number, y: number) => Feature[];
}

const regionNames = new Intl.DisplayNames('en', { type: 'region' });
/** As far as a finger in a glove may miss, in pixels. */
const fingerReach = 12;

export const toFeature = ({ name, country, population, isCapital, lng, lat }: Place): Feature => ({
  properties: {
    name,
    country: regionNames.of(country) ?? country,
    population,
    capital: isCapital ? 'yes' : 'no',
  },
  point: [lng, lat],
});

function findPlaces(view: View, x: number, y: number): Feature[] {
  const { toX, toY } = pixelsOf(view);
  return findLabels(view)
    .flatMap(({ place, east, north }) =>
      place ? [{ place, distance: Math.hypot(toX(east) - x, toY(north) - y) }] : [],
    )
    .filter(({ place, distance }) => distance <= radiusOf(place) + fingerReach)
    .sort((a, b) => a.distance - b.distance)
    .map(({ place }) => toFeature(place));
}

/** 3 pixels for a village of 1,000, 9 for a city of ten millions: less than the way to the name beside it. */
const radiusOf = ({ population }: Place): number => 1.5 * Math.log10(Math.max(population, 100)) - 1.5;

function paintPopulation(context: SKRSContext2D, view: View): void {
  const { toX, toY } = pixelsOf(view);
  const circles = findLabels(view).flatMap(({ place, east, north }) =>
    place ? [{ x: toX(east), y: toY(north), radius: radiusOf(place) }] : [],
  );
  context.fillStyle = 'rgba(214, 84, 32, 0.55)';
  context.strokeStyle = '#8f2f0c';
  context.lineWidth = 1.5;
  for (const { x, y, radius } of circles.sort((a, b) => b.radius - a.radius)) {
    context.beginPath();
    context.arc(x, y, radius, 0, 2 * Math.PI);
    context.fill();
    context.stroke();
  }
}

/** The map that the tiles show, too. */
export const baseMap: Layer = {
  name: 'map',
  title: 'World map',
  layers: [
    { name: 'water', title: 'Water', paint: paintWater },
    {
      name: 'land',
      title: 'Land, lakes and rivers',
      paint: paintLand,
      find: ({ plane, box, width, height }, x, y) => {
        const east = box.west + ((x + 0.5) / width) * (box.east - box.west);
        const north = box.north - ((y + 0.5) / height) * (box.north - box.south);
        const country = findCountry(...plane.unproject(east, north));
        return country ? [{ properties: { country } }] : [];
      },
    },
    { name: 'borders', title: 'Borders', paint: paintBorders },
    { name: 'places', title: 'Names', paint: paintNames, find: findPlaces },
  ],
};

export const rootLayer: Layer = {
  name: 'world',
  title: 'The world in maps',
  layers: [
    baseMap,
    { name: 'population', title: 'Towns by population', paint: paintPopulation, find: findPlaces },
  ],
};

/** A layer with all that it holds, from the bottom up. */
export const flatten = (layer: Layer): readonly Layer[] => [layer, ...(layer.layers ?? []).flatMap(flatten)];
