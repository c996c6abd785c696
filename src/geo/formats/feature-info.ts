import { InvalidArgument, isAbsent } from '../../kernel/checks';
import { Feature } from '../feature';
import { EmptyGeometry } from '../geometry';
import { parseXml, throwIfException } from './xml';

interface QaptEntry {
  /** Records of two members each: the attribute's name, then its value. */
  readonly Attributes?: readonly Record<string, unknown>[] | null;
}
export interface QaptItem {
  readonly Features?: readonly QaptEntry[] | null;
}

/** Features without a place, of the parsed answer of a `Qapt` service. */
export function QaptFeatureInfoResponseToInternalTranslator(
  qaptFeatureInfoResponse: readonly QaptItem[] | Readonly<Record<string, QaptItem>>,
): Feature[] {
  if (isAbsent(qaptFeatureInfoResponse)) {
    throw new InvalidArgument('qaptFeatureInfoResponse is undefined');
  }
  return Object.values(qaptFeatureInfoResponse)
    .flatMap((item) => item?.Features ?? [])
    .map(({ Attributes }) => {
      const pairs = (Attributes ?? []).map((attribute) => Object.values(attribute) as [string, unknown]);
      return new Feature(EmptyGeometry, Object.fromEntries(pairs));
    });
}

const entities: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (character) => entities[character]!);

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
  const escaped = escapeHtml(text);
  return isHarmlessAddress(text) ? `<a href="${escaped}" target="_blank">${escaped}</a>` : escaped;
}

/**
 * Features without a place, of the answer of a `Pellora` map service. Linked attributes become anchors; other
 * values stay as they are, so whoever shows them as markup cleans them.
 */
export function PelloraWmsGetFeatureInfoXmlToInternalTranslator(source: string): Feature[] {
  if (typeof source !== 'string') throw new InvalidArgument('Invalid source provided');
  const root = parseXml(source, 'application/xml');
  if (root === undefined) return [];
  throwIfException(root);
  return Array.from(root.getElementsByTagNameNS('*', 'featureMember'), (member) => {
    const attributes = Array.from(member.getElementsByTagNameNS('*', 'Attribute'));
    const pairs = attributes.map((attribute) => [attribute.getAttribute('Name'), attributeValue(attribute)]);
    return new Feature(EmptyGeometry, Object.fromEntries(pairs));
  });
}
