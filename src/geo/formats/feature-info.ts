import { InvalidArgument, isAbsent, isPlainObject } from '../../kernel/checks';
import { escapeXml, parseXml, throwIfException, throwIfExceptionReport } from '../../kernel/xml';
import { Feature } from '../feature';
import { EmptyGeometry } from '../geometry';

interface QaptEntry {
  /** Records of two members each: the attribute's name, then its value. */
  readonly Attributes?: readonly Record<string, unknown>[] | null;
}
export interface QaptItem {
  readonly Features?: readonly QaptEntry[] | null;
}

/** An error record is a record, too: one of items has `Features` in at least one of them. */
function isItems(answer: unknown): boolean {
  if (Array.isArray(answer)) return answer.every((item) => item === null || isPlainObject(item));
  if (!isPlainObject(answer)) return false;
  const items = Object.values(answer);
  return (
    isItems(items) && (items.length === 0 || items.some((item) => isPlainObject(item) && 'Features' in item))
  );
}

/** Features without a place, of the parsed answer of a `Qapt` service. */
export function QaptFeatureInfoResponseToInternalTranslator(
  qaptFeatureInfoResponse: readonly QaptItem[] | Readonly<Record<string, QaptItem>>,
): Feature[] {
  if (isAbsent(qaptFeatureInfoResponse)) {
    throw new InvalidArgument('qaptFeatureInfoResponse is undefined');
  }
  throwIfExceptionReport(qaptFeatureInfoResponse);
  if (!isItems(qaptFeatureInfoResponse)) {
    throw new Error('InvalidResponse: The answer is neither a list nor a record of items');
  }
  return Object.values(qaptFeatureInfoResponse)
    .flatMap((item) => item?.Features ?? [])
    .map(({ Attributes }) => {
      const pairs = (Attributes ?? []).map((attribute) => Object.values(attribute) as [string, unknown]);
      return new Feature(EmptyGeometry, Object.fromEntries(pairs));
    });
}

/** Read as the browser will read it, since that ignores blanks and control characters inside a scheme. */
function isHarmlessAddress(text: string): boolean {
  try {
    return /^(https?|mailto|tel):$/.test(new URL(text, 'https://relative.invalid').protocol);
  } catch {
    return false;
  }
}

function attributeValue(attribute: Element): string {
  const text = attribute.textContent!;
  if (!attribute.hasAttribute('xlink:href')) return text;
  const escaped = escapeXml(text);
  return isHarmlessAddress(text) ? `<a href="${escaped}" target="_blank">${escaped}</a>` : escaped;
}

const inside = (element: Element, localName: string): Element[] =>
  Array.from(element.getElementsByTagNameNS('*', localName));

type Pair = [name: string | null, value: string | null];

/** The attributes of each feature, or nothing for a form that is not known. */
function readAttributes(root: Element): Pair[][] | undefined {
  if (root.querySelector('featureMember Attribute')) {
    return inside(root, 'featureMember').map((member) =>
      inside(member, 'Attribute').map((each) => [each.getAttribute('Name'), attributeValue(each)]),
    );
  }
  if (root.localName === 'GetFeatureInfoResponse' && root.querySelector('Layer')) {
    // A layer without features, such as one of heights, holds its values itself.
    return Array.from(root.querySelectorAll('Layer, Feature'), (holder) =>
      Array.from(holder.children)
        .filter(({ localName }) => localName === 'Attribute')
        .map((each): Pair => [each.getAttribute('name'), each.getAttribute('value')]),
    ).filter((pairs) => pairs.length > 0);
  }
  const content =
    root.localName === 'FeatureCollection' ? 'featureMember > *, featureMembers > *, member > *' : '*';
  return root.querySelector(content) ? undefined : [];
}

/**
 * Features without a place, of a map service's answer in "text/xml". That names no form: a `Pellora` service has the
 * values as the texts of its attributes, others as members of them. Linked attributes become anchors; other values
 * stay as they are, so whoever shows them as markup cleans them.
 */
export function PelloraWmsGetFeatureInfoXmlToInternalTranslator(source: string): Feature[] {
  if (typeof source !== 'string') throw new InvalidArgument('Invalid source provided');
  if (source.trim() === '') return [];
  const root = parseXml(source, 'application/xml');
  if (root === undefined) throw new Error('InvalidResponse: The answer is not valid XML');
  throwIfException(root);
  const features = readAttributes(root);
  if (features === undefined) {
    throw new Error(`InvalidResponse: Feature information in the form of ${root.localName} cannot be read`);
  }
  return features.map((pairs) => new Feature(EmptyGeometry, Object.fromEntries(pairs)));
}
