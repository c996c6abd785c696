import { crsCodeOf } from '../../src/geo/crs-names';
import { type ReferenceSystem, systems } from '../map/planes';
import { OgcError, Parameters } from '../ogc';
import { type Answer, escapeXml, plainText, type Service } from '../service';
import { defaultCrs, describeFeatureTypes, describeService, owsNamespaces } from './descriptions';
import { type FeatureType, featureTypes, partsOn } from './feature-types';
import { inBox, readFilter, type Test } from './filters';
import { declaration, featureFormats, type WfsVersion } from './formats';
import { findAll, findOne, localName, readXml, type XmlElement } from './xml';

/** Of one answer; further ones are reached by `startIndex`. */
const mostFeatures = 20_000;

const invalid = (message: string) => new OgcError('InvalidParameterValue', message);
const xml = (body: string, status = 200): Answer => ({ status, type: 'text/xml; charset=UTF-8', body });

/**
 * Towns, countries and borders as a web feature service, versions 1.1.0 and 2.0.0. Coordinates stand in the order
 * of their reference system; below "/east-first" the east always comes first, as it does at many real servers.
 */
export const answerWfs: Service = async ({ method, path, query, address, readText }) => {
  if (path !== '' && path !== '/east-first') return plainText('There is no such service', 404);
  let version: WfsVersion = '2.0.0';
  try {
    const document = method === 'POST' ? readXml(await readText()) : undefined;
    const parameters = new Parameters(document ? asPairs(document) : query);
    const asked = parameters.find('VERSION') || version;
    if (asked !== '1.1.0' && asked !== '2.0.0') throw invalid(`There is no version ${asked}`);
    version = asked;
    const request = parameters.require('REQUEST').toLowerCase();
    if (request === 'getcapabilities') return xml(describeService(version, `${address}/wfs${path}`));
    if (request === 'describefeaturetype') {
      const names = [...parameters.list('TYPENAME'), ...parameters.list('TYPENAMES')];
      return xml(describeFeatureTypes(names.length > 0 ? names.map(typeNamed) : featureTypes));
    }
    if (request !== 'getfeature')
      throw new OgcError('OperationNotSupported', `There is no request ${request}`);
    const text = parameters.find('FILTER');
    const filter = document ? findAll(document, 'Filter')[0] : text ? readXml(text) : undefined;
    return getFeature(version, parameters, filter, path === '/east-first', address);
  } catch (error) {
    if (error instanceof OgcError) return report(error, version);
    throw error;
  }
};

/** A posted request says in attributes what an address says in pairs. */
const asPairs = (document: XmlElement): URLSearchParams =>
  new URLSearchParams({
    ...document.attributes,
    ...(document.name === 'GetFeature' && findOne(document, 'Query').attributes),
    request: document.name,
  });

function typeNamed(name: string): FeatureType {
  const type = featureTypes.find((each) => each.name === localName(name));
  if (!type) throw invalid(`There is no feature type ${name}`);
  return type;
}

function wholeNumber(parameters: Parameters, name: string): number | undefined {
  const text = parameters.find(name);
  if (!/^\d*$/.test(text)) throw invalid(`${name} must be a whole number`);
  return text === '' ? undefined : Number(text);
}

function getFeature(
  version: WfsVersion,
  parameters: Parameters,
  filter: XmlElement | undefined,
  isEastFirst: boolean,
  address: string,
): Answer {
  const is200 = version === '2.0.0';
  const type = typeNamed(parameters.require(is200 ? 'TYPENAMES' : 'TYPENAME'));
  const format = parameters.find('OUTPUTFORMAT') || [...featureFormats.keys()][0]!;
  const write = featureFormats.get(format);
  if (!write) throw invalid(`There are no features in the format ${format}`);
  const systemOf = (name = defaultCrs): ReferenceSystem => {
    const system = systems.get(crsCodeOf(name));
    if (!system) throw invalid(`There is no reference system ${name}`);
    return isEastFirst ? { ...system, isNorthFirst: false } : system;
  };
  const srsName = parameters.find('SRSNAME') || defaultCrs;
  const system = systemOf(srsName);

  const box = parameters.list('BBOX');
  if (filter && box.length > 0) throw invalid('BBOX and FILTER exclude each other');
  let test: Test = () => true;
  if (filter) test = readFilter(filter, { type, systemOf });
  if (box.length > 0) test = inBox(box.slice(0, 4), box[4], { type, systemOf });

  const start = wholeNumber(parameters, 'STARTINDEX') ?? 0;
  const count = Math.min(wholeNumber(parameters, is200 ? 'COUNT' : 'MAXFEATURES') ?? Infinity, mostFeatures);
  const found = type
    .read()
    .filter((feature) => test(feature) && partsOn(system.plane, type, feature).length > 0);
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
