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

/** Of a second: tenths, hundredths or thousandths. */
const fraction = (width: number): Token => ({
  part: 'millisecond',
  pattern: `\\d{${width}}`,
  patternAlone: '\\d+',
  read: (text) => Number(text.padEnd(3, '0').slice(0, 3)),
  write: (millisecond) => padded(millisecond, 3).slice(0, width),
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
  m: digits('minute', 1),
  ss: digits('second', 2),
  s: digits('second', 1),
  SSS: fraction(3),
  SS: fraction(2),
  S: fraction(1),
  ZZ: { ...zone, write: (offset) => zone.write(offset).replace(':', '') },
  Z: zone,
};

const runPattern = /\[[^\]]*\]|[\p{Lu}\p{Ll}]+|./gsu;
const piecePattern = new RegExp(`${Object.keys(tokens).join('|')}|.`, 'gsu');

type Piece = Token | string;

/**
 * Letters of words, such as "um" and "Uhr", stay letters. So does a letter for what the format has named already, as
 * in "HHhmm", and an "a" without a clock of twelve.
 */
function piecesOf(format: string): Piece[] {
  const runs = format.match(runPattern) ?? [];
  const namesOf = (run: string): string[] => run.match(piecePattern) ?? [];
  const isOfTokens = (names: string[]) => names.every((name) => name in tokens || name === 'T');
  const hour = runs
    .map(namesOf)
    .filter(isOfTokens)
    .flat()
    .find((name) => tokens[name]?.part === 'hour');
  const named = new Set<keyof DateParts | undefined>(hour?.startsWith('h') ? [] : ['halfDay']);
  const isLetter = (name: string) => name.length === 1 && named.has(tokens[name]?.part);

  return runs.flatMap((run): Piece[] => {
    if (/^\[.*\]$/s.test(run)) return [run.slice(1, -1)];
    const names = namesOf(run);
    const isWord = !isOfTokens(names) || isLetter(names[0]!);
    // A word may be written onto tokens, as in "YYYYr".
    if (isWord && !names.some((name) => /^[A-Z]{2}/.test(name))) return [run];
    return names.map((name) => {
      const token = tokens[name];
      if (token === undefined || isLetter(name) || (isWord && name.length === 1)) return name;
      named.add(token.part);
      return token;
    });
  });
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
  const isToken = (piece: Piece | undefined) => typeof piece === 'object';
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

/**
 * ISO 8601, also with a blank before the time. A day alone is that day here, whatever zone follows it.
 *
 * @param like decides by its offset which of the two is meant in the hour that a clock change repeats
 */
export function parseIsoDate(text: string, like?: Date): Date | undefined {
  const found = isoPattern.exec(text.trim());
  if (found === null) return undefined;
  const [, year, month, day, hour = 0, minute = 0, second = 0, decimals = '', offset] = found;
  const date = dateOf({
    year: Number(year),
    month: Number(month),
    day: Number(day),
    hour: Number(hour),
    minute: Number(minute),
    second: Number(second),
    millisecond: fraction(3).read(decimals),
    ...(offset === undefined ? {} : { offset: zone.read(offset) }),
  });
  if (date === undefined || like === undefined || offset !== undefined) return date;
  const twin = new Date(date.getTime() + (like.getTimezoneOffset() - date.getTimezoneOffset()) * 60_000);
  return twin.getTimezoneOffset() === like.getTimezoneOffset() ? twin : date;
}

const timePattern = new RegExp(
  `^([01]?\\d|2[0-3]):([0-5]\\d)(?::([0-5]\\d(?:\\.\\d+)?))?(?:${zone.pattern})?$`,
);

/** The seconds since midnight that the clock shows, whatever zone follows. */
export function parseTime(text: string): number | undefined {
  const found = timePattern.exec(text.trim());
  if (found === null) return undefined;
  const [, hour, minute, second = 0] = found;
  return (Number(hour) * 60 + Number(minute)) * 60 + Number(second);
}
