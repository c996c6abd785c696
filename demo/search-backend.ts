/*
 * Answers place searches in two steps: a text, from the path or from a filter's literal, starts a
 * search and yields a token, and the token then fetches the hits page by page. Open searches live
 * in memory, so tokens do not outlast the service.
 */
import { randomUUID } from 'node:crypto';
import type { Feature } from 'geojson';
import { toFeature } from './map/layers';
import { type Place, readPlaces } from './map/places';
import { json, plainText, type Service } from './service';

const mostHits = 1000;
const pageSize = 100;
const mostOpenSearches = 100;

interface Filter {
  readonly operands?: readonly { readonly operator: string; readonly value?: unknown }[];
}

function toHit(place: Place): Feature {
  const { properties } = toFeature(place);
  return { type: 'Feature', geometry: { type: 'Point', coordinates: [place.lng, place.lat] }, properties };
}

/**
 * Finds the places whose name holds a text, the weightiest first. A search answers a token, and each request with that
 * token the next page.
 */
export function createSearchBackend(): Service {
  /** What each search has not handed out yet. */
  const searches = new Map<string, Place[]>();

  function start(text: string) {
    const wanted = text.trim().toLowerCase();
    const token = randomUUID();
    // Keeps the order of readPlaces, on which the ranking rests.
    const found = readPlaces().filter(({ name }) => name.toLowerCase().includes(wanted));
    searches.set(token, found.slice(0, mostHits));
    // A Map keeps insertion order, so the first key is the oldest search; the 101st pushes it out
    // and its token then answers 404.
    if (searches.size > mostOpenSearches) searches.delete(searches.keys().next().value!);
    return json({ token });
  }

  return async ({ method, path, readText }) => {
    const [, token] = /^\/search\/token\/(.+)$/.exec(path) ?? [];
    if (token !== undefined) {
      const left = searches.get(token);
      if (left === undefined) return plainText('There is no such search', 404);
      // The page is taken out of the stored list before final looks at what is left: 250 hits go
      // out as 100, 100 and 50, the last with final true.
      return json({ results: left.splice(0, pageSize).map(toHit), final: left.length === 0 });
    }
    const [, text] = /^\/search\/places\/freetext\/(.+)$/s.exec(path) ?? [];
    if (text !== undefined) return start(text);
    if (method !== 'POST' || path !== '/search/places/complexquery') return plainText('Not found', 404);
    const { operands } = JSON.parse(await readText()) as Filter;
    const literal = operands?.find(({ operator }) => operator === 'literal');
    return literal ? start(String(literal.value)) : plainText('The filter has no literal', 400);
  };
}
