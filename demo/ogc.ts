/** A request that the service refuses, with the standard's code where there is one. */
export class OgcError extends Error {
  constructor(
    readonly code: string | undefined,
    message: string,
  ) {
    super(message);
  }
}

/** Parameter names count in any case. */
export class Parameters {
  readonly #values = new Map<string, string>();

  constructor(query: URLSearchParams) {
    for (const [name, value] of query) this.#values.set(name.toUpperCase(), value);
  }

  find(name: string): string {
    return this.#values.get(name) ?? '';
  }

  require(name: string): string {
    const value = this.#values.get(name);
    if (!value) throw new OgcError('MissingParameterValue', `The parameter ${name} is missing`);
    return value;
  }

  list(name: string): string[] {
    return this.find(name).split(',').filter(Boolean);
  }
}
