import type { BoundingBox } from '../../geo';
import { lngLatDefinition } from '../../geo';
import { checkThat, isAbsent, isObject } from '../../kernel/checks';
import { joinPath } from '../../kernel/http';
import { getLogger } from '../../kernel/logging';
import type { DescriptionAsset, Download, QueryOptions } from '../../services';
import { operandOf } from '../filters';
import {
  emptyOnFailure,
  emptyPage,
  type LngLatBox,
  pageOfRecords,
  readJson,
  resultRecord,
  resultsOf,
  type SearchClientInputs,
} from './pages';

interface Suggestion {
  readonly vicinity?: string;
  readonly title?: string;
  readonly type?: string;
  readonly position?: readonly [latitude: number, longitude: number];
  readonly bbox?: LngLatBox;
}

export interface HereClientInputs extends SearchClientInputs {
  /** Holds the view, near which the service looks first. */
  readonly mapViewportHandle?: { getModel(): Promise<BoundingBox | undefined> } | undefined;
}

type HereOptions = QueryOptions & { readonly maxNumberOfResults?: number };

const logger = getLogger('HerePlacesSearchClient');

async function describeViewport({ mapViewportHandle, models }: HereClientInputs): Promise<string> {
  const view = await mapViewportHandle?.getModel();
  if (view === undefined) {
    logger.warn(
      "mapViewportHandle is not provided for HERE Places search client. Search won't be geocontext based",
    );
    return '-179.999, -90, 180, 90';
  }
  const lngLat = await models.crsManager.getCRS(lngLatDefinition);
  return (await models.boundingBoxConverter.convert(view.getCoords(), view.getCRS(), lngLat)).join(', ');
}

/** Asks the HERE Places service for suggestions. Those that are no place, such as categories, are left out. */
export const HerePlacesSearchClient =
  (inputs: HereClientInputs) =>
  (queryFsd: DescriptionAsset, options: HereOptions = {}): Download => {
    checkThat(isObject(queryFsd), 'Invalid queryFsd provided');
    const { source, filter } = queryFsd;
    // The models of a document carry the keys in the source.
    const { url, appId = source?.appId, appCode = source?.appCode } = source?.service ?? {};
    checkThat(typeof url === 'string', 'queryFsd service has no url defined');
    checkThat(!isAbsent(appId), 'queryFsd service has no appId defined');
    checkThat(!isAbsent(appCode), 'queryFsd service has no appCode defined');
    const size = typeof options.maxNumberOfResults === 'number' ? options.maxNumberOfResults : 20;
    const text = operandOf(filter, 'literal');

    const warn = (reason: string) => logger.warn(`Error retreiving HERE Places search results: ${reason}`);
    return emptyOnFailure(warn, async (signal) => {
      if (!text) {
        logger.error("Search filter doesn't contain query");
        return emptyPage;
      }
      const query = Object.entries({
        q: text,
        size,
        app_id: appId,
        app_code: appCode,
        tf: 'plain',
        pretty: true,
      })
        .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`)
        .join('&');
      const answer = await inputs.services.restClient({
        path: joinPath(url, `places/v1/autosuggest?${query}`),
        headers: { 'X-Map-Viewport': await describeViewport(inputs) },
        signal,
      });
      const results = resultsOf<Suggestion>(readJson(answer)).flatMap((original) => {
        const { vicinity, title, type, position, bbox } = original;
        if (!Array.isArray(position)) return [];
        return resultRecord(
          [position[1], position[0]],
          { name: vicinity, description: title, type, original, url, serviceType: 'HerePlaces' },
          Array.isArray(bbox) ? bbox : undefined,
        );
      });
      return pageOfRecords({ results, final: true }, options, inputs);
    });
  };
