import { checkIfIsNonEmptyString } from '../../kernel/checks';
import type { HttpClient } from '../../kernel/http';

/** An HTTP client for some addresses, such as one that signs in. It answers bodies. */
export interface ConnectionClientEntry {
  readonly matcher: { matchesUrl(url: string): boolean };
  readonly client: HttpClient;
}

export class ConnectionClientProvider {
  constructor(
    private readonly entries: readonly ConnectionClientEntry[],
    private readonly defaultClient: HttpClient,
  ) {}

  readonly getConnectionClientForUrl = (url: string): HttpClient => {
    checkIfIsNonEmptyString('url', url);
    return this.entries.find(({ matcher }) => matcher.matchesUrl(url))?.client ?? this.defaultClient;
  };
}
