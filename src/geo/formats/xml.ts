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

/** The elements inside an element, without a list of them: documents are large. */
export function* childrenOf(element: Element): Generator<Element> {
  for (let child = element.firstElementChild; child !== null; child = child.nextElementSibling) yield child;
}

/** The reports in which services tell failures, with what holds the reason: an element, else an attribute. */
const exceptionReports: Readonly<Record<string, readonly [element: string, attribute: string]>> = {
  ExceptionReport: ['ExceptionText', 'exceptionCode'],
  ServiceExceptionReport: ['ServiceException', 'code'],
};

/** Fails with the service's own words when the element is an exception report, whatever its status was. */
export function throwIfException(element: Element): void {
  if (!Object.hasOwn(exceptionReports, element.localName)) return;
  const [name, attribute] = exceptionReports[element.localName]!;
  const texts = Array.from(element.getElementsByTagNameNS('*', name), (each) => each.textContent?.trim());
  const code = element.querySelector(`[${attribute}]`)?.getAttribute(attribute);
  throw new Error(texts.join('\n') || code || 'InvalidResponse: The service failed without a reason');
}
