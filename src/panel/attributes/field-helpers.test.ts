/*
 * Checks how field helpers turn stored attribute values into shown ones and back. Most cases are
 * rows of tables: a row builds a helper from a small definition, calls `writeValue` or `readValue`
 * on it and compares the result strictly. Dates come first, since their result depends on the
 * attribute's format, on the zone of the browser and sometimes on the value stored before.
 * Enumerations, numbers, texts and booleans follow, and at the end the definitions that a helper
 * refuses while it is being made.
 */
import { describe, expect, it, onTestFinished } from 'vitest';
import { cdp, server } from 'vitest/browser';
import { formatDate, parseDate } from './dates';
import {
  BooleanFieldHelper,
  DateFieldHelper,
  DateTimeFieldHelper,
  DateTimeWriteValueFieldHelperMixin,
  DynamicEnumerationFieldHelper,
  EnumerationFieldHelper,
  NumberFieldHelper,
  TextFieldHelper,
} from './field-helpers';

/**
 * Without a format the property is left out altogether, so the helper takes its path for
 * attributes that define none.
 */
const date = (format?: string) => DateFieldHelper({ type: 'date', ...(format && { format }) });
const dateTime = (format?: string) => DateTimeFieldHelper({ type: 'datetime', ...(format && { format }) });
/**
 * The wall-clock text of an instant in the zone of the running browser. Expected values built with
 * it hold wherever the tests run.
 */
const local = (instant: string) => formatDate(new Date(instant), 'YYYY-MM-DD HH:mm:ss');

describe('a stored date', () => {
  // With no format, a day and month that could be swapped are left alone: "05.03.2024" may be 5
  // March or 3 May and stays as stored, while "25.03.2024" has one reading and "05.05.2024" gives
  // the same day in both. With a format, a text that the format would write identically is read by
  // it, even if it looks like ISO: "2024-05-03" under YYYY-DD-MM is 5 March.
  it.for([
    ['2024-03-05', undefined, '2024-03-05'],
    ['2024/3/5', undefined, '2024-03-05'],
    ['20240305', undefined, '2024-03-05'],
    ['2024-03-05Z', undefined, '2024-03-05'],
    ['2024-03-05T23:30:00-11:00', undefined, '2024-03-05'],
    ['03-25-2024', undefined, '2024-03-25'],
    ['25.03.2024', undefined, '2024-03-25'],
    ['05.03.2024', undefined, '05.03.2024'],
    ['05.05.2024', undefined, '2024-05-05'],
    ['05.03.2024', 'DD.MM.YYYY', '2024-03-05'],
    ['5/3/2024', 'DD.MM.YYYY', '2024-03-05'],
    ['2024-03-05', 'DD.MM.YYYY', '2024-03-05'],
    ['2024-05-03', 'YYYY-DD-MM', '2024-03-05'],
    [5032024, 'DMMYYYY', '2024-03-05'],
    ['05-MAR-24', 'DD-MMM-YY', '2024-03-05'],
    ['June 5, 2024', 'MMMM D, YYYY', '2024-06-05'],
    ['123456', undefined, '123456'],
    ['0050-03-05', undefined, '0050-03-05'],
    ['2023-02-29', undefined, '2023-02-29'],
    ['31.02.2024', undefined, '31.02.2024'],
  ] as const)('%s with the format %s is shown as %s', ([stored, format, shown]) => {
    expect(date(format).writeValue(stored)).toBe(shown);
  });

  // An offset in the text moves the time: 09:30 at -05:30 is 15:00 UTC. A text without one is
  // local time and keeps its digits.
  it.for([
    ['2024-03-05T09:30:00Z', undefined, local('2024-03-05T09:30:00Z')],
    ['2024-03-05T09:30:00.1234-05:30', undefined, local('2024-03-05T15:00:00Z')],
    ['2024-03-05 09:30:00+01', undefined, local('2024-03-05T08:30:00Z')],
    ['2024-03-05T09:30', undefined, '2024-03-05 09:30:00'],
    ['2024-03-05', undefined, '2024-03-05 00:00:00'],
    ['05.03.2024 09:30', 'DD.MM.YYYY HH:mm', '2024-03-05 09:30:00'],
    ['03/05/2024 09:30 PM', 'MM/DD/YYYY hh:mm A', '2024-03-05 21:30:00'],
    ['3/5/2024 12:30 am', 'M/D/YYYY h:mm a', '2024-03-05 00:30:00'],
    ['05.03.2024 at 09h30', 'DD.MM.YYYY at HHhmm', '2024-03-05 09:30:00'],
    // The format names no zone, but this text does.
    ['2024-03-05T09:30:00+09:00', 'YYYY-MM-DDTHH:mm:ss', local('2024-03-05T00:30:00Z')],
    ['2024-03-05T09:61:00', undefined, '2024-03-05T09:61:00'],
  ] as const)('%s with a time and the format %s is shown as %s', ([stored, format, shown]) => {
    expect(dateTime(format).writeValue(stored)).toBe(shown);
  });

  // The words in these formats contain letters that are also tokens, such as the "h" in "Uhr" or
  // the "mm" in "Sommer". They have to come through unchanged in both directions.
  it.for([
    ['D.M.YYYY H:m:s', '5.3.2024 9:7:2'],
    ['YYYY-M-DTH:m:s.S', '2024-3-5T9:7:2.5'],
    ['YYYYMMDDHHmmssSS', '2024030509070250'],
    ['am DD.MM.YYYY um HH:mm:ss Uhr', 'am 05.03.2024 um 09:07:02 Uhr'],
    ['DD/MM/YYYY a las HH:mm:ss hs', '05/03/2024 a las 09:07:02 hs'],
    ['DD.MM.YYYYr. HHh mmm sss', '05.03.2024r. 09h 07m 02s'],
    ['Sommer YYYY-MM-DD, Hora h:m:s a', 'Sommer 2024-03-05, Hora 9:7:2 am'],
    ['YYYY年M月D日H時m分s秒', '2024年3月5日9時7分2秒'],
  ] as const)('is written and read in the format %s as %s', ([format, stored]) => {
    expect(dateTime(format).readValue('2024-03-05 09:07:02.5')).toBe(stored);
    // The half second is gone even where the format stores it, because the shown form ends at
    // whole seconds.
    expect(dateTime(format).writeValue(stored)).toBe('2024-03-05 09:07:02');
  });

  it('is shown with a "T" for the input of a device', () => {
    const { writeValue } = DateTimeWriteValueFieldHelperMixin({ type: 'datetime' });
    expect(['2024-03-05 09:30', '', null].map(writeValue)).toEqual(['2024-03-05T09:30:00', '', null]);
  });

  // Only this browser lets a test set its zone.
  it.runIf(server.browser === 'chromium')(
    'keeps its offset in the hour that a clock change repeats',
    async () => {
      const setZone = (timezoneId: string) => cdp().send('Emulation.setTimezoneOverride', { timezoneId });
      await setZone('Europe/Warsaw');
      // Registered before the expectation, so the zone is reset even if that fails and later tests
      // don't run in Warsaw time.
      onTestFinished(async () => void (await setZone('')));
      // Warsaw goes from +02:00 to +01:00 at 01:00 UTC that night, so both instants read 02:30 on
      // the clock.
      const [summer, winter] = ['2024-10-27T00:30:00Z', '2024-10-27T01:30:00Z'];
      const { readValue } = dateTime('YYYY-MM-DD HH:mm ZZ');
      // The stored value settles which 02:31 is meant. Outside the repeated hour its offset must
      // not be carried over: 01:59 is still +0200 after a winter value, and 03:00 is +0100 after a
      // summer one.
      expect([
        readValue('2024-10-27 02:31:00', summer),
        readValue('2024-10-27 02:31:00', winter),
        readValue('2024-10-27 02:31:00', '2024-10-27 02:30 +0100'),
        readValue('2024-10-27 01:59:00', winter),
        readValue('2024-10-27 03:00:00', summer),
      ]).toEqual(
        ['02:31 +0200', '02:31 +0100', '02:31 +0100', '01:59 +0200', '03:00 +0100'].map(
          (time) => `2024-10-27 ${time}`,
        ),
      );
    },
  );

  it('keeps its instant through a format with a zone and a text of its own', () => {
    // The format needs its milliseconds and its zone for the instant to survive: without SSS the
    // 89 ms would be lost.
    const [instant, format] = [new Date('2024-03-05T09:30:07.089Z'), 'YY-M-D [at] H:mm:ss.SSS Z'];
    expect(parseDate(formatDate(instant, format), format)).toEqual(instant);
  });
});

/**
 * Titles that look like the codes of other items: "1" is the code of the first and the title of
 * the other two. Mixing up the two columns would give a wrong answer here.
 */
const floors = EnumerationFieldHelper({
  type: 'enumeration',
  enumerationItems: [
    { attributeValue: '1', title: '0' },
    { attributeValue: '2', title: '1' },
    { attributeValue: '3', title: '1' },
  ],
});

it('keeps the stored one of several items with one title', () => {
  // The number 3 matches the item "3" by its text, and the stored value itself is returned, so its
  // type is kept. With nothing stored, the title "1" gives "2", the first item that has it.
  expect(floors.readValue('1', 3)).toBe(3);
});

// What can't be read comes back as typed, so "1,5" stays a text. 9007199254740993 is 2^53 + 1,
// which a number would round to an even neighbour, so it stays a text as well.
it.for([
  ['a title', floors, '1', '2'],
  ['no title', floors, 'Roof', 'Roof'],
  ['a number', NumberFieldHelper, ' -1.50 ', -1.5],
  ['no number', NumberFieldHelper, '1,5', '1,5'],
  ['an emptied number', NumberFieldHelper, ' ', null],
  ['a key too long for a number', NumberFieldHelper, '9007199254740993', '9007199254740993'],
  ['a text', TextFieldHelper, 'abc', 'abc'],
  ['an empty text', TextFieldHelper, '', null],
  ['zero', TextFieldHelper, 0, 0],
  ['false', TextFieldHelper, false, false],
  ['yes', BooleanFieldHelper({ type: 'boolean', trueValue: 'Y', falseValue: 'N' }), true, 'Y'],
  ['no', BooleanFieldHelper({ type: 'boolean', trueValue: 1, falseValue: 0 }), false, 0],
  ['a date', date(), '2024-03-05', '2024-03-05'],
  ['a date with a format', date('DD.MM.YYYY'), '2024-03-05', '05.03.2024'],
  ['a date in words', dateTime('D MMM YYYY h:mm A'), '2024-03-05 12:30:00', '5 Mar 2024 12:30 PM'],
  ['no date', date('DD.MM.YYYY'), '', null],
  ['an instant', dateTime(), local('2024-03-05T09:30:00Z'), '2024-03-05T09:30:00.000Z'],
  ['a time with a format', dateTime('DD.MM.YYYY HH:mm'), '2024-03-05 09:30:00', '05.03.2024 09:30'],
] as const)('reads %s back', ([, helper, displayed, stored]) => {
  expect(helper.readValue(displayed)).toBe(stored);
});

/**
 * The lookup is just a filler: the definition is checked before any items are asked for.
 */
const lookUp = (asset: never) => DynamicEnumerationFieldHelper(asset, async () => []);
/**
 * Well-formed except for the radius, which the row adds as a text, so that the radius is what gets
 * refused.
 */
const nearby = {
  displayPropertyId: 'id',
  displayPropertyName: 'name',
  dynamicEnumerationItems: [],
  source: 'A',
};

it.for([
  [BooleanFieldHelper, { trueValue: '', falseValue: 'N' }, 'string trueValue must not be empty'],
  [BooleanFieldHelper, { trueValue: 'Y' }, 'must have falseValue string or number property'],
  [BooleanFieldHelper, { trueValue: 1, falseValue: 1 }, 'must have different trueValue and falseValue'],
  [EnumerationFieldHelper, {}, 'must have enumerationItems array property'],
  [lookUp, { ...nearby, radius: '5' }, 'attributeMetadataAsset.radius must be a finite number'],
] as const)('refuses a faulty definition (%#)', ([createHelper, asset, text]) => {
  expect(() => createHelper(asset as never)).toThrow(text);
});
