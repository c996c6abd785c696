import { from, throwError } from 'rxjs';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { Recordset } from '../../data';
import { createDataContext, featureOf } from '../../data/data.fixture';
import { EmptyGeometry, Feature, type Geometry, MultiPolygon, Point } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { createDeferred, nextTask, type Pending } from '../../kernel/promises';
import type { BboxFilter } from '../../model/filters/filter-tree';
import { ko } from '../../view/kit';
import { AttributesPanel, type AttributesWithMetadata } from './attributes-panel';
import { createAutoFillResolvers } from './auto-fill';
import { formatDate } from './dates';
import { EnumerationItemsProvider } from './enumeration-items';
import { createReadFieldKinds } from './field-kinds';

const streets: Recordset = {
  getRecords: () =>
    from([
      featureOf('0', { key: 7, name: null }),
      featureOf('1', { key: 7, name: 'High Street' }),
      featureOf('2', { key: 7, name: 'Another' }),
    ]),
};

function createList({ typePrefix = 'read', findStreets = (): Pending<Recordset> => streets } = {}) {
  const filters: BboxFilter[] = [];
  const creator = ({ filter }: { filter: BboxFilter }) => {
    filters.push(filter);
    return findStreets();
  };
  const context = createDataContext(
    { featureSourceDescriptions: [{ id: 'streets', type: 'inMemoryStore' }] },
    { extendedRecordsetFactoryPatterns: [{ pattern: [{ type: 'query' }], creator }] },
  );
  const enumerationItemsProvider = new EnumerationItemsProvider(context);
  const host = {
    attributesWithMetadata: ko.observable<AttributesWithMetadata>({}),
    onPropertiesChangedHandler: vi.fn(),
    validatedAttributes: ko.observable<Record<string, ko.Observable<unknown>>>({}),
  };
  const user = { getModel: async () => ({ getUsername: () => 'ann' }), hasModel: async () => true };
  const list = new AttributesPanel({
    fieldKinds: createReadFieldKinds({
      featuresPanelViewModel: { getCurrentFeature: () => featureOf('shown') },
      enumerationItemsProvider,
      mediaKinds: {},
    }),
    autoFillResolvers: createAutoFillResolvers(user),
    typePrefix,
    host,
    lifetime: context.lifetime,
  });
  const element = document.createElement('div');
  list.render(element);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());

  async function show(attributes: Record<string, readonly [definition: PlainObject, value: unknown]>) {
    const entries = Object.entries(attributes).map(async ([name, [definition, value]]) => [
      name,
      { metadata: await context.models.modelManager.getModel('attributeMetadata', definition), value },
    ]);
    host.attributesWithMetadata(Object.fromEntries(await Promise.all(entries)));
    await nextTask();
  }
  /** A check box counts as whether it is checked. */
  const rows = () =>
    [...element.querySelectorAll('[role=listitem]')].map(({ children: [title, value] }) => [
      title!.textContent,
      value!.querySelector('input')?.checked ?? value!.textContent,
    ]);
  return { host, element, filters, enumerationItemsProvider, warn, show, rows };
}

const text = { type: 'text' };
const yesOrNo = { type: 'boolean', trueValue: 'Y', falseValue: 'N' };
const choice = { type: 'enumeration', enumerationItems: [{ attributeValue: 2, title: 'Two' }] };
const street = {
  type: 'dynamicEnumeration',
  source: 'streets',
  radius: 100,
  displayPropertyId: 'key',
  displayPropertyName: 'name',
  dynamicEnumerationItems: [],
};

describe('the fields', () => {
  type Case = readonly [stored: unknown, shown: unknown];
  it.for<[string, PlainObject, good: Case, empty: Case, wrong: Case, warnings: number]>([
    ['text', text, ['<b>a</b> & b', '<b>a</b> & b'], [null, ''], [{ a: [1] }, '{"a":[1]}'], 0],
    ['number', { type: 'number' }, [0, '0'], [undefined, ''], ['many', 'many'], 0],
    ['textAutocomplete', { type: 'textAutocomplete' }, ['a', 'a'], ['', ''], [false, 'false'], 0],
    ['time', { type: 'time' }, ['09:30', '09:30'], [null, ''], ['noon', 'noon'], 0],
    ['date', { type: 'date' }, ['03-25-2024', '2024-03-25'], [null, ''], ['soon', 'soon'], 0],
    ['datetime', { type: 'datetime' }, ['2024-03-05T09:30', '2024-03-05 09:30:00'], ['', ''], ['x', 'x'], 0],
    ['boolean', yesOrNo, ['Y', true], [null, false], [1, ''], 1],
    ['enumeration', choice, [2, 'Two'], [null, ''], ['2', ''], 1],
    ['dynamicEnumeration', street, [7, 'High Street'], [null, ''], [8, ''], 1],
  ])(
    'of the kind %s show a good, an empty and a wrong value',
    async ([, kind, good, empty, wrong, warnings]) => {
      const { show, rows, warn, host } = createList();
      await show({ good: [kind, good[0]], empty: [kind, empty[0]], wrong: [kind, wrong[0]] });
      await expect.poll(rows).toEqual([
        ['good', good[1]],
        ['empty', empty[1]],
        ['wrong', wrong[1]],
      ]);
      expect(warn).toHaveBeenCalledTimes(warnings);
      expect(host.onPropertiesChangedHandler).not.toHaveBeenCalled();
    },
  );

  it('stand by their index, and those without one behind them', async () => {
    const { show, rows } = createList();
    const at = (index?: number) => [{ ...text, index }, ''] as const;
    await show({ c: at(), b: at(10), d: at(), a: at(9) });
    expect(rows().map(([title]) => title)).toEqual(['a', 'b', 'c', 'd']);
    await show({});
    expect(rows()).toEqual([]);
  });

  it('lose only their own value to a faulty definition or a failed lookup', async () => {
    const down = { getRecords: () => throwError(() => new Error('down')) };
    const { show, rows, warn, element } = createList({ findStreets: () => down });
    await show({
      open: [{ type: 'boolean', title: 'Open' }, 'Y'],
      street: [street, 7],
      name: [text, 'Mill'],
    });
    await expect.poll(() => warn.mock.calls.length).toBe(2);
    expect(rows()).toEqual([
      ['Open', ''],
      ['street', ''],
      ['name', 'Mill'],
    ]);
    expect(element.querySelector('.pending')).toBeNull();
  });

  it('wait for no slow lookup, which fills its own field later and never that of the next feature', async () => {
    const answer = createDeferred<Recordset>();
    const { show, rows, element } = createList({ findStreets: () => answer.promise });
    await show({ street: [street, 7], name: [text, 'First'] });
    expect(rows().flat()).toEqual(['street', '', 'name', 'First']);
    expect(element.querySelectorAll('.pending')).toHaveLength(1);
    await show({ street: [street, null], road: [street, 7] });
    answer.resolve(streets);
    await expect.poll(() => rows().flat()).toEqual(['street', '', 'road', 'High Street']);
  });

  it('tell of a change in its stored form, as long as their feature is shown', async () => {
    const { show, host } = createList();
    await show({ open: [yesOrNo, 'N'], name: [text, 'Mill'] });
    const { open } = host.validatedAttributes();
    open!(true);
    await show({ open: [yesOrNo, 'N'] });
    open!(false);
    expect(host.onPropertiesChangedHandler.mock.calls).toEqual([[{ open: 'Y' }]]);
  });
});

describe('automatic values', () => {
  const filled = (type: string, autoFill: PlainObject, more = {}) =>
    [{ type, autoFill, ...more }, 'B'] as const;
  const attributes = {
    fixed: filled('text', { type: 'static', value: 'A' }),
    same: filled('text', { type: 'static', value: 'B' }),
    who: filled('text', { type: 'login' }),
    day: filled('date', { type: 'date' }, { format: 'DD.MM.YYYY' }),
    when: filled('datetime', { type: 'datetime' }),
    unknown: filled('text', { type: 'toString' }),
  };

  it('replace the stored ones, as changes, in a panel that does more than read', async () => {
    const now = new Date(2024, 2, 5, 0, 30);
    vi.setSystemTime(now);
    onTestFinished(() => void vi.useRealTimers());
    const { show, rows, host } = createList({ typePrefix: 'create' });
    await show(attributes);
    const shown = ['A', 'B', 'ann', '2024-03-05', formatDate(now, 'YYYY-MM-DD HH:mm:ss'), ''];
    expect(rows().map(([, value]) => value)).toEqual(shown);
    expect(Object.assign({}, ...host.onPropertiesChangedHandler.mock.calls.flat())).toEqual({
      fixed: 'A',
      who: 'ann',
      day: '05.03.2024',
      when: now.toISOString(),
    });
  });

  it('are left out where the panel reads', async () => {
    const { show, rows, host } = createList();
    await show(attributes);
    expect(new Set(rows().map(([, value]) => value))).toEqual(new Set(['B']));
    expect(host.onPropertiesChangedHandler).not.toHaveBeenCalled();
  });
});

describe('the items of a dynamic enumeration', () => {
  const mercator = mapCrs('EPSG:3857');
  /** 60° north, 10° east. */
  const start = [1113194.9079, 8399737.8898] as const;

  it.for<[string, Geometry]>([
    ['a point', new Point(mercator, start)],
    ['the first corner of many areas', new MultiPolygon(mercator, [[[start, [0, 0], [9, 0], start]]])],
  ])('are looked for around %s, as far to each side', async ([, geometry]) => {
    const { enumerationItemsProvider, filters } = createList();
    await enumerationItemsProvider.getEnumerationKeyValuePairs(new Feature(geometry), street);
    const corner = (...degrees: number[]) => ({
      type: 'Point',
      crs: 'EPSG:4326',
      coordinates: degrees.map((value) => expect.closeTo(value, 6)),
    });
    const envelope = { lowerCorner: corner(59.999, 9.998), upperCorner: corner(60.001, 10.002) };
    expect(filters).toEqual([{ operator: 'bbox', operands: [{ operator: 'literal', value: { envelope } }] }]);
  });

  it('cannot be found for a feature without a place', async () => {
    const { getEnumerationKeyValuePairs } = createList().enumerationItemsProvider;
    await expect(getEnumerationKeyValuePairs(new Feature(EmptyGeometry), street)).rejects.toThrow(
      'must have a place',
    );
  });
});
