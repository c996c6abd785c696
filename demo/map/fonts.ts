import { createRequire } from 'node:module';
import { createCanvas, GlobalFonts } from '@napi-rs/canvas';

const require = createRequire(import.meta.url);
const files = {
  'Map Regular': 'DejaVuSansCondensed.ttf',
  'Map Bold': 'DejaVuSansCondensed-Bold.ttf',
  'Map Italic': 'DejaVuSansCondensed-Oblique.ttf',
};
export type Font = keyof typeof files;

for (const [name, file] of Object.entries(files)) {
  GlobalFonts.registerFromPath(require.resolve(`dejavu-fonts-ttf/ttf/${file}`), name);
}

const ruler = createCanvas(1, 1).getContext('2d');
const widths = { 'Map Regular': new Map(), 'Map Bold': new Map(), 'Map Italic': new Map() } satisfies Record<
  Font,
  Map<string, number>
>;

/** The width of a text at one pixel of font size, summed from its letters: quick enough for all names of the world. */
export function textWidth(text: string, font: Font): number {
  const known: Map<string, number> = widths[font];
  let sum = 0;
  for (const letter of text) {
    let width = known.get(letter);
    if (width === undefined) {
      ruler.font = `100px "${font}"`;
      width = ruler.measureText(letter).width / 100;
      known.set(letter, width);
    }
    sum += width;
  }
  return sum;
}
