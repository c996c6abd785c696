/*
 * Answers the requests of a web feature service, be they given in the address or as posted XML.
 * Both kinds are brought into the same parameters, from which answerWfs reads the version and the
 * request before it hands over to a description, a transaction or a search. Whatever refuses a
 * request throws an OgcError, which becomes an exception report at the end; other errors pass
 * through to the caller. The one state is the Tables of a service, shared by all its requests and
 * emptied when the controls are reset.
 */
import { crsCodeOf } from '../../src/geo/crs-names';
import type { Controls } from '../controls';
import { type ReferenceSystem, systems } from '../map/planes';
import { OgcError, Parameters } from '../ogc';
import { type Answer, type DemoRequest, escapeXml, plainText, type Service } from '../service';
import { defaultCrs, describeFeatureTypes, describeService, owsNamespaces } from './descriptions';
import { featureTypes, partsOn, typeNamed } from './feature-types';
import { inBox, type RequestContext, readFilter, type Test } from './filters';
import { declaration, featureFormats, type WfsVersion } from './formats';
import { describeOutcome, Tables } from './transactions';
import { findAll, findOne, readXml, type XmlElement } from './xml';

/** Of one answer; further ones are reached by `startIndex`. */
const mostFeatures = 20_000;

const invalid = (message: string) => new OgcError('InvalidParameterValue', message);
const xml = (body: string, status = 200): Answer => ({ status, type: 'text/xml; charset=UTF-8', body });

/**
 * Towns, countries and borders as a web feature service, versions 1.1.0 and 2.0.0. Coordinates stand in the order
 * of their reference system; below "/east-first" the east always comes first, as it does at many real servers.
 * It takes transactions, and keeps them until the controls are reset.
 */
export function createWfsService(controls: Controls): Service {
  const tables = new Tables();
  controls.onReset(() => tables.forget());
  return (request) => answerWfs(request, tables);
}

async function answerWfs(
  { method, path, query, address, readText }: DemoRequest,
  tables: Tables,
): Promise<Answer> {
  if (path !== '' && path !== '/east-first') return plainText('There is no such service', 404);
  // Holds until the version is read, so a body that is not well-formed or an unknown version is
  // reported in the manner of 2.0.0, with status 400.
  let version: WfsVersion = '2.0.0';
  try {
    const document = method === 'POST' ? readXml(await readText()) : undefined;
    const parameters = new Parameters(document ? asPairs(document) : query);
    // An empty parameter counts as a missing one, hence the test for truth instead of for
    // undefined.
    const asked = parameters.find('VERSION') || version;
    if (asked !== '1.1.0' && asked !== '2.0.0') throw invalid(`There is no version ${asked}`);
    version = asked;
    const request = parameters.require('REQUEST').toLowerCase();
    if (request === 'getcapabilities') return xml(describeService(version, `${address}/wfs${path}`));
    if (request === 'describefeaturetype') {
      // Either spelling is taken in both versions; when no type is named, all are described.
      const names = [...parameters.list('TYPENAME'), ...parameters.list('TYPENAMES')];
      return xml(describeFeatureTypes(names.length > 0 ? names.map(typeNamed) : featureTypes));
    }
    const context = { systemOf: systemsAt(path), address };
    // Transactions have to be posted. One asked for in the address has no document and ends below
    // as an unsupported request.
    if (request === 'transaction' && document) return transact(version, document, tables, context);
    if (request !== 'getfeature')
      throw new OgcError('OperationNotSupported', `There is no request ${request}`);
    const text = parameters.find('FILTER');
    const filter = document ? findAll(document, 'Filter')[0] : text ? readXml(text) : undefined;
    // Both getFeature and transact run synchronously, so what they throw is caught here. If one of
    // them returned a promise, it would have to be awaited inside this block.
    return getFeature(version, parameters, filter, tables, context);
  } catch (error) {
    if (error instanceof OgcError) return report(error, version);
    throw error;
  }
}

/** A posted request says in attributes what an address says in pairs. */
const asPairs = (document: XmlElement): URLSearchParams =>
  new URLSearchParams({
    ...document.attributes,
    ...(document.name === 'GetFeature' && findOne(document, 'Query').attributes),
    request: document.name,
  });

function wholeNumber(parameters: Parameters, name: string): number | undefined {
  const text = parameters.find(name);
  // An empty text passes and comes out as undefined, so that callers can set their own default,
  // while 0 stays 0. Signs and fractions such as -1 or 1.5 are refused.
  if (!/^\d*$/.test(text)) throw invalid(`${name} must be a whole number`);
  return text === '' ? undefined : Number(text);
}

/**
 * Bound to the path once per request, then called for each name that turns up in parameters,
 * filters and geometries, so all of them agree on the order of the axes.
 */
const systemsAt =
  (path: string) =>
  (name = defaultCrs): ReferenceSystem => {
    const system = systems.get(crsCodeOf(name));
    if (!system) throw invalid(`There is no reference system ${name}`);
    // A copy is changed, because the systems in the map are shared by all requests.
    return path === '/east-first' ? { ...system, isNorthFirst: false } : system;
  };

function transact(
  version: WfsVersion,
  document: XmlElement,
  tables: Tables,
  context: RequestContext,
): Answer {
  try {
    return xml(describeOutcome(version, tables.transact(document, context)));
  } catch (error) {
    // Version 1.1.0 tells of a refusal inside a transaction response; for 2.0.0 the error goes on
    // to the exception report of answerWfs.
    if (error instanceof OgcError && version === '1.1.0') return xml(describeOutcome(version, error));
    throw error;
  }
}

function getFeature(
  version: WfsVersion,
  parameters: Parameters,
  filter: XmlElement | undefined,
  tables: Tables,
  { systemOf, address }: RequestContext,
): Answer {
  const is200 = version === '2.0.0';
  const type = typeNamed(parameters.require(is200 ? 'TYPENAMES' : 'TYPENAME'));
  const format = parameters.find('OUTPUTFORMAT') || [...featureFormats.keys()][0]!;
  const write = featureFormats.get(format);
  if (!write) throw invalid(`There are no features in the format ${format}`);
  const srsName = parameters.find('SRSNAME') || defaultCrs;
  const system = systemOf(srsName);

  // Four numbers and perhaps a reference system: 14,52,15,52.5,CRS:84 gives the box from the first
  // four entries and CRS:84 from the fifth.
  const box = parameters.list('BBOX');
  if (filter && box.length > 0) throw invalid('BBOX and FILTER exclude each other');
  let test: Test = () => true;
  if (filter) test = readFilter(filter, { type, systemOf });
  if (box.length > 0) test = inBox(box.slice(0, 4), box[4], { type, systemOf });

  const start = wholeNumber(parameters, 'STARTINDEX') ?? 0;
  // Without a count the minimum of Infinity and the limit is 20000. A count of 0 gives an empty
  // page that still tells in version 2.0.0 how many features matched.
  const count = Math.min(wholeNumber(parameters, is200 ? 'COUNT' : 'MAXFEATURES') ?? Infinity, mostFeatures);
  // Features with no geometry on this plane are dropped before counting, since the writers rely on
  // a first part. Paging comes after, so the number matched is the same on each page.
  const found = tables
    .featuresOf(type)
    .filter((feature) => test(feature) && partsOn(system.plane, type, feature).length > 0);
  // With a start of 5000 and a count of 2 this takes the indices 5000 and 5001; a start beyond the
  // end gives an empty page.
  const features = found.slice(start, start + count);
  const body = write({ version, type, features, matched: found.length, srsName, system, address });
  return { type: `${format}; charset=UTF-8`, body };
}

/** The older version fails with the status of success. */
const report = ({ code, message }: OgcError, version: WfsVersion): Answer =>
  xml(
    `${declaration}
<ows:ExceptionReport xmlns:ows="${owsNamespaces[version]}" version="${version}">
  <ows:Exception exceptionCode="${code}"><ows:ExceptionText>${escapeXml(message)}</ows:ExceptionText></ows:Exception>
</ows:ExceptionReport>
`,
    version === '2.0.0' ? 400 : 200,
  );
