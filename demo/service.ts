/** A request as one service sees it. */
export interface DemoRequest {
  readonly method: string;
  /** Below the service's own root: empty, or beginning with "/". */
  readonly path: string;
  readonly query: URLSearchParams;
  /** This server's address as the caller reached it, for addresses inside answers. */
  readonly address: string;
  readonly contentType?: string | undefined;
  readonly readText: () => Promise<string>;
  readonly readBytes: () => Promise<Uint8Array>;
}

export interface Answer {
  readonly status?: number;
  readonly type: string;
  readonly body: string | Uint8Array;
  readonly headers?: Readonly<Record<string, string>>;
}

export type Service = (request: DemoRequest) => Answer | Promise<Answer>;

export const json = (value: unknown, status = 200): Answer => ({
  status,
  type: 'application/json; charset=utf-8',
  body: JSON.stringify(value),
});

export const plainText = (body: string, status = 200): Answer => ({
  status,
  type: 'text/plain; charset=utf-8',
  body,
});

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};

/** Text as it stands in an element or an attribute. */
export const escapeXml = (text: string): string => text.replace(/[&<>"']/g, (sign) => entities[sign]!);
