export type NamedError = Error & { readonly name: string };
export type NamedErrorClass = new (message?: string) => NamedError;

const kinds = new Map<string, NamedErrorClass>();

/** One error kind for each name, so that errors are recognised by kind wherever they were made. */
export function CreateErrorClass(name: string): NamedErrorClass {
  let kind = kinds.get(name);
  if (kind === undefined) {
    kind = class extends Error {
      override readonly name = name;
    };
    kinds.set(name, kind);
  }
  return kind;
}

export const NotAnArrayException = CreateErrorClass('NotAnArrayException');
export const ArrayDimensionException = CreateErrorClass('ArrayDimensionException');

/** What a caught value says. The device's services fail with errors, with records that have a message, and with texts. */
export const errorText = (error: unknown): string =>
  String((error as { message?: unknown } | null | undefined)?.message ?? error);
