import type * as GeoJson from 'geojson';
import { fsdSatisfyAnyPattern } from '../../data';
import { checkThat, isObject, type PlainObject } from '../../kernel/checks';
import { joinPath } from '../../kernel/http';
import type { DescriptionAsset, SearchClient } from '../../services';
import { operandOf } from '../filters';
import {
  centreOf,
  type LngLatBox,
  pageOfRecords,
  readJson,
  resultRecord,
  type SearchClientInputs,
} from './pages';

export const qaptFeatureClass = { type: 'qaptFeatureClass', service: { type: 'qaptService' } };

interface Hit {
  readonly Attributes: readonly { readonly Key: string; readonly Value: unknown }[];
}

/** Degrees to each side of a hit that has no width or no height. */
const margin = 0.05;

function subQueriesOf(description: DescriptionAsset): readonly DescriptionAsset[] {
  const { type, source, sources = [] } = description;
  if (type === 'merge') return sources;
  return source?.type === 'merge'
    ? (source.sources ?? []).map((member) => ({ ...description, source: member }))
    : [description];
}

/** Searches any number of feature classes of a published map in one request. Each hit is a point amid its geometry. */
export const QAPTSearchClient =
  (inputs: SearchClientInputs): SearchClient =>
  (mergeOrQueryFsd, options = {}) => {
    if (mergeOrQueryFsd === null) throw new Error('ArgumentNull: mergeOrQueryFsd is null');
    checkThat(
      isObject(mergeOrQueryFsd) && ['query', 'merge'].includes(mergeOrQueryFsd.type),
      'Invalid mergeOrQueryFsd provided',
    );
    const queries = subQueriesOf(mergeOrQueryFsd);
    const classes = queries.map((query) => {
      if (!fsdSatisfyAnyPattern(query, { type: 'query', source: qaptFeatureClass })) {
        throw new Error('Invalid FSD object is provided. Object not satisfy the pattern');
      }
      if (operandOf(query.filter, 'literal') === undefined) throw new Error('Invalid FSD filter object');
      return query.source!;
    });
    checkThat(classes.length > 0, 'Invalid mergeOrQueryFsd provided');

    const { filter } = queries[0]!;
    const attribute = operandOf(filter, 'valueReference');
    const text = operandOf(filter, 'literal')!.replaceAll("'", "''");
    const { url, application } = classes[0]!.service!;
    const request = {
      path: joinPath(String(url), '/v1.0/Stateless/GetFeatures'),
      headers: { 'Content-Type': 'application/json; charset=utf-8' },
      entity: {
        applicationID: application,
        sourceItems: classes.map(({ sourceItemId }) => ({
          __type: `GetFeaturesSourceFeatureClass:${inputs.services.qaptDataContractNamespace}`,
          Id: sourceItemId,
          Analysis: { FirstWhereClause: `${attribute} LIKE '%${text}%'` },
          Options: { Limit: 25, GetTotalFeatureCount: true, CrsId: 'EPSG:4326', Mode: 3, Properties: [] },
        })),
        filters: [],
      },
    };

    return async (signal) => {
      const items = readJson(await inputs.services.restClient({ ...request, signal }));
      if (!Array.isArray(items)) throw new Error('InvalidResponse: the answer is not a list');
      const results = items.flatMap((item: { readonly Features?: readonly Hit[] } | null, index) => {
        if (!Array.isArray(item?.Features)) throw new Error('InvalidResponse: an item has no Features');
        return item.Features.map((hit) => toRecord(hit, attribute, classes[index]!));
      });
      return pageOfRecords({ results, final: true }, options, inputs);
    };
  };

function toRecord(hit: Hit, attribute: string | undefined, featureClass: PlainObject): GeoJson.Feature {
  const { resultType, geometryAttributeName } = featureClass;
  const read = (key: unknown) => hit.Attributes.find(({ Key }) => Key === key)?.Value;
  const numbers = numbersOf(read(geometryAttributeName));
  if (numbers.length < 2) throw new Error(`InvalidResponse: a hit has no geometry ${geometryAttributeName}`);
  const [x1, x2] = rangeOf(numbers.filter((_, index) => index % 2 === 0));
  const [y1, y2] = rangeOf(numbers.filter((_, index) => index % 2 === 1));
  const [dx, dy] = [x1 === x2 ? margin : 0, y1 === y2 ? margin : 0];
  const box: LngLatBox = [x1 - dx, y1 - dy, x2 + dx, y2 + dy];
  const name = read(attribute) ?? attribute;
  const type = read(resultType) ?? resultType;
  const properties = { name, description: name, type, original: hit, serviceType: 'QAPTSearch' } as const;
  return resultRecord(centreOf([x1, y1, x2, y2]), properties, box);
}

/** A geometry holds nested lists of numbers, or one geometry for each of its parts. */
function numbersOf(value: unknown): number[] {
  if (typeof value === 'number') return [value];
  if (Array.isArray(value)) return value.flatMap(numbersOf);
  return isObject(value) ? numbersOf((value as PlainObject).Coordinates) : [];
}

const rangeOf = (numbers: readonly number[]): [least: number, greatest: number] => [
  numbers.reduce((least, number) => Math.min(least, number)),
  numbers.reduce((greatest, number) => Math.max(greatest, number)),
];
