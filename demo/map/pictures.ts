import { flatten, type Layer } from './layers';
import { paint, type View } from './painting';

/** By media type. */
export const pictureFormats: ReadonlyMap<string, 'png' | 'jpeg'> = new Map([
  ['image/png', 'png'],
  ['image/jpeg', 'jpeg'],
]);

export interface Picture {
  readonly view: View;
  /** From the bottom up. */
  readonly layers: readonly Layer[];
  readonly format: 'png' | 'jpeg';
  /** Without one, what no layer covers is transparent. */
  readonly background?: string | undefined;
}

const mostKept = 2000;
/** Larger ones, in pixels, show one user's view and are hardly asked for again. */
const largestKept = 512 * 512;
/** The pictures drawn last, the latest at the end. */
const drawn = new Map<string, Promise<Uint8Array>>();

/** Draws a picture, or hands out the one that was drawn for the same question. */
export function drawPicture(picture: Picture): Promise<Uint8Array> {
  const { view, layers, format, background } = picture;
  const { plane, box, width, height } = view;
  if (width * height > largestKept) return render(picture);
  const names = layers.map(({ name }) => name);
  const key = JSON.stringify([plane.name, box, width, height, names, format, background]);
  const known = drawn.get(key) ?? render(picture);
  drawn.delete(key);
  drawn.set(key, known);
  if (drawn.size > mostKept) drawn.delete(drawn.keys().next().value!);
  return known;
}

async function render({ view, layers, format, background }: Picture): Promise<Uint8Array> {
  const painters = layers.flatMap(flatten).flatMap((layer) => layer.paint ?? []);
  const canvas = paint(view, painters, background);
  return format === 'png' ? canvas.encode('png') : canvas.encode('jpeg', 85);
}
