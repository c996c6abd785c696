import { parseExpression } from '../../view/expression';
import { cleanMarkup, escapeMarkup } from '../../view/markup';

/** Writes the markup for one record, which its expressions know as `data`. */
export type TextTemplate = (data: object) => string;

/** A record from a service may have a member "toString" that is no function. */
export function asText(value: unknown): string {
  try {
    return String(value ?? '');
  } catch {
    return JSON.stringify(value);
  }
}

/** All that templates find under the name `_`. */
const helpers = {
  isUndefined: (value: unknown): boolean => value === undefined,
  keys: (record: object | undefined): string[] => Object.keys(record ?? {}),
  min: <T>(values: readonly T[]): T | undefined =>
    values.reduce<T | undefined>(
      (least, value) => (least === undefined || value < least! ? value : least),
      undefined,
    ),
  omitBy: (record: object | undefined, isOmitted: (value: unknown) => boolean): object =>
    Object.fromEntries(Object.entries(record ?? {}).filter(([, value]) => !isOmitted(value))),
};

const writers: Readonly<Record<string, (text: string) => string>> = { '-': escapeMarkup, '=': cleanMarkup };

/** "<%- … %>" writes the value of an expression as text, "<%= … %>" as cleaned markup. Statements fail here. */
export function compileTemplate(text: string): TextTemplate {
  // Placeholders stand at the odd places.
  const parts = text.split(/<%(.*?)%>/s).map((part, index): TextTemplate => {
    if (index % 2 === 0) return () => part;
    const write = writers[part.charAt(0)];
    if (write === undefined) throw new SyntaxError(`A template cannot run statements: <%${part}%>`);
    const expression = parseExpression(part.slice(1));
    return (data) => write(asText(expression([{ data, _: helpers }])));
  });
  return (data) => parts.map((part) => part(data)).join('');
}
