import { from, throwError } from 'rxjs';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { Recordset } from '../../data';
import { createDataContext, featureOf } from '../../data/data.fixture';
import { EmptyGeometry, Feature, type Geometry, MultiPolygon, Point } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { I18n } from '../../kernel/i18n';
import { createDeferred, nextTask, type Pending } from '../../kernel/promises';
import { type BboxFilter, type EnvelopeRecord, leafValues } from '../../model/filters/filter-tree';
import { ko } from '../../view/kit';
import { AttributesPanel, type AttributesWithMetadata, type PropertiesChange } from './attributes-panel';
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

const ann = { getUsername: () => 'ann' };

function createList({
  typePrefix = 'read',
  findStreets = (_filter: BboxFilter): Pending<Recordset> => streets,
  signedIn = Promise.resolve(ann),
} = {}) {
  const filters: BboxFilter[] = [];
  const creator = ({ filter }: { filter: BboxFilter }) => {
    filters.push(filter);
    return findStreets(filter);
  };
  const context = createDataContext(
    { featureSourceDescriptions: [{ id: 'streets', type: 'inMemoryStore' }] },
    { extendedRecordsetFactoryPatterns: [{ pattern: [{ type: 'query' }], creator }] },
  );
  const enumerationItemsProvider = new EnumerationItemsProvider(context);
  const host = {
    attributesWithMetadata: ko.observable<AttributesWithMetadata>({}),
    onPropertiesChangedHandler: vi.fn<(change: PropertiesChange) => void>(),
    waitFor: () => {},
    validatedAttributes: ko.observable<Record<string, ko.Observable<unknown>>>({}),
  };
  const user = { getModel: () => signedIn, hasModel: async () => true };
  const list = new AttributesPanel({
    fieldKinds: createReadFieldKinds({
      featuresPanelViewModel: { getCurrentFeature: () => featureOf('shown') },
      enumerationItemsProvider,
    }),
    autoFillResolvers: createAutoFillResolvers(user),
    typePrefix,
    i18nCore: new I18n({}),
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
  const changes = () =>
    Object.assign({}, ...host.onPropertiesChangedHandler.mock.calls.map(([{ properties }]) => properties));
  return { host, changes, element, filters, enumerationItemsProvider, warn, show, rows };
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
    ['boolean', yesOrNo, ['Y', true], [null, false], [1, '1'], 1],
    ['enumeration', choice, [2, 'Two'], [null, ''], [3, ''], 1],
    ['dynamicEnumeration', street, [7, 'High Street'], [null, ''], [8, ''], 1],
    // As a feature service delivers them: all in texts.
    ['boolean', { ...yesOrNo, trueValue: 1, falseValue: 0 }, ['1', true], ['0', false], ['true', 'true'], 1],
    ['enumeration', choice, ['2', 'Two'], [undefined, ''], ['02', ''], 1],
    ['dynamicEnumeration', street, ['7', 'High Street'], [undefined, ''], ['', ''], 1],
    ['date', { type: 'date' }, ['2024-03-05Z', '2024-03-05'], ['', ''], ['05.03.2024', '05.03.2024'], 0],
    // As a database does: integers for the configuration's texts, and dates in formats of its own.
    ['boolean', { ...yesOrNo, trueValue: '1', falseValue: '0' }, [1, true], [0, false], [-1, '-1'], 1],
    [
      'enumeration',
      { ...choice, enumerationItems: [{ attributeValue: '0', title: 'None' }, { title: 'Any' }] },
      [0, 'None'],
      [null, ''],
      [{ toString: 1 }, ''],
      1,
    ],
    [
      'datetime',
      { type: 'datetime', format: 'D.M.YYYY H:m:s' },
      ['5.3.2024 9:7:2', '2024-03-05 09:07:02'],
      [null, ''],
      [5, '5'],
      0,
    ],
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

  it('show what is stored where the definition is faulty or the lookup fails', async () => {
    const down = { getRecords: () => throwError(() => new Error('down')) };
    const { show, rows, warn, element } = createList({ findStreets: () => down });
    await show({
      open: [{ type: 'boolean', title: 'Open' }, 'Y'],
      street: [street, 7],
      name: [text, 'Mill'],
    });
    await expect.poll(() => warn.mock.calls.length).toBe(2);
    expect(rows()).toEqual([
      ['Open', 'Y'],
      ['street', '7'],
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

  it('record their edits also when their lookup or value has failed, or the lookup comes after the edit', async () => {
    const [down, slow] = [
      { getRecords: () => throwError(() => new Error('down')) },
      createDeferred<Recordset>(),
    ];
    // The lookups may come in any order; the one that fails looks no further than its feature.
    const isPoint = ({ operands }: BboxFilter) => {
      const { lowerCorner, upperCorner } = (leafValues(operands, 'literal')[0] as EnvelopeRecord).envelope;
      return lowerCorner.coordinates[0] === upperCorner.coordinates[0];
    };
    const { show, rows, host, changes } = createList({
      typePrefix: 'edit',
      findStreets: (filter) => (isPoint(filter) ? down : slow.promise),
    });
    await show({ failed: [{ ...street, radius: 0 }, 7], slow: [street, 7], open: [yesOrNo, 1] });
    await expect.poll(() => rows()[0]).toEqual(['failed', '7']);
    const fields = host.validatedAttributes();
    fields.failed!('8');
    fields.slow!('Another');
    fields.open!('N');
    slow.resolve(streets);
    await expect.poll(changes).toEqual({ failed: '8', slow: 7, open: 'N' });
    expect(rows().map(([, value]) => value)).toEqual(['8', 'Another', 'N']);
  });
});

describe('automatic values', () => {
  const filled = (type: string, autoFill: PlainObject, more = {}) =>
    [{ type, autoFill, ...more }, 'B'] as const;
  const letters = {
    enumerationItems: ['B', 'C'].map((letter) => ({ attributeValue: letter, title: letter })),
  };
  const attributes = {
    fixed: filled('text', { type: 'static', value: 'A' }),
    same: filled('text', { type: 'static', value: 'B' }),
    who: filled('text', { type: 'login' }),
    day: filled('date', { type: 'date' }, { format: 'DD.MM.YYYY' }),
    when: filled('datetime', { type: 'datetime' }),
    unknown: filled('text', { type: 'toString' }),
    choice: filled('enumeration', { type: 'static', value: 'C' }, letters),
    noChoice: filled('enumeration', { type: 'static', value: 'D' }, letters),
  };

  it('replace the stored ones, as changes, in a panel that does more than read', async () => {
    const now = new Date(2024, 2, 5, 0, 30);
    vi.setSystemTime(now);
    onTestFinished(() => void vi.useRealTimers());
    const { show, rows, changes } = createList({ typePrefix: 'create' });
    await show(attributes);
    const shown = ['A', 'B', 'ann', '2024-03-05', formatDate(now, 'YYYY-MM-DD HH:mm:ss'), 'B', 'C', 'B'];
    expect(rows().map(([, value]) => value)).toEqual(shown);
    expect(changes()).toEqual({
      fixed: 'A',
      who: 'ann',
      day: '05.03.2024',
      when: now.toISOString(),
      choice: 'C',
    });
  });

  it('keep no field waiting for the user, whose name then replaces no edit', async () => {
    const user = createDeferred<typeof ann>();
    const { show, rows, host, changes } = createList({ typePrefix: 'edit', signedIn: user.promise });
    await show({ former: attributes.who });
    await show({ who: attributes.who, typed: attributes.who });
    expect(rows().flat()).toEqual(['who', 'B', 'typed', 'B']);
    host.validatedAttributes().typed!('bob');
    user.resolve(ann);
    await expect.poll(changes).toEqual({ who: 'ann', typed: 'bob' });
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
