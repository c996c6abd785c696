/*
 * Files each taken box under every 128-pixel cell it reaches, so that a new box is compared only
 * with those that share a cell.
 */
import type { Box } from './planes';

const cellSize = 128;

/** Which parts of a plane are taken, in pixels, south being down. */
export class Room {
  readonly #cells = new Map<string, Box[]>();

  isFree(box: Box): boolean {
    return cellsOf(box).every((cell) =>
      (this.#cells.get(cell) ?? []).every(
        ({ west, south, east, north }) =>
          west >= box.east || east <= box.west || south >= box.north || north <= box.south,
      ),
    );
  }

  take(box: Box): void {
    for (const cell of cellsOf(box)) {
      const taken = this.#cells.get(cell);
      if (taken) taken.push(box);
      else this.#cells.set(cell, [box]);
    }
  }
}

/**
 * West must not exceed east, nor south north, or the loops can end up with no cells. Pixels 120 to
 * 130 reach columns 0 and 1.
 */
function cellsOf({ west, south, east, north }: Box): string[] {
  const cells: string[] = [];
  for (let column = Math.floor(west / cellSize); column <= Math.floor(east / cellSize); column++) {
    for (let row = Math.floor(south / cellSize); row <= Math.floor(north / cellSize); row++) {
      cells.push(`${column},${row}`);
    }
  }
  return cells;
}
