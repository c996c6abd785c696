import L from 'leaflet';
import { expect, it, onTestFinished, vi } from 'vitest';
import './map.css';
import { ShapeCanvas } from './shape-canvas';

// The canvas takes the place of steps that the widget does not publish. These fail when a new version goes other ways.

const nextFrame = () => new Promise(requestAnimationFrame);

/** A map of 400 by 400 pixels, whose positions are its pixels. */
async function openMap() {
  const container = document.body.appendChild(document.createElement('div'));
  container.style.cssText = 'width: 400px; height: 400px';
  onTestFinished(() => container.remove());
  const renderer = new ShapeCanvas();
  const map = L.map(container, { crs: L.CRS.Simple, renderer }).setView([-200, 200], 0);
  const addLine = (row: number, options: L.PathOptions = {}) =>
    L.polyline([L.latLng(-row, 10), L.latLng(-row, 50)], options).addTo(map);
  addLine(1);
  await nextFrame();
  const context = container.querySelector('canvas')!.getContext('2d')!;
  return { map, renderer, addLine, context };
}

it('sets a stroke up once for the shapes that share it, and draws each with its own', async () => {
  const { addLine, context } = await openMap();
  const setUps = vi.spyOn(context, 'setLineDash');
  const strokes: string[] = [];
  context.stroke = () =>
    void strokes.push(`${context.strokeStyle} ${context.lineWidth} ${context.getLineDash()}`);
  const red = { color: '#ff0000', weight: 2 };
  for (const [at, options] of [red, red, { ...red, dashArray: '4, 2' }, red].entries())
    addLine(100 + at, options);
  await nextFrame();
  expect(strokes).toEqual(['#ff0000 2 ', '#ff0000 2 ', '#ff0000 2 4,2', '#ff0000 2 ']);
  expect(setUps).toHaveBeenCalledTimes(3);

  // The context forgets its stroke with each frame.
  addLine(200, red);
  await nextFrame();
  expect(strokes.at(-1)).toBe('#ff0000 2 ');
});

it('clears the whole canvas for many changes, and only their part for few', async () => {
  const { addLine, context } = await openMap();
  const clear = vi.spyOn(context, 'clearRect');
  const clearedWidthFor = async (count: number): Promise<number> => {
    for (let line = 0; line < count; line++) addLine(100);
    await nextFrame();
    return clear.mock.lastCall![2];
  };
  expect(await clearedWidthFor(300)).toBe(context.canvas.width);
  expect(await clearedWidthFor(2)).toBeLessThan(60);
});

it('draws no frame after its map has gone', async () => {
  const { map, renderer, addLine } = await openMap();
  const redraw = vi.spyOn(renderer, '_redraw');
  addLine(100);
  // Draws at once, and forgets the frame that the line has asked for.
  map.panBy([5, 0], { animate: false });
  map.remove();
  redraw.mockClear();
  await nextFrame();
  expect(redraw.mock.results).toEqual([{ type: 'return', value: undefined }]);
});
