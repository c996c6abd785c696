import { type Canvas, createCanvas, type SKRSContext2D } from '@napi-rs/canvas';
import type { Label } from './label-level';
import { Labels } from './labels';
import { once } from './once';
import type { Box, Plane } from './planes';
import { clip, type Shape, touches } from './shapes';
import { worldOn } from './world';

export type Painter = (context: SKRSContext2D, view: View) => void;

/** A picture to draw: what it shows of a plane, on how many pixels. */
export interface View {
  readonly plane: Plane;
  readonly box: Box;
  readonly width: number;
  readonly height: number;
}

const colours = {
  water: '#a6cfe3',
  shore: '#5f9dbd',
  land: '#f7f4ea',
  border: '#8d6f9c',
  borderGlow: 'rgba(170, 140, 185, 0.28)',
  place: '#10181f',
  country: '#6d5679',
  sea: '#2f6f93',
  halo: 'rgba(250, 248, 241, 0.88)',
};

/** Pixels around the picture in which shapes are still drawn, so that no cut is seen. */
const margin = 8;
/** From here on, shapes are drawn with all detail that there is, in zoom levels. */
const fineLevel = 5;

const labelsOn = once((plane: Plane) => new Labels(plane));

const resolutionOf = ({ box, width, height }: View): number =>
  Math.min((box.east - box.west) / width, (box.north - box.south) / height);

const levelOf = (view: View): number => Math.log2(view.plane.resolution / resolutionOf(view));
const worldFor = (view: View) => worldOn(view.plane, levelOf(view) < fineLevel ? '50m' : '10m');

export function paint(view: View, painters: readonly Painter[], background?: string): Canvas {
  const canvas = createCanvas(view.width, view.height);
  const context = canvas.getContext('2d');
  if (background) {
    context.fillStyle = background;
    context.fillRect(0, 0, view.width, view.height);
  }
  const { sheet } = view.plane;
  if (sheet) {
    const { toX, toY } = pixelsOf(view);
    const left = Math.max(toX(sheet.west), 0);
    const top = Math.max(toY(sheet.north), 0);
    context.beginPath();
    context.rect(
      left,
      top,
      Math.min(toX(sheet.east), view.width) - left,
      Math.min(toY(sheet.south), view.height) - top,
    );
    context.clip();
  }
  for (const painter of painters) painter(context, view);
  return canvas;
}

export function paintWater(context: SKRSContext2D, { width, height }: View): void {
  context.fillStyle = colours.water;
  context.fillRect(0, 0, width, height);
}

export function paintLand(context: SKRSContext2D, view: View): void {
  const { land, lakes, rivers } = worldFor(view);
  const level = levelOf(view);
  context.lineJoin = 'round';
  context.strokeStyle = colours.shore;

  // The land covers the inner half of its shore, and with it the line on which the ring of Antarctica closes.
  trace(context, view, land, true);
  context.lineWidth = level < 4 ? 1.2 : 2;
  context.stroke();
  context.fillStyle = colours.land;
  context.fill();

  if (level >= 3) {
    trace(context, view, rivers, false);
    context.lineWidth = Math.min(0.5 + (level - 3) * 0.3, 3);
    context.stroke();
  }
  trace(context, view, lakes, true);
  context.fillStyle = colours.water;
  context.fill();
  context.lineWidth = level < 4 ? 0.4 : 0.8;
  context.stroke();
}

export function paintBorders(context: SKRSContext2D, view: View): void {
  const level = levelOf(view);
  trace(context, view, worldFor(view).borders, false);
  context.lineJoin = 'round';
  if (level >= 4) {
    context.strokeStyle = colours.borderGlow;
    context.lineWidth = Math.min(level, 8);
    context.stroke();
  }
  context.strokeStyle = colours.border;
  context.lineWidth = level < 3 ? 0.6 : Math.min(0.4 + level * 0.15, 1.6);
  context.stroke();
}

export const findLabels = (view: View): Label[] => labelsOn(view.plane).find(view.box, resolutionOf(view));

/** From here on the configurations' layer of towns is on the map, with labels of its own. */
const namelessLevel = 10.5;

export function paintNames(context: SKRSContext2D, view: View): void {
  const { toX, toY } = pixelsOf(view);
  context.textBaseline = 'middle';
  context.lineJoin = 'round';
  for (const { text, kind, east, north, font, size, dx, dy, place } of findLabels(view)) {
    const x = toX(east);
    const y = toY(north);
    if (place) {
      context.beginPath();
      context.arc(x, y, place.isCapital ? 3.2 : 2.4, 0, 2 * Math.PI);
      context.fillStyle = place.isCapital ? colours.place : '#ffffff';
      context.fill();
      context.strokeStyle = colours.place;
      context.lineWidth = 1.3;
      context.stroke();
      if (levelOf(view) > namelessLevel) continue;
    }
    context.font = `${size}px "${font}"`;
    if (kind !== 'sea') {
      context.strokeStyle = colours.halo;
      context.lineWidth = 3;
      context.strokeText(text, x + dx, y - dy);
    }
    context.fillStyle = colours[kind];
    context.fillText(text, x + dx, y - dy);
    if (font === 'Map Regular') {
      // A little bolder than the font has it, for reading in the sun.
      context.strokeStyle = colours[kind];
      context.lineWidth = 0.35;
      context.strokeText(text, x + dx, y - dy);
    }
  }
}

export function pixelsOf({ box, width, height }: View) {
  const xScale = width / (box.east - box.west);
  const yScale = height / (box.north - box.south);
  return {
    toX: (east: number) => (east - box.west) * xScale,
    toY: (north: number) => (box.north - north) * yScale,
  };
}

/** Makes the shapes the context's path, in every turn of the world that the picture shows. */
function trace(context: SKRSContext2D, view: View, shapes: readonly Shape[], isRing: boolean): void {
  const { box, plane } = view;
  const { toX, toY } = pixelsOf(view);
  const xMargin = ((box.east - box.west) / view.width) * margin;
  const yMargin = ((box.north - box.south) / view.height) * margin;
  const period = plane.period ?? Infinity;
  const south = box.south - yMargin;
  const north = box.north + yMargin;
  context.beginPath();
  for (const shape of shapes) {
    const { bounds } = shape;
    // Shapes across the date line reach beyond the plane's edge, so each has turns of its own.
    const firstTurn = plane.period ? Math.ceil((box.west - xMargin - bounds.east) / period) : 0;
    const lastTurn = plane.period ? Math.floor((box.east + xMargin - bounds.west) / period) : 0;
    for (let turn = firstTurn; turn <= lastTurn; turn++) {
      const shift = turn === 0 ? 0 : turn * period;
      const seen = { west: box.west - xMargin - shift, south, east: box.east + xMargin - shift, north };
      if (!touches(bounds, seen)) continue;
      const points = clip(shape, seen, isRing);
      if (points.length < 4) continue;
      let lastSpot = 0;
      for (let i = 0; i < points.length; i += 2) {
        const x = toX(points[i]! + shift);
        const y = toY(points[i + 1]!);
        // Of points within half a pixel the first is enough. Where a cut begins plays no part, so tiles fit together.
        const spot = Math.floor(2 * x) * 0x10000 + Math.floor(2 * y);
        if (i === 0) context.moveTo(x, y);
        else if (spot !== lastSpot || i + 2 === points.length) context.lineTo(x, y);
        lastSpot = spot;
      }
      if (isRing) context.closePath();
    }
  }
}
