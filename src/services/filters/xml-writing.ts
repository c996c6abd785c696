import { checkThat } from '../../kernel/checks';
import { escapeXml } from '../../kernel/xml';

export type Attributes = Readonly<Record<string, string | number | undefined>>;

/** Attributes are escaped, and left out when they have no value. The content is XML already. */
export function element(name: string, attributes: Attributes, ...content: readonly string[]): string {
  const written = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${escapeXml(String(value))}"`);
  return `<${name}${written.join('')}>${content.join('')}</${name}>`;
}

/** Names cannot be escaped, so one that is none is refused. */
export function checkName(name: string, role = 'name'): void {
  checkThat(/^[\p{L}_][\p{L}\p{M}\p{Nd}_.·-]*$/u.test(name), `the ${role} "${name}" is no XML name`);
}

export const checkPrefix = (prefix: string): void => checkName(prefix, 'prefix');

/** The attribute that binds a prefix or, without one, the default namespace. */
export function declaration(prefix: string | undefined, namespace: string): Attributes {
  if (!prefix) return { xmlns: namespace };
  checkPrefix(prefix);
  return { [`xmlns:${prefix}`]: namespace };
}
