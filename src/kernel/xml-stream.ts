import { type SaxesAttributeNS, SaxesParser } from 'saxes';
import type { Steps } from './turns';
import { parseXml, type XmlElement } from './xml';

/** Large documents, which the browser's parser reads only in one go, and into elements that cost far more than ours. */

/** Characters of one step. */
const stepSize = 8192;

class StreamedElement implements XmlElement {
  firstElementChild: StreamedElement | null = null;
  nextElementSibling: StreamedElement | null = null;
  lastElementChild: StreamedElement | null = null;
  /** Its own texts, and those inside it, are this range of the document's. */
  private readonly textStart: number;
  textEnd = 0;

  constructor(
    readonly localName: string,
    readonly namespaceURI: string | null,
    private readonly attributes: readonly SaxesAttributeNS[] | undefined,
    private readonly texts: readonly string[],
  ) {
    this.textStart = texts.length;
  }

  /** A copy: a piece that is cut from a text keeps all of it in memory, for as long as a feature holds that piece. */
  get textContent(): string {
    return ` ${this.texts.slice(this.textStart, this.textEnd).join('')}`.slice(1);
  }

  hasAttributes(): boolean {
    return this.attributes !== undefined;
  }

  getAttribute(name: string): string | null {
    return this.attributes?.find((each) => each.name === name)?.value ?? null;
  }

  getAttributeNS(namespace: string, localName: string): string | null {
    return this.attributes?.find(({ uri, local }) => local === localName && uri === namespace)?.value ?? null;
  }

  append(child: StreamedElement): void {
    if (this.lastElementChild === null) this.firstElementChild = child;
    else this.lastElementChild.nextElementSibling = child;
    this.lastElementChild = child;
  }
}

/** The root of a document, or nothing for a text that is not XML to its end. */
export function* parseXmlInSteps(text: string): Steps<XmlElement | undefined> {
  const texts: string[] = [];
  const document = new StreamedElement('', null, undefined, texts);
  const open = [document];
  let attributes: SaxesAttributeNS[] | undefined;
  let hasDoctype = false;

  const parser = new SaxesParser({ xmlns: true, position: false });
  parser.on('attribute', (attribute) => {
    attributes ??= [];
    // It gets its namespace when the tag ends.
    attributes.push(attribute as SaxesAttributeNS);
  });
  parser.on('opentag', ({ local, uri }) => {
    const element = new StreamedElement(local, uri || null, attributes, texts);
    attributes = undefined;
    open.at(-1)!.append(element);
    open.push(element);
  });
  parser.on('closetag', () => {
    open.pop()!.textEnd = texts.length;
  });
  parser.on('text', (piece) => texts.push(piece));
  parser.on('cdata', (piece) => texts.push(piece));
  parser.on('doctype', () => {
    hasDoctype = true;
  });

  try {
    for (let start = 0; start < text.length; start += stepSize) {
      parser.write(text.slice(start, start + stepSize));
      yield;
    }
    parser.close();
    return document.firstElementChild!;
  } catch {
    // Only the browser's parser knows the entities that a document declares itself.
    return hasDoctype ? parseXml(text) : undefined;
  }
}
