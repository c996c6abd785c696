/**
 * Dates as attributes store them. A format is a text with the tokens below; all else in it stands for itself, and
 * so does what stands in square brackets. A date without a zone is in the device's own time, never in UTC.
 */

interface DateParts {
  year: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
  second: number;
  millisecond: number;
  /** The hours that "AM" or "PM" adds to those of a clock of twelve. */
  halfDay?: number;
  /** Minutes east of UTC. */
  offset?: number;
}

interface Token {
  readonly part: keyof DateParts;
  readonly pattern: string;
  /** Between separators, a leading zero may be missing. */
  readonly patternAlone?: string;
  read(text: string): number;
  write(value: number): string;
}

const padded = (value: number, width: number): string => String(value).padStart(width, '0');

const digits = (part: keyof DateParts, width: number): Token => ({
  part,
  pattern: width === 1 ? '\\d\\d?' : `\\d{${width}}`,
  ...(width === 2 && { patternAlone: '\\d\\d?' }),
  read: Number,
  write: (value) => padded(value, width),
});

const zone: Token = {
  part: 'offset',
  pattern: 'Z|[+-]\\d\\d(?::?\\d\\d)?',
  read(text) {
    const [hours = 0, minutes = 0] = text.match(/\d\d/g)?.map(Number) ?? [];
    return (text.startsWith('-') ? -1 : 1) * (hours * 60 + minutes);
  },
  write: (offset) =>
    `${offset < 0 ? '-' : '+'}${padded(Math.floor(Math.abs(offset) / 60), 2)}:${padded(Math.abs(offset) % 60, 2)}`,
};

const monthNames =
  'January February March April May June July August September October November December'.split(' ');

/** In English, as databases write them, whatever the language of the device. */
const monthName = (width?: number): Token => ({
  part: 'month',
  pattern: monthNames.map((name) => `${name}|${name.slice(0, 3)}`).join('|'),
  read: (text) => monthNames.findIndex((name) => name.toLowerCase().startsWith(text.toLowerCase())) + 1,
  write: (month) => monthNames[month - 1]!.slice(0, width),
});

const hourOfTwelve = (width: number): Token => ({
  ...digits('hour', width),
  write: (hour) => padded(hour % 12 || 12, width),
});

const halfDay = (morning: string, afternoon: string): Token => ({
  part: 'halfDay',
  pattern: '[ap]m',
  read: (text) => (/^p/i.test(text) ? 12 : 0),
  write: (hours) => (hours === 0 ? morning : afternoon),
});

/** Of two that begin alike, the longer stands first. */
const tokens: Readonly<Record<string, Token>> = {
  YYYY: digits('year', 4),
  YY: {
    part: 'year',
    pattern: '\\d\\d',
    read: (text) => Number(text) + (Number(text) > 68 ? 1900 : 2000),
    write: (year) => padded(year % 100, 2),
  },
  MMMM: monthName(),
  MMM: monthName(3),
  MM: digits('month', 2),
  M: digits('month', 1),
  DD: digits('day', 2),
  D: digits('day', 1),
  HH: digits('hour', 2),
  H: digits('hour', 1),
  hh: hourOfTwelve(2),
  h: hourOfTwelve(1),
  A: halfDay('AM', 'PM'),
  a: halfDay('am', 'pm'),
  mm: digits('minute', 2),
  ss: digits('second', 2),
  SSS: digits('millisecond', 3),
  Z: zone,
};

const piecePattern = new RegExp(`\\[[^\\]]*\\]|${Object.keys(tokens).join('|')}|.`, 'gs');

function piecesOf(format: string): (Token | string)[] {
  // Beside a clock of 24 hours these are letters, as in "HHhmm" and "DD.MM.YYYY at HH:mm".
  const isLetter = (piece: string) => /^[haA]/.test(piece) && format.includes('H');
  return (format.match(piecePattern) ?? []).map((piece) =>
    isLetter(piece) ? piece : (tokens[piece] ?? piece.replace(/^\[(.*)\]$/s, '$1')),
  );
}

const partsOf = (date: Date): Required<DateParts> => ({
  year: date.getFullYear(),
  month: date.getMonth() + 1,
  day: date.getDate(),
  hour: date.getHours(),
  minute: date.getMinutes(),
  second: date.getSeconds(),
  millisecond: date.getMilliseconds(),
  halfDay: date.getHours() < 12 ? 0 : 12,
  offset: -date.getTimezoneOffset(),
});

/** Nothing for a day or a time that does not exist, such as the 30th of February. */
function dateOf(parts: Partial<DateParts>): Date | undefined {
  const { year, month = 1, day = 1, minute = 0, second = 0, millisecond = 0, offset } = parts;
  const clock = parts.hour ?? 0;
  const hour = parts.halfDay === undefined ? clock : (clock % 12) + parts.halfDay;
  if (year === undefined || clock > 24 || minute > 59 || second > 59) return undefined;
  // Set in a second step, since the constructor takes the years below 100 for those of the last century.
  const date = new Date(2000, 0, 1, 12);
  date.setFullYear(year, month - 1, day);
  if (date.getMonth() !== month - 1 || date.getDate() !== day) return undefined;
  if (offset === undefined) {
    date.setHours(hour, minute, second, millisecond);
  } else {
    date.setUTCFullYear(year, month - 1, day);
    date.setUTCHours(hour, minute - offset, second, millisecond);
  }
  return date;
}

export function formatDate(date: Date, format: string): string {
  const parts = partsOf(date);
  return piecesOf(format)
    .map((piece) => (typeof piece === 'string' ? piece : piece.write(parts[piece.part])))
    .join('');
}

/** Forgiving: separators need not match, and a time or a zone may follow that the format doesn't name. */
export function parseDate(text: string, format: string): Date | undefined {
  const pieces = piecesOf(format);
  const isToken = (piece: Token | string | undefined) => typeof piece === 'object';
  const patterns = pieces.map((piece, index) => {
    const isCrowded = isToken(pieces[index - 1]) || isToken(pieces[index + 1]);
    if (isToken(piece)) return `(${isCrowded ? piece.pattern : (piece.patternAlone ?? piece.pattern)})`;
    return isToken(pieces[index - 1]) && pieces.slice(index).some(isToken) ? '\\D+?' : '';
  });
  const used = pieces.filter(isToken);
  const found = new RegExp(`^\\D*?${patterns.join('')}(?!\\d)`, 'i').exec(text);
  if (found === null) return undefined;
  return dateOf(Object.fromEntries(used.map((token, index) => [token.part, token.read(found[index + 1]!)])));
}

const isoPattern = new RegExp(
  `^(\\d{4})-?(\\d\\d)-?(\\d\\d)(?:[T ](\\d\\d)(?::?(\\d\\d)(?::?(\\d\\d)(?:[.,](\\d+))?)?)? ?(${zone.pattern})?|${zone.pattern})?$`,
);

/** ISO 8601, also with a blank before the time. A day alone is that day here, whatever zone follows it. */
export function parseIsoDate(text: string): Date | undefined {
  const found = isoPattern.exec(text.trim());
  if (found === null) return undefined;
  const [, year, month, day, hour = 0, minute = 0, second = 0, fraction = '', offset] = found;
  return dateOf({
    year: Number(year),
    month: Number(month),
    day: Number(day),
    hour: Number(hour),
    minute: Number(minute),
    second: Number(second),
    millisecond: Number(fraction.padEnd(3, '0').slice(0, 3)),
    ...(offset === undefined ? {} : { offset: zone.read(offset) }),
  });
}
