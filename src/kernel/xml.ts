/** What is read of an element, be it the browser's or one of a document that was parsed in steps. */
export interface XmlElement {
  readonly localName: string;
  readonly namespaceURI: string | null;
  readonly textContent: string | null;
  readonly firstElementChild: XmlElement | null;
  readonly nextElementSibling: XmlElement | null;
  hasAttributes(): boolean;
  getAttribute(name: string): string | null;
  getAttributeNS(namespace: string, localName: string): string | null;
}

/** The root of a document, or nothing for a text that is not XML to its end. */
export function parseXml(
  text: string,
  mediaType: 'text/xml' | 'application/xml' = 'text/xml',
): Element | undefined {
  const document = new DOMParser().parseFromString(text, mediaType);
  // Browsers report a fault inside the document, each in a namespace of its own.
  const isBroken = document.getElementsByTagNameNS('*', 'parsererror').length > 0;
  return isBroken ? undefined : document.documentElement;
}

const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  '`': '&#96;',
};

/** A text as it stands in an element or a quoted attribute. */
export const escapeXml = (text: string): string => text.replace(/[&<>"'`]/g, (sign) => entities[sign]!);

/** The elements inside an element, without a list of them: documents are large. */
export function* childrenOf<E extends XmlElement>(element: E): Generator<E> {
  for (let child = element.firstElementChild; child !== null; child = child.nextElementSibling)
    yield child as E;
}

/** The first such element inside, at any depth. */
export function findInside(
  element: XmlElement,
  isMeant: (inner: XmlElement) => unknown,
): XmlElement | undefined {
  for (let child = element.firstElementChild; child !== null; child = child.nextElementSibling) {
    const found = isMeant(child) ? child : findInside(child, isMeant);
    if (found !== undefined) return found;
  }
  return undefined;
}

const allInside = (element: XmlElement): XmlElement[] =>
  [...childrenOf(element)].flatMap((child) => [child, ...allInside(child)]);

/** What services answer in place of data, with the elements that hold the reason. A page comes from a sign-in on the way. */
const failures = new Map([
  ['ExceptionReport', 'ExceptionText'],
  ['ServiceExceptionReport', 'ServiceException'],
  ['html', 'title'],
]);

/** Fails with the service's own words when the element tells a failure, whatever the answer's status was. */
export function throwIfException(element: XmlElement): void {
  const reason = failures.get(element.localName);
  if (reason === undefined) return;
  const inside = allInside(element);
  const texts = inside
    .filter(({ localName }) => localName === reason)
    .map((each) => each.textContent?.trim());
  const code = inside
    .map((each) => each.getAttribute('exceptionCode') ?? each.getAttribute('code'))
    .find(Boolean);
  throw new Error(texts.join('\n') || code || 'InvalidResponse: The service failed without a reason');
}

/** The same for an answer that was asked for in any format: a text that holds an exception report, at any depth. */
export function throwIfExceptionReport(answer: unknown): void {
  if (typeof answer !== 'string' || !answer.includes('ExceptionReport')) return;
  const report = parseXml(answer.trimStart())?.ownerDocument.querySelector(
    'ExceptionReport, ServiceExceptionReport',
  );
  if (report) throwIfException(report);
}
