/*
 * Puts a set of small services behind one HTTP server and sends each request to the one whose root
 * fits its path. A request is decoded, looked up in the controls for a fault to simulate, and only
 * then handed on as a DemoRequest; the Answer that comes back is written by send. The Controls
 * object is shared between the request handler, some of the services and the caller of startDemo,
 * so a test can change the behaviour from within the process or over the control path.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer, text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { createBlobService } from './blobs/service';
import { blobsPath } from './blobs/towns';
import { createConfigurationService } from './configuration-service';
import { Controls, createControlService } from './controls';
import { createGeoJsonFileService, geoJsonFilePath } from './geojson-file';
import { answerPackage } from './packages';
import { createPageService } from './page';
import { answerResultRow } from './result-templates';
import { createSearchBackend } from './search-backend';
import { type Answer, plainText, type Service } from './service';
import { answerTile } from './tiles';
import { createWfsService } from './wfs/service';
import { answerWms } from './wms';
import { answerWmts } from './wmts';

export interface Demo {
  readonly address: string;
  readonly controls: Controls;
  close(): Promise<void>;
}

const controlPath = '/demo/control';

/** Serves the built page and all that it talks to on one local port; port 0 takes a free one. */
export async function startDemo({ port, pageFolder }: { port: number; pageFolder: string }): Promise<Demo> {
  const controls = new Controls();
  /** The first whose path fits answers. */
  const services: [string, Service][] = [
    [controlPath, createControlService(controls)],
    ['/configuration-service', createConfigurationService()],
    [blobsPath, createBlobService()],
    [geoJsonFilePath, createGeoJsonFileService(controls)],
    ['/tiles', answerTile],
    ['/wms', answerWms],
    ['/wfs', createWfsService(controls)],
    ['/search-backend', createSearchBackend()],
    ['/resources/templates/default.resultlist.tmpl', answerResultRow],
    ['/wmts', answerWmts],
    ['/databases', answerPackage],
    ['', createPageService(pageFolder)],
  ];

  const server = createServer(async (request, response) => {
    try {
      await handle(request, response);
    } catch (error) {
      // A page that was closed waits for no answer.
      if (request.socket.destroyed) return;
      console.error(`The demo server failed at ${request.method} ${request.url}:`, error);
      // Once the headers are out, a second writeHead would throw inside this handler, so a late
      // failure is only logged.
      if (!response.headersSent) send(response, plainText('The demo server failed', 500));
    }
  });

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const address = `http://${request.headers.host}`;
    // A request line holds just the path and query, so a placeholder host makes it parsable.
    // Decoding comes after parsing, which keeps an encoded "?" or "#" part of the path.
    const { pathname, searchParams } = new URL(`http://host${request.url}`);
    const path = decodePath(pathname);
    if (path === undefined) return send(response, plainText('The address is not encoded right', 400));
    const isControl = path === controlPath;
    // Control requests are neither counted nor spoiled, or a fault on "/" could not be lifted over
    // HTTP. Preflights are left out too, so one call from a page counts once.
    const fault = isControl || request.method === 'OPTIONS' ? {} : controls.register(path);

    if (fault.delay) await wait(fault.delay);
    if (fault.isOffline) {
      request.socket.destroy();
      return;
    }
    // This must precede the fault answers below: without the header, a page from another origin
    // could not read the status of a simulated failure.
    if (!fault.isSameOriginOnly) allowOtherOrigins(request, response);
    if (request.method === 'OPTIONS') return send(response, { status: 204, type: 'text/plain', body: '' });
    if (fault.status) return send(response, plainText('The service is out of order', fault.status));
    if (fault.isNonsense) return send(response, signInPage);

    // A root fits itself and what follows it after a slash: "/tiles/3/4/2.png" goes to "/tiles"
    // with the path "/3/4/2.png", but "/tilesets" does not. The empty root at the end fits every
    // path with a leading slash, so find has a result.
    const [root, service] = services.find(([root]) => path === root || path.startsWith(`${root}/`))!;
    const answer = await service({
      method: request.method!,
      path: path.slice(root.length),
      query: searchParams,
      address,
      contentType: request.headers['content-type'],
      // The body is a stream that can be read once, so it is left alone until a service asks for
      // it in the form it needs.
      readText: () => text(request),
      readBytes: () => buffer(request),
    });
    send(response, answer);
  }

  await new Promise<void>((resolve, reject) => {
    // A port that is already taken is reported as an error event, which rejects the start.
    server.once('error', reject).listen(port, '127.0.0.1', resolve);
  });
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    controls,
    close: () =>
      new Promise((resolve, reject) => {
        server.close((error) => (error ? reject(error) : resolve()));
        // Idle keep-alive connections would hold back the callback of close. They are ended after
        // close, when no new ones can arrive.
        server.closeAllConnections();
      }),
  };
}

/**
 * It has no status and so goes out as 200: the caller gets a success whose content is not what it
 * asked for.
 */
const signInPage: Answer = {
  type: 'text/html; charset=utf-8',
  body: '<!doctype html><title>Welcome</title><p>Sign in to use the guest network.',
};

function decodePath(path: string): string | undefined {
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}

function allowOtherOrigins(request: IncomingMessage, response: ServerResponse): void {
  response.setHeader('Access-Control-Allow-Origin', '*');
  if (request.method !== 'OPTIONS') return;
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, DELETE');
  response.setHeader(
    'Access-Control-Allow-Headers',
    request.headers['access-control-request-headers'] ?? '*',
  );
}

/**
 * Headers set earlier with setHeader are kept, and an answer's own headers are spread last, so
 * they win over the type.
 */
function send(response: ServerResponse, { status = 200, type, body, headers }: Answer): void {
  response.writeHead(status, { 'Content-Type': type, ...headers }).end(body);
}
