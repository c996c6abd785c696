import { type Font, textWidth } from './fonts';
import type { Place } from './places';
import type { Box, Plane } from './planes';
import { Room } from './room';

/** A name at its final place; sizes and offsets are pixels. */
export interface Label {
  readonly text: string;
  readonly kind: 'place' | 'country' | 'sea';
  /** In units of the plane: the place itself, or the middle of a country's or sea's name. */
  readonly east: number;
  readonly north: number;
  readonly font: Font;
  readonly size: number;
  /** From that point to the left end and the middle line of the text, to the right and up. */
  readonly dx: number;
  readonly dy: number;
  readonly width: number;
  readonly place?: Place;
}

/** A place on a plane. */
export interface Spot {
  readonly place: Place;
  readonly east: number;
  readonly north: number;
}

const cellSize = 256;
/** No name is longer, in pixels, and none reaches further up or down. */
const longest = 240;
const highest = 40;
/** From a place to the edge of its dot and the space around it. */
const dotReach = 4;

/**
 * The labels of one zoom level. A place is named where its name touches none of a weightier place, so a name
 * depends only on what is near it: each is settled when a picture first comes by.
 */
export class LabelLevel {
  readonly #resolution: number;
  /** The width of the world in pixels. */
  readonly #turn: number | undefined;
  readonly #spots: readonly Spot[];
  readonly #leastWeight: number;
  readonly #cells = new Map<string, number[]>();
  readonly #room = new Room();
  readonly #areas: Label[] = [];
  /** By the number of the spot; null where there was no room. */
  readonly #names = new Map<number, Label | null>();

  /** The resolution is the level's own, in units a pixel. The spots are sorted, the weightiest first. */
  constructor(plane: Plane, resolution: number, spots: readonly Spot[], leastWeight: number) {
    this.#resolution = resolution;
    this.#turn = plane.period && plane.period / resolution;
    this.#spots = spots;
    this.#leastWeight = leastWeight;
    spots.forEach(({ east, north }, index) => {
      const cell = `${Math.floor(east / resolution / cellSize)},${Math.floor(north / resolution / cellSize)}`;
      const indices = this.#cells.get(cell);
      if (indices) indices.push(index);
      else this.#cells.set(cell, [index]);
    });
  }

  /** Names the weightiest places before any area is added. */
  settleFirst(count: number): void {
    for (let index = 0; index < count; index++) this.#settle(index);
  }

  /** Sets the name of a country or sea around its middle, if there is room. */
  addArea(area: Omit<Label, 'dx' | 'dy' | 'width'>): boolean {
    const width = textWidth(area.text, area.font) * area.size;
    const label = this.#set({ ...area, width }, [[-width / 2, 0]]);
    if (label) this.#areas.push(label);
    return label !== null;
  }

  /** The labels that may reach into the box when it is drawn with this many units a pixel. */
  find(box: Box, resolution: number): Label[] {
    const margin = longest * resolution;
    const seen = {
      west: (box.west - margin) / this.#resolution,
      south: (box.south - highest * resolution) / this.#resolution,
      east: (box.east + margin) / this.#resolution,
      north: (box.north + highest * resolution) / this.#resolution,
    };
    const found: Label[] = [];
    for (const shift of this.#turnsIn(seen)) {
      const east = shift * this.#resolution;
      const add = (label: Label) => found.push(shift === 0 ? label : { ...label, east: label.east + east });
      for (const area of this.#areas) if (this.#isInside(area, seen, shift)) add(area);
      for (const index of this.#near(seen, shift)) {
        const name = this.#settle(index);
        if (name) add(name);
      }
    }
    return found;
  }

  #settle(index: number): Label | null {
    const known = this.#names.get(index);
    if (known !== undefined) return known;
    const { place, east, north } = this.#spots[index]!;
    const font: Font = place.isCapital ? 'Map Bold' : 'Map Regular';
    const prominence = Math.log10(Math.max(place.weight, 1) / Math.max(this.#leastWeight, 1000));
    const size = Math.round(Math.min(Math.max(12 + prominence * 1.5, 12), 17));
    const width = textWidth(place.name, font) * size;

    const x = east / this.#resolution;
    const y = north / this.#resolution;
    const reach = longest + Math.min(width, longest) + 30;
    const around = { west: x - reach, south: y - 2 * highest, east: x + reach, north: y + 2 * highest };
    for (const shift of this.#turnsIn(around)) {
      for (const other of this.#near(around, shift)) if (other < index) this.#settle(other);
    }

    // Beside its place, or above or below it.
    const above = size * 0.6 + 6;
    const label: Omit<Label, 'dx' | 'dy'> = {
      text: place.name,
      kind: 'place',
      east,
      north,
      font,
      size,
      width,
      place,
    };
    const name =
      width > longest
        ? null
        : this.#set(label, [
            [7, 0],
            [-7 - width, 0],
            [-width / 2, above],
            [-width / 2, -above],
          ]);
    this.#names.set(index, name);
    return name;
  }

  /** Takes the first of the offsets where the label touches no other. */
  #set(label: Omit<Label, 'dx' | 'dy'>, offsets: readonly (readonly [number, number])[]): Label | null {
    const x = label.east / this.#resolution;
    const y = label.north / this.#resolution;
    const dot = { west: x - dotReach, south: y - dotReach, east: x + dotReach, north: y + dotReach };
    if (label.place && !this.#room.isFree(dot)) return null;
    const reach = label.size * 0.65 + 2;
    for (const [dx, dy] of offsets) {
      const west = x + dx - 5;
      const text = { west, south: y + dy - reach, east: west + label.width + 10, north: y + dy + reach };
      if (!this.#room.isFree(text)) continue;
      this.#take(text);
      if (label.place) this.#take(dot);
      return { ...label, dx, dy };
    }
    return null;
  }

  /** What reaches over one edge of the world is in the way at the other. */
  #take(box: Box): void {
    this.#room.take(box);
    const turn = this.#turn;
    if (!turn) return;
    if (box.west < longest - turn / 2)
      this.#room.take({ ...box, west: box.west + turn, east: box.east + turn });
    if (box.east > turn / 2 - longest)
      this.#room.take({ ...box, west: box.west - turn, east: box.east - turn });
  }

  /** How far the world has to be moved, in pixels, for each time that the box sees it. */
  #turnsIn({ west, east }: Box): number[] {
    const turn = this.#turn;
    if (!turn) return [0];
    const first = Math.floor(west / turn + 0.5);
    const last = Math.floor(east / turn + 0.5);
    return Array.from({ length: last - first + 1 }, (_, index) => (first + index) * turn);
  }

  /** The numbers of the spots in the box, with the world moved by the shift. */
  #near(box: Box, shift: number): number[] {
    const found: number[] = [];
    const lastColumn = Math.floor((box.east - shift) / cellSize);
    for (let column = Math.floor((box.west - shift) / cellSize); column <= lastColumn; column++) {
      for (let row = Math.floor(box.south / cellSize); row <= Math.floor(box.north / cellSize); row++) {
        for (const index of this.#cells.get(`${column},${row}`) ?? []) {
          if (this.#isInside(this.#spots[index]!, box, shift)) found.push(index);
        }
      }
    }
    return found;
  }

  #isInside(
    point: { east: number; north: number },
    { west, south, east, north }: Box,
    shift: number,
  ): boolean {
    const x = point.east / this.#resolution + shift;
    const y = point.north / this.#resolution;
    return x >= west && x <= east && y >= south && y <= north;
  }
}
