import { withoutQuery } from './addresses';
import { checkThat } from './checks';
import { errorText } from './errors';
import { throwIfExceptionReport } from './xml';

export interface HttpRequest {
  readonly path: string;
  /** GET without an entity, POST with one, unless given. */
  readonly method?: string | undefined;
  readonly entity?: unknown;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  readonly signal?: AbortSignal | undefined;
  /** Whether the browser may answer from a copy. */
  readonly cache?: RequestCache | undefined;
  /** Called whenever a piece of the answer arrives. */
  readonly onProgress?: (() => void) | undefined;
}

export interface HttpResponse<T = unknown> {
  readonly request: HttpRequest;
  readonly status: { readonly code: number; readonly text: string };
  /** Names in lower case. */
  readonly headers: Readonly<Record<string, string>>;
  readonly entity: T;
}

/**
 * A request failed: with an answer of the server, or without any. Request and answer may hold credentials, so a
 * logged error does not show them.
 */
export class HttpError extends Error {
  readonly #request: HttpRequest;
  readonly #response: HttpResponse | undefined;

  constructor(message: string, request: HttpRequest, response?: HttpResponse, cause?: unknown) {
    super(message, { cause });
    this.#request = request;
    this.#response = response;
  }

  get request(): HttpRequest {
    return this.#request;
  }

  get response(): HttpResponse | undefined {
    return this.#response;
  }

  get status(): number | undefined {
    return this.response?.status.code;
  }
}

export type Send<R = HttpResponse> = (request: HttpRequest) => Promise<R>;
/** What callers hold: a path alone is a GET of it. */
export type HttpClient<R = unknown> = (request: string | HttpRequest) => Promise<R>;
/** One step of a client: it sees the request on its way out and the answer on its way back. */
export type Step = (next: Send) => Send;

/** Composes a client from the step next to the network to the one next to the caller. */
export function createHttpClient(...steps: readonly Step[]): HttpClient<HttpResponse> {
  const send = steps.reduce((next, step) => step(next), fetchTransport);
  return (request) => send(typeof request === 'string' ? { path: request } : request);
}

/** The same client for callers who want the body alone. */
export const bodyOnly =
  (client: HttpClient<HttpResponse>): HttpClient =>
  async (request) =>
    (await client(request)).entity;

export const mediaType = (contentType = ''): string => contentType.split(';', 1)[0]!.trim().toLowerCase();

/** So far into a text a web page has shown that it is one. */
export const pageStart = 512;

/** Networks that want a sign-in send their page in place of any answer. JSON may only quote one. */
export const beginsAsPage = (text: string): boolean =>
  /^(?!\s*[[{]).*<(!doctype html|html|head|body|meta)\b/is.test(text.slice(0, pageStart));

const isText = (type: string): boolean =>
  type === '' || /^text\/|[/+](json|xml|gml)$|\.gml\b|_xml$|javascript|x-www-form-urlencoded/.test(type);

const fetchTransport: Send = async (request) => {
  const { path, headers = {}, entity, signal } = request;
  const method = request.method ?? (entity === undefined ? 'GET' : 'POST');
  let response: Response;
  let bytes: ArrayBuffer;
  try {
    response = await fetch(path, {
      method,
      headers: { ...headers },
      body: (entity ?? null) as BodyInit | null,
      signal: signal ?? null,
      cache: request.cache ?? 'default',
    });
    bytes = await readBody(response, request.onProgress);
  } catch (error) {
    throw new HttpError(`ConnectionError: ${errorText(error)}`, request, undefined, error);
  }
  const contentType = response.headers.get('content-type') ?? '';
  return {
    request,
    status: { code: response.status, text: response.statusText },
    headers: Object.fromEntries(response.headers),
    entity: isText(mediaType(contentType))
      ? decodeText(bytes, contentType)
      : new Blob([bytes], { type: contentType }),
  };
};

async function readBody(response: Response, onProgress: (() => void) | undefined): Promise<ArrayBuffer> {
  if (!onProgress || !response.body) return response.arrayBuffer();
  const reader = response.body.getReader();
  const pieces: Uint8Array[] = [];
  for (;;) {
    onProgress();
    const { done, value } = await reader.read();
    if (done) break;
    pieces.push(value);
  }
  const bytes = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0));
  let offset = 0;
  for (const piece of pieces) {
    bytes.set(piece, offset);
    offset += piece.length;
  }
  return bytes.buffer;
}

/** The encoding that a text tells itself: by its first two bytes, or in an XML declaration. */
function ownEncoding(bytes: ArrayBuffer): string | undefined {
  const start = String.fromCharCode(...new Uint8Array(bytes, 0, Math.min(bytes.byteLength, 200)));
  if (start.startsWith('\xff\xfe')) return 'utf-16le';
  if (start.startsWith('\xfe\xff')) return 'utf-16be';
  const declared = /^\s*<\?xml[^>]*\sencoding\s*=\s*["']([\w-]+)/.exec(start)?.[1];
  // A declaration that could be read byte by byte is wrong about being UTF-16.
  return declared?.toLowerCase().startsWith('utf-16') ? undefined : declared;
}

/** In the charset that the content type names, else in the text's own, else as UTF-8. */
export function decodeText(bytes: ArrayBuffer, contentType: string): string {
  const charset = /charset="?([\w-]+)/i.exec(contentType)?.[1] ?? ownEncoding(bytes);
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

const isRawBody = (entity: unknown): boolean =>
  entity === undefined ||
  typeof entity === 'string' ||
  entity instanceof Blob ||
  entity instanceof FormData ||
  entity instanceof URLSearchParams ||
  entity instanceof ArrayBuffer ||
  ArrayBuffer.isView(entity);

type JsonParser = (text: string, signal: AbortSignal | undefined) => unknown;

/** Writes records as JSON and reads JSON answers; any other body stays as it is. */
export const convertMime =
  (parseJson: JsonParser = (text) => JSON.parse(text)): Step =>
  (next) =>
  async (request) => {
    const response = await next(isRawBody(request.entity) ? request : writeJson(request));
    const { entity, headers, status } = response;
    const isJson = /^application\/json$|\+json$/.test(mediaType(headers['content-type']));
    if (!isJson || typeof entity !== 'string') return response;
    try {
      return { ...response, entity: entity === '' ? undefined : await parseJson(entity, request.signal) };
    } catch (error) {
      // An error page under a wrong type keeps its text, so that the status still tells what happened.
      if (status.code >= 400) return response;
      throw new HttpError(`InvalidResponse: ${reasonFor(entity, error)}`, request, response, error);
    }
  };

/** Services label an exception report as the JSON that was asked for; its text says more than the parser's. */
function reasonFor(entity: string, parserError: unknown): string {
  try {
    throwIfExceptionReport(entity);
    return errorText(parserError);
  } catch (report) {
    return errorText(report);
  }
}

function writeJson(request: HttpRequest): HttpRequest {
  const { headers = {}, entity } = request;
  const hasType = Object.keys(headers).some((name) => name.toLowerCase() === 'content-type');
  return {
    ...request,
    entity: JSON.stringify(entity),
    headers: hasType ? headers : { ...headers, 'Content-Type': 'application/json' },
  };
}

/**
 * Fails a request after so long a silence; an answer that keeps arriving may take its time. A page cannot see its
 * own body leave, so sending counts as silence: large uploads need a client without this step.
 */
export const timeoutAfter =
  (milliseconds: number): Step =>
  (next) =>
  async (request) => {
    // Not all supported web views can join two signals.
    const controller = new AbortController();
    const cancel = () => controller.abort(request.signal?.reason);
    let isLate = false;
    const giveUp = () => {
      isLate = true;
      controller.abort();
    };
    let timer = setTimeout(giveUp, milliseconds);
    const onProgress = () => {
      clearTimeout(timer);
      timer = setTimeout(giveUp, milliseconds);
      request.onProgress?.();
    };
    if (request.signal?.aborted) cancel();
    request.signal?.addEventListener('abort', cancel);
    try {
      return await next({ ...request, signal: controller.signal, onProgress });
    } catch (error) {
      if (!isLate) throw error;
      throw new HttpError(`ConnectionError: no answer within ${milliseconds} ms`, request, undefined, error);
    } finally {
      clearTimeout(timer);
      request.signal?.removeEventListener('abort', cancel);
    }
  };

const isWebAddress = (path: string): boolean =>
  /^https?:$/.test(new URL(path, globalThis.location?.href).protocol);

/** Fails an answer of that status or above. Files of an app's own scheme have no status: 0 is theirs alone. */
export const failFromStatus =
  (code = 400): Step =>
  (next) =>
  async (request) => {
    const response = await next(request);
    const { code: status, text } = response.status;
    const isMissing = status === 0 && (isWebAddress(request.path) || !response.entity);
    if (isMissing || status >= code) {
      throw new HttpError(`InvalidStatus: ${status} ${text}`.trimEnd(), request, response);
    }
    return response;
  };

type HeaderRecord = Readonly<Record<string, string>>;

/** Names count whatever their case: two of one name would be sent joined. */
function overlay(headers: HeaderRecord, others: HeaderRecord | undefined): HeaderRecord {
  const replaced = new Set(Object.keys(others ?? {}).map((name) => name.toLowerCase()));
  const kept = Object.entries(headers).filter(([name]) => !replaced.has(name.toLowerCase()));
  return { ...Object.fromEntries(kept), ...others };
}

/** Lays headers, or a promise of them, over those of each request. */
export const withHeaders =
  (customHeaders: HeaderRecord | Promise<HeaderRecord> | undefined): Step =>
  (next) =>
  async (request) =>
    next(
      customHeaders === undefined
        ? request
        : { ...request, headers: overlay(request.headers ?? {}, await customHeaders) },
    );

/** Joins two parts of an address with exactly one "/". The base's query, which may hold a key, stays at the end. */
export function joinPath(base: string, path: string): string {
  if (base === '' || path === '') return base + path;
  const joined = `${withoutQuery(base).replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`;
  const query = /^[^?#]*\?([^#]+)/.exec(base)?.[1];
  return query === undefined ? joined : withQuery(joined, query);
}

/** Adds pairs to an address that has no query, an empty one or pairs of its own. */
export function withQuery(address: string, query: string): string {
  if (!address.includes('?')) return `${address}?${query}`;
  return /[?&]$/.test(address) ? address + query : `${address}&${query}`;
}

export function basicAuthentication(username: string, password: string): Step {
  const bytes = new TextEncoder().encode(`${username}:${password}`);
  const credentials = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  return withHeaders({ Authorization: `Basic ${credentials}` });
}

/**
 * A text as one segment of an address or a path: ":" stays readable, and what would leave the segment is refused.
 */
export function pathSegment(text: string): string {
  checkThat(!['', '.', '..'].includes(text), `"${text}" is not a path segment`);
  return encodeURIComponent(text).replaceAll('%3A', ':');
}
