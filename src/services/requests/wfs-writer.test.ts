/*
 * Tests writing to a WFS from the writer's calls down to the XML sent and the answers read back. A
 * mocked server stands in for the network: it returns recorded or handmade answers, and its calls
 * show what was sent. The first group compares with recorded exchanges; later ones vary the
 * answers, the service's settings and the timing of replies. The helpers at the top are shared
 * throughout, so a change to their defaults alters many expectations.
 */
import { describe, expect, test, vi } from 'vitest';
import { type Geometry, GeometryCollection, LineString, Point, type Properties } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { HttpError, type HttpRequest, type HttpResponse } from '../../kernel/http';
import { createDeferred, nextTask } from '../../kernel/promises';
import { parseXml } from '../../kernel/xml';
import type { FilterAsset } from '../../model/filters/filter-tree';
import { bboxFilterOf } from '../filters/filter-geometries';
import { recorded, withServer } from './requests.fixture';
import { readTransactionAnswer, transactionDocument } from './wfs-transactions';

const address = 'https://maps.example/wfs';

/**
 * The entry, service and source are laid over the defaults field by field, but a transaction
 * replaces its default whole.
 */
interface Setting {
  readonly version?: string;
  readonly entry?: PlainObject;
  readonly service?: PlainObject;
  readonly source?: PlainObject;
  readonly transaction?: PlainObject;
}

/** The layer of the server whose exchanges are recorded, unless the setting says more. */
async function open(answer: unknown, setting: Setting = {}) {
  // Because the transaction is replaced whole, giving one with only a GET address leaves no
  // address to post to.
  const { version = '1.1.0', transaction = { endpoints: { post: address } } } = setting;
  const { createWfsWriter, server, lastRequest } = withServer(answer);
  const name = { localName: 'inspections', namespace: 'http://www.qgis.org/gml' };
  // The single format GML3 and the default version 1.1.0 lead to GML 3.1.1 unless a test says
  // otherwise.
  const entry = { name, defaultCrs: 'EPSG:4326', outputFormats: ['GML3'], ...setting.entry };
  const serviceMetadata = {
    type: 'wfsServiceMetadata',
    version,
    operationsMetadata: {
      getFeature: { endpoints: { get: address }, parameters: { formats: [] } },
      transaction,
    },
    featureTypes: [entry],
  };
  // The setting's parts are spread last, so even an explicit undefined overrides a default such as
  // expectsInputWithAxes.
  const writer = await createWfsWriter({
    type: 'wfsFeatureType',
    typeName: name,
    geometryFieldName: 'geometry',
    geometryType: 'Point',
    primaryKeyFieldName: 'fid',
    service: {
      type: 'wfsService',
      id: 'land',
      serviceMetadata,
      expectsInputWithAxes: 'enu',
      ...setting.service,
    },
    ...setting.source,
  });
  // sent is a function because the request exists only after a write; call it once the write has
  // ended.
  return { writer, server, sent: () => lastRequest().entity as string };
}
type Writer = Awaited<ReturnType<typeof open>>['writer'];

/**
 * The key is compared as a text literal, blanks included.
 */
const withKey = (key: string): FilterAsset => ({
  operator: 'propertyIsEqualTo',
  operands: [
    { operator: 'valueReference', value: 'fid' },
    { operator: 'literal', value: key },
  ],
});
/**
 * Latitude comes first here, but the default service expects "enu", so at(1, 2) is written as "2
 * 1".
 */
const at = (latitude: number, longitude: number) => new Point(mapCrs('EPSG:4326'), [latitude, longitude]);
const entry = (properties: Properties, geometry?: Geometry) => ({ properties, geometry });
const change = (key: string, properties: Properties, geometry?: Geometry) => ({
  filter: withKey(key),
  properties,
  geometry,
});
/**
 * One minimal call of each kind. The delete must keep its key 4, since a recorded request is
 * compared with it.
 */
const writes = {
  insert: (writer: Writer) => writer.insert([entry({ name: 'A' })]),
  update: (writer: Writer) => writer.update([change('1', { name: 'A' })]),
  delete: (writer: Writer) => writer.delete(withKey('4')),
};
/**
 * Turns a failure into its message and an empty result into "done", so one table can hold
 * successes and failures. The promise it returns does not reject when the write does.
 */
const outcomeOf = (write: Promise<unknown>) =>
  write.then(
    (keys) => keys ?? 'done',
    (error: Error) => error.message,
  );
/**
 * The elements have no namespace, which works because the answer is read by local names.
 */
const summary = (totals: string, more = '') =>
  `<TransactionResponse><TransactionSummary>${totals}</TransactionSummary>${more}</TransactionResponse>`;
/**
 * Holds the id in both the 1.1.0 and the 2.0.0 form, so it suits either version. The total must be
 * above 0, or the listed features are ignored.
 */
const inserted = (id: string) =>
  summary(
    '<totalInserted>1</totalInserted>',
    `<InsertResults><Feature><FeatureId fid="${id}"/><ResourceId rid="${id}"/></Feature></InsertResults>`,
  );

describe('with a real server', () => {
  // The name needs trimming and escaping at once, and the null is left out of an insert rather
  // than written empty.
  const found = { name: ' Prüfung "A" & B <\n', note: null, population: 12, checked: '2026-05-04' };
  test.each<[string, (writer: Writer) => Promise<unknown>]>([
    ['insert', (writer) => writer.insert([entry(found, at(51.5, 19.5))])],
    ['update', (writer) => writer.update([change('1', { name: 'größer' }, at(52.5, 20.5))])],
    ['update-cleared', (writer) => writer.update([change('1', { population: null, note: null })])],
    ['delete-refused', writes.delete],
  ])('the request is the one that it was sent: %s', async (name, write) => {
    const { writer, server } = await open(recorded(`wfs-t-${name}.xml`));
    // The outcome is swallowed on purpose: one of these answers is a refusal, yet its request must
    // still be the right one.
    await outcomeOf(write(writer));
    expect(server).toHaveBeenCalledExactlyOnceWith({
      path: address,
      method: 'POST',
      entity: recorded(`wfs-t-${name}-request.xml`).trim(),
      headers: { 'Content-Type': 'text/xml; charset=utf-8' },
    });
  });

  // A refusal must end in the service's own words, even where other parts of the answer count
  // something as done. An update that finds nothing is a failure, in contrast to a delete, which a
  // case further down accepts with a total of 0.
  test.each<[keyof typeof writes, string, unknown]>([
    ['insert', 'insert', ['147']],
    ['insert', 'insert-refused', "Property conversion error on layer insert 'inspections'"],
    ['insert', 'partly', "Property conversion error on layer insert 'inspections'"],
    ['insert', 'unsupported', 'msWFSDispatch(): WFS server error. Unsupported WFS request: Transaction'],
    ['update', 'update', 'done'],
    ['update', 'update-cleared', 'done'],
    ['update', 'update-refused', "Property conversion error on layer 'inspections'"],
    ['update', 'update-nothing', 'InvalidState: The service found no feature to update'],
    ['delete', 'delete', 'done'],
    ['delete', 'delete-refused', "No feature ids to do WFS deletes on layer 'inspections'"],
  ])('%s, answered with "%s", ends with: %s', async (kind, name, outcome) => {
    const { writer } = await open(recorded(`wfs-t-${name}.xml`));
    expect(await outcomeOf(writes[kind](writer))).toEqual(outcome);
  });

  test('a refusal by status tells its report too', async () => {
    const { writer, server } = await open('');
    const response = { entity: recorded('wfs-t-update-forbidden.xml') } as HttpResponse;
    // The server rejects here instead of answering, as the HTTP layer does for an error status,
    // with the report attached as the response's entity.
    server.mockRejectedValue(new HttpError('InvalidStatus: 403 Forbidden', { path: address }, response));
    // The message chains three parts: which action failed, the status, and the text taken from the
    // report.
    expect(await outcomeOf(writes.update(writer))).toBe(
      "ConnectionError: Cannot update features from WFS service. InvalidStatus: 403 Forbidden: No permissions to do WFS changes on layer 'places'",
    );
  });
});

// The type is called "inspections". "inspections.2026.17" loses just that name and keeps
// "2026.17", where cutting at the last separator would leave "17". "a.b__3" starts with another
// name, so "." is tried before "__" and gives "b__3". "roads." leaves an empty key. For "none" the
// total is 0, so the id is never parsed and the complaint is about a missing id, not its format.
test.each<[keyof typeof writes, unknown, unknown]>([
  ['delete', summary('<totalDeleted>0</totalDeleted>'), 'done'],
  ['insert', new Blob([inserted('a.b__3')], { type: 'application/vnd.ogc.wfs' }), ['b__3']],
  ['insert', inserted('join__42'), ['42']],
  ['insert', inserted('inspections.2026.17'), ['2026.17']],
  ['insert', inserted('42'), 'InvalidState: Invalid fid format'],
  ['insert', inserted('roads.'), 'InvalidResponse: The service gave the new feature no id'],
  [
    'insert',
    inserted('none').replace('>1<', '>0<'),
    'InvalidResponse: The service gave the new feature no id',
  ],
  ['update', '', 'InvalidArgument: response must be a non-empty string'],
  ['update', '<!doctype html><p>Sign in', 'InvalidResponse: The answer to a transaction is no XML'],
  ['delete', '<WFS_Capabilities/>', 'InvalidResponse: The answer to a transaction has no TransactionSummary'],
])('%s, answered with %s, ends with: %s', async (kind, answer, outcome) => {
  expect(await outcomeOf(writes[kind]((await open(answer)).writer))).toEqual(outcome);
});

test('an answer tells its totals as texts, and its features with their handles', () => {
  // The prefixes differ from those used elsewhere, which shows that only local names matter when
  // reading.
  const features = [17, 18].map(
    (n) => `<w:Feature handle="h${n}"><f:ResourceId rid="roads.${n}"/></w:Feature>`,
  );
  const answer = `<w:TransactionResponse xmlns:w="urn:w" xmlns:f="urn:f"><w:TransactionSummary>
    <w:totalInserted>2</w:totalInserted><w:totalUpdated>0</w:totalUpdated></w:TransactionSummary>
    <w:InsertResults>${features.join('')}</w:InsertResults></w:TransactionResponse>`;
  // No totalDeleted is expected because the answer has none: the reader returns undefined for it,
  // and toEqual treats that like a missing field.
  expect(readTransactionAnswer('2.0.0', answer, 'roads')).toEqual({
    totalInserted: '2',
    totalUpdated: '0',
    insertResults: [
      { handle: 'h17', featureId: '17' },
      { handle: 'h18', featureId: '18' },
    ],
  });
});

describe('a request', () => {
  test('of version 2.0.0 says what it removes and what it replaces, and escapes the names', async () => {
    // A summary without totals is accepted for an update.
    const { writer, sent } = await open(summary(''), { version: '2.0.0', source: { featurePrefix: 'land' } });
    // The blank text becomes empty once trimmed, and version 2.0.0 removes such a value just as it
    // does null. 0 and false are real values and must be replaced, not removed.
    const properties = { note: null, empty: ' ', 'a<b': true, count: 0, open: false };
    await writer.update([change('A1 ', properties, at(1, 2))]);
    // Parsing the request proves that it is well-formed, which the comparison of fragments below
    // cannot.
    const root = parseXml(sent())!;
    expect([root.namespaceURI, root.getAttribute('version')]).toEqual([
      'http://www.opengis.net/wfs/2.0',
      '2.0.0',
    ]);
    // The geometry comes last and carries no action, unlike the plain properties.
    expect(sent()).toContain(
      '<wfs:Update typeName="land:inspections" xmlns:land="http://www.qgis.org/gml">' +
        '<wfs:Property><wfs:ValueReference action="remove">note</wfs:ValueReference></wfs:Property>' +
        '<wfs:Property><wfs:ValueReference action="remove">empty</wfs:ValueReference></wfs:Property>' +
        '<wfs:Property><wfs:ValueReference action="replace">a&lt;b</wfs:ValueReference><wfs:Value>true</wfs:Value></wfs:Property>' +
        '<wfs:Property><wfs:ValueReference action="replace">count</wfs:ValueReference><wfs:Value>0</wfs:Value></wfs:Property>' +
        '<wfs:Property><wfs:ValueReference action="replace">open</wfs:ValueReference><wfs:Value>false</wfs:Value></wfs:Property>' +
        '<wfs:Property><wfs:ValueReference>geometry</wfs:ValueReference><wfs:Value><gml:Point ',
    );
    // Without its blank, the key might be another feature's.
    expect(sent()).toContain('<fes:Literal>A1 </fes:Literal>');
  });

  test('has the fields of a new feature in the namespace of its type, whatever the prefix', async () => {
    const { writer, sent } = await open(inserted('a.1'), { source: { featurePrefix: 'land' } });
    await writer.insert([entry({ name: 'A' }, at(1, 2))]);
    // Selects whatever stands directly within the insert, so the feature is found without relying
    // on its prefix.
    const feature = parseXml(sent())!.querySelector('Insert > *')!;
    // Only the feature's element has the prefix. Its fields are bare, yet all three must share one
    // namespace, which takes a prefixed and a default binding on the same element.
    expect(
      [feature, ...feature.children].map(({ namespaceURI, nodeName }) => [namespaceURI, nodeName]),
    ).toEqual(['land:inspections', 'name', 'geometry'].map((name) => ['http://www.qgis.org/gml', name]));
  });

  // Each position is latitude, longitude and height, so both a swap of axes and a loss of the
  // height show in the output.
  const high = new LineString(mapCrs('EPSG:4326'), [
    [54, 18, 7],
    [55, 19, 8],
  ]);
  const urn = 'urn:ogc:def:crs:EPSG::4326';
  // Undoes the "enu" default, so coordinates keep the order of the CRS itself, latitude first for
  // EPSG:4326.
  const northFirst = { expectsInputWithAxes: undefined };
  // With "enu", 54 18 7 is written as 18 54 7. A point given in "enu" order is turned back for a
  // service that takes latitude first. A CRS offered under its URN is used by that name, without a
  // transformation, so the height stays. If only EPSG:3857 is offered, the line is transformed and
  // comes out with two dimensions: longitude 18 becomes about 2003750. For GML 3.2 the geometry
  // also needs a gml:id.
  test.each<[Setting, Geometry, string | RegExp]>([
    [{ service: northFirst }, high, 'srsDimension="3"><gml:posList srsDimension="3">54 18 7 55 19 8<'],
    [{}, high, '<gml:posList srsDimension="3">18 54 7 19 55 8<'],
    [{ service: northFirst }, new Point(mapCrs('EPSG:4326', 'enu'), [18, 54]), '<gml:pos>54 18<'],
    [{ entry: { defaultCrs: 'EPSG:3857', otherCrses: [urn] } }, high, `srsName="${urn}" srsDimension="3"`],
    [
      { entry: { defaultCrs: 'EPSG:3857' } },
      high,
      /srsName="EPSG:3857" srsDimension="2"><gml:posList>2003750\.\d+ 7170156\.\d+ 2115070\.\d+ 7361866\.\d+</,
    ],
    [
      { version: '2.0.0', entry: { outputFormats: ['application/gml+xml; version=3.2'] } },
      high,
      'xmlns:gml="http://www.opengis.net/gml/3.2" gml:id="g1"',
    ],
  ])('has its geometry as the service takes it: %j', async (setting, geometry, text) => {
    const { writer, sent } = await open(inserted('a.1'), setting);
    await writer.insert([entry({}, geometry)]);
    expect(sent()).toMatch(text);
  });

  test('has the places of its filter in the default CRS and the axis order of the service', async () => {
    const { writer, sent } = await open(summary(''));
    // These metres are about 1 degree east and 2 degrees north, so the corner expected below is
    // longitude first, as the service takes it.
    await writer.delete(bboxFilterOf({ box: [0, 0, 111_319.5, 222_684.3], crsCode: 'EPSG:3857' }));
    expect(sent()).toMatch(/srsName="EPSG:4326">.*<upperCorner>1\.0000\d+ 2\.0000\d+</);
  });

  // The faulty entry stands second, behind a sound one. The bad geometry field name fails only
  // there, because the sound entry has no geometry to write under it.
  test.each<[string, ReturnType<typeof entry>, Setting?]>([
    ['the name "a><b" is no XML name', entry({ 'a><b': 1 })],
    ['the name "a b" is no XML name', entry({}, at(1, 2)), { source: { geometryFieldName: 'a b' } }],
    ['a value must be a text, a number, a truth value or null', entry({ list: [1] })],
    ['No match was made', entry({}, new GeometryCollection([at(1, 2)]))],
  ])('is not sent, nor are the others of its call, when: %s', async (reason, faulty, setting) => {
    const { writer, server } = await open(inserted('a.1'), setting);
    await expect(writer.insert([entry({ name: 'sound' }), faulty])).rejects.toThrow(reason);
    // Nothing may go out, not even the sound entry. This holds only if every document is written
    // before the first is sent; otherwise a failed call would leave some features inserted.
    expect(server).not.toHaveBeenCalled();
  });

  test('never updates without a filter', () => {
    // The cast gets past the type, which demands a filter, so that the check at run time is what
    // is tested.
    const update = { kind: 'update', properties: { name: 'all' } } as never;
    expect(() => transactionDocument('1.1.0', { typeName: 'roads' }, [update])).toThrow(
      'filter must be an object',
    );
  });

  test('is left out for an update that changes nothing', async () => {
    // An empty answer would make the update fail if it were read, so the call succeeds only when
    // nothing is asked.
    const { writer, server } = await open('');
    await writer.update([change('1', {})]);
    expect(server).not.toHaveBeenCalled();
  });
});

describe('the requests of one call', () => {
  /** A server that answers when the test does. */
  async function openSlow() {
    const { writer, server } = await open('');
    const waiting: ReturnType<typeof createDeferred<string>>[] = [];
    // push returns the new length, so subtracting one finds the entry just added. The waiting
    // answers therefore stand in the order in which the requests arrived.
    server.mockImplementation(() => waiting[waiting.push(createDeferred<string>()) - 1]!.promise);
    // Reads the names out of the sent documents, giving the order of sending. A request without
    // one of the three names makes this throw.
    const names = () =>
      server.mock.calls.map(
        ([{ entity }]: [HttpRequest]) => />(first|second|third)</.exec(String(entity))![1],
      );
    return { writer, waiting, names };
  }

  test('answer their keys in the order given, whichever is answered first', async () => {
    const { writer, waiting, names } = await openSlow();
    const keys = writer.insert([entry({ name: 'first' }, at(1, 2)), entry({ name: 'second' })]);
    await vi.waitFor(() => expect(waiting).toHaveLength(2));
    // The later request is answered first. Each id is built from the name in the request at that
    // index, so the test does not depend on which entry was sent first.
    for (const index of [1, 0]) {
      waiting[index]!.resolve(inserted(`a.${names()[index]}`));
      // Gives the first answer time to be handled before the other arrives.
      await nextTask();
    }
    expect(await keys).toEqual(['first', 'second']);
  });

  test('take turns for one feature, and a failure is told when all have ended', async () => {
    const { writer, waiting, names } = await openSlow();
    // The first two share key 1 and must follow one another, or the older value could be written
    // last. Key 2 is independent and need not wait.
    const changes = [
      change('1', { name: 'first' }),
      change('1', { name: 'second' }),
      change('2', { name: 'third' }),
    ];
    const ended = vi.fn();
    const outcome = outcomeOf(writer.update(changes)).finally(ended);
    // Only "first" and "third" are out at this point, so index 1 of the waiting answers belongs to
    // "third".
    await vi.waitFor(() => expect(names()).toEqual(['first', 'third']));
    waiting[1]!.reject(new Error('no network'));
    waiting[0]!.resolve(summary(''));
    await vi.waitFor(() => expect(names()).toEqual(['first', 'third', 'second']));
    // "third" has already failed, but "second" is still open. Ending now would report a result
    // while a write is under way.
    expect(ended).not.toHaveBeenCalled();
    waiting[2]!.resolve(summary(''));
    // The single failure decides the outcome although both changes to key 1 went through, so a
    // rejected call does not mean that nothing was written.
    expect(await outcome).toBe('ConnectionError: Cannot update features from WFS service. no network');
  });
});

test('a service that lists no address for transactions is not written to', async () => {
  // Opening the writer itself is what rejects, so a service that cannot be written to is found out
  // before any feature is handed over.
  await expect(open('', { transaction: { endpoints: { get: address } } })).rejects.toThrow(
    'InvalidStatus: Cannot find valid endpoint for transaction operation',
  );
});
