/*
 * Makes a town's media in memory: a JPEG picture, a WAV sound, a PDF report and an SVG signature.
 * The picture and the report depend on the town they are given, while the sound and the signature
 * take no argument and are the same for all. The picture's houses take their numbers from one
 * generator that starts from the population, so the order of the draws is part of the result: one
 * more draw changes everything drawn after it.
 */
import { createCanvas, PDFDocument, type SKRSContext2D } from '@napi-rs/canvas';
import '../map/fonts';
import type { Place } from '../map/places';

/** The demo makes its media itself: the same for one town each time. */

/** Numbers from 0 to 1. */
function randomOf({ population }: Place): () => number {
  // Adding 1 keeps a population of 0 from starting at 0, where the multiplication below would stay
  // for good.
  let state = population + 1;
  return () => {
    // The product stays below about 1.04e14, well within the whole numbers that a double holds
    // exactly, so every machine gets the same sequence.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

const [width, height] = [1600, 1200];
const street = 900;

/**
 * Paints from left to right, each house over what is there, so the sky must be painted before.
 */
function drawHouses(context: SKRSContext2D, random: () => number): void {
  const walls = ['#e9c46a', '#e07a5f', '#f2e8cf', '#81b29a', '#c98b7a', '#9db4c0'];
  // The step uses the span that the body has just drawn, plus a gap of 4. Starting at -40 lets the
  // edge of the picture cut the first house.
  for (let left = -40, span = 0; left < width; left += span + 4) {
    span = 150 + random() * 70;
    // Walls are 260 to 460 high, so their tops lie between 440 and 640.
    const top = street - 260 - random() * 200;
    context.fillStyle = walls[Math.floor(random() * walls.length)]!;
    context.fillRect(left, top, span, street - top);
    context.fillStyle = '#8c3b2e';
    context.beginPath();
    context.moveTo(left - 6, top);
    context.lineTo(left + span / 2, top - 70 - random() * 70);
    context.lineTo(left + span + 6, top);
    context.fill();
    // A top of 640 gives two rows of windows, at 670 and 755; a top of 440 gives five, the last at
    // 810. Stopping at 830 keeps the windows, 48 high, off the street.
    for (let y = top + 30; y < street - 70; y += 85) {
      for (const column of [0.2, 0.5, 0.8]) {
        context.fillStyle = random() < 0.2 ? '#fff3c4' : '#33475b';
        context.fillRect(left + span * column - 14, y, 28, 48);
      }
    }
  }
}

/** A row of houses behind the town's sign. */
export function drawPhoto(town: Place): Promise<Uint8Array> {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  const sky = context.createLinearGradient(0, 0, 0, street);
  sky.addColorStop(0, '#4a90d0');
  sky.addColorStop(1, '#dcecf5');
  context.fillStyle = sky;
  context.fillRect(0, 0, width, street);
  drawHouses(context, randomOf(town));
  context.fillStyle = '#6a994e';
  context.fillRect(0, street, width, height - street);
  context.fillStyle = '#59636b';
  // The posts start at 860 and the sign ends at 900, so the sign has to be painted after them to
  // cover their upper ends.
  for (const x of [560, 1020]) context.fillRect(x, 860, 20, 260);
  context.beginPath();
  context.roundRect(440, 700, 720, 200, 24);
  Object.assign(context, { fillStyle: '#0a6b3d', strokeStyle: '#fff', lineWidth: 10 });
  context.fill();
  context.stroke();
  Object.assign(context, { fillStyle: '#fff', font: '110px "Map Bold"', textAlign: 'center' });
  // The sign spans 440 to 1160, so its middle is 800. Names wider than 660 are squeezed to that
  // width, which leaves 30 free on either side.
  context.fillText(town.name, 800, 840, 660);
  return canvas.encode('jpeg', 85);
}

/** A bugle call, as a WAV file. */
export function playBugle(): Uint8Array {
  const rate = 16_000;
  const notes = [349, 440, 523, 698, 698, 523, 440, 523, 523, 349, 349, 349];
  // 4,000 samples, a quarter of a second. Twelve notes make 3 seconds and a file of 44 + 2 *
  // 48,000 = 96,044 bytes.
  const noteLength = rate / 4;
  const file = Buffer.alloc(44 + 2 * notes.length * noteLength);
  // The dots only keep the places of numbers that are written over them next; the size of the data
  // follows at 40.
  file.write('RIFF....WAVEfmt ....................data');
  // Values by their byte offset. Two of them pack a pair of 16-bit fields, the lower half first:
  // 0x1_0001 is PCM with one channel, 0x10_0002 is 2 bytes per sample frame and 16 bits per
  // sample.
  const header = {
    4: file.length - 8,
    16: 16,
    20: 0x1_0001,
    24: rate,
    28: 2 * rate,
    32: 0x10_0002,
    40: file.length - 44,
  };
  for (const [offset, value] of Object.entries(header)) file.writeUInt32LE(value, Number(offset));
  for (let at = 0; at < notes.length * noteLength; at++) {
    const phase = (2 * Math.PI * notes[Math.floor(at / noteLength)]! * at) / rate;
    // Rises from 0 to 1 at the middle of a note and falls again, which hides the jump of the phase
    // where the next note starts. The remainder stays below noteLength, so the root never gets a
    // negative number.
    const loudness = Math.sqrt(Math.sin((Math.PI * (at % noteLength)) / noteLength));
    const tone = Math.sin(phase) + Math.sin(2 * phase) / 2 + Math.sin(3 * phase) / 3;
    // The three sines add up to less than 1.84, so samples stay within about 11,000 of the 32,767
    // that fit.
    file.writeInt16LE(Math.round(6000 * loudness * tone), 44 + 2 * at);
  }
  return file;
}

/**
 * Sizes are in points, an A4 page upright. The four lines stand at 150, 178, 206 and 234, and the
 * page must be ended before the document is closed for its bytes.
 */
export function writeReport({ name, population, lat, lng }: Place): Uint8Array {
  const document = new PDFDocument({ title: `Report on ${name}` });
  const page = document.beginPage(595, 842);
  page.font = '28px "Map Bold"';
  page.fillText(`Report on ${name}`, 60, 100);
  page.font = '16px "Map Regular"';
  const lines = [
    `Population: ${population}`,
    `Latitude: ${lat}`,
    `Longitude: ${lng}`,
    'Found where the map has it.',
  ];
  for (const [at, line] of lines.entries()) page.fillText(line, 60, 150 + 28 * at);
  document.endPage();
  return document.close();
}

export const drawSignature = (): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 110" width="300" height="110"><path fill="none" stroke="#14307a" stroke-width="3" stroke-linecap="round" stroke-linejoin="round" d="M45 25C40 50 36 70 30 84M25 30C70 5 100 50 60 76C45 85 25 86 22 78M92 70C115 62 108 46 98 56C86 72 104 82 122 62L128 54L124 76C134 50 146 48 143 74C152 50 166 50 162 70C162 80 176 72 184 60C174 80 200 82 202 62C202 50 186 52 190 60C200 72 240 56 275 40M70 94C130 84 200 84 255 88"/></svg>`;
