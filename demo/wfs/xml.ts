/*
 * Reads the XML of requests into a tree and finds elements in it by name. The reader splits the
 * source into tokens with one expression and keeps a stack of open elements, the last of which
 * receives the next child or text. Input it cannot follow to the end raises an OgcError that names
 * the position reached.
 */
import { OgcError } from '../ogc';

/** Names stand without their prefixes. */
export interface XmlElement {
  readonly name: string;
  readonly namespace?: string | undefined;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: XmlElement[];
  text: string;
}

const named: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

const decode = (text: string): string =>
  text.replace(/&(#x?)?(\w+);/g, (entity, number: string | undefined, name: string) =>
    number ? String.fromCharCode(Number.parseInt(name, number === '#x' ? 16 : 10)) : (named[name] ?? entity),
  );

export const localName = (name: string): string => name.slice(name.indexOf(':') + 1);

/** Enough of XML for requests: elements, attributes and texts. */
export function readXml(source: string): XmlElement {
  // A nameless holder for the root, never closed by a tag.
  const top: XmlElement = { name: '', attributes: {}, children: [], text: '' };
  const open = [top];
  // The sticky flag makes each token begin where the last one ended. Anything unforeseen, such as
  // a comment or a document type, therefore ends the loop early instead of being skipped.
  const tokens =
    /<\?[^>]*>|<(\/?)([\w:.-]+)((?:\s+[\w:.-]+\s*=\s*(?:"[^"<]*"|'[^'<]*'))*)\s*(\/?)>|([^<]+)/gy;
  let end = 0;
  for (const [token, closing, tag, pairs = '', isEmpty, text] of source.matchAll(tokens)) {
    const parent = open.at(-1)!;
    if (closing && parent.name !== localName(tag!)) break;
    end += token.length;
    if (text !== undefined) parent.text += decode(text);
    else if (closing) open.pop();
    else if (tag !== undefined) {
      const written = Array.from(pairs.matchAll(/([\w:.-]+)\s*=\s*(["'])(.*?)\2/gs), ([, key, , value]) => [
        key,
        decode(value!),
      ]);
      const attributes: XmlElement['attributes'] = Object.fromEntries(written);
      // For w:places this gives xmlns:w, and for places without a prefix xmlns. The attributes of
      // the open elements are merged from the outside in, so the nearest declaration wins.
      const binding = `xmlns:${tag}`.replace(/:[^:]*$/, '');
      const element = {
        name: localName(tag),
        namespace: Object.assign({}, ...open.map((each) => each.attributes), attributes)[binding],
        attributes,
        children: [],
        text: '',
      };
      parent.children.push(element);
      if (!isEmpty) open.push(element);
    }
  }
  // Refuses a rest that was not read, elements left open, and anything but exactly one root.
  if (end < source.length || open.length !== 1 || top.children.length !== 1) {
    throw new OgcError('OperationParsingFailed', `The XML is not well-formed at character ${end}`);
  }
  return top.children[0]!;
}

/** The outermost elements of these names, at any depth. */
export const findAll = (element: XmlElement, ...names: string[]): XmlElement[] =>
  names.includes(element.name) ? [element] : element.children.flatMap((child) => findAll(child, ...names));

export function findOne(element: XmlElement, ...names: string[]): XmlElement {
  const [found] = findAll(element, ...names);
  if (!found) throw new OgcError('OperationParsingFailed', `${element.name} lacks ${names.join(' or ')}`);
  return found;
}
