import type { Properties } from '../../geo';
import { checkIfIsNonEmptyString, checkThat, isObject } from '../../kernel/checks';
import { rowOf } from '../../kernel/factories';
import { childrenOf, escapeXml, parseXml, throwIfException, throwIfExceptionReport } from '../../kernel/xml';
import type { FilterAsset, GeometryRecord } from '../../model/filters/filter-tree';
import { encodeFilter, filterDeclarationOf } from '../filters/filter-encoding';
import { createGmlWriter, type GmlWriter } from '../filters/gml-writing';
import { checkName, element } from '../filters/xml-writing';
import { bindingOf, type FeatureTypeNaming, qualifiedName, schemaOf, wfsNamespaceOf } from './wfs-requests';

/** The documents that write to a WFS, and what it answers to them. Coordinates are written as they stand. */

export interface NewFeature {
  /** Texts, numbers, truth values and nulls. */
  readonly properties: Properties;
  readonly geometry?: GeometryRecord | undefined;
}

export type Operation =
  | ({ readonly kind: 'insert' } & NewFeature)
  | ({ readonly kind: 'update'; readonly filter: FilterAsset } & NewFeature)
  | { readonly kind: 'delete'; readonly filter: FilterAsset };

function textOf(value: unknown): string {
  checkThat(!isObject(value), 'a value must be a text, a number, a truth value or null');
  return escapeXml(String(value ?? '').trim());
}

/** What differs between the versions of WFS. */
const dialects = {
  '1.1.0': {
    nameElement: 'wfs:Name',
    clearing: undefined,
    replacing: undefined,
    id: { element: 'FeatureId', attribute: 'fid' },
  },
  '2.0.0': {
    nameElement: 'wfs:ValueReference',
    clearing: 'remove',
    replacing: 'replace',
    id: { element: 'ResourceId', attribute: 'rid' },
  },
};

interface Context extends FeatureTypeNaming {
  readonly version: string;
  readonly gml: GmlWriter;
}

function named(name: string, content: string): string {
  checkName(name);
  return element(name, {}, content);
}

function writeInsert({ properties, geometry }: NewFeature, context: Context): string {
  const { typeName, geometryFieldName, gml } = context;
  checkName(typeName);
  const fields = Object.entries(properties)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => named(name, textOf(value)));
  if (geometry && geometryFieldName) fields.push(named(geometryFieldName, gml.writeGeometry(geometry)));
  // The fields have no prefix, and belong to the namespace of their type all the same.
  const bindings = { ...bindingOf(context), xmlns: context.namespace };
  return element('wfs:Insert', {}, element(qualifiedName(context), bindings, ...fields));
}

function writeChanges({ properties, geometry }: NewFeature, { version, geometryFieldName, gml }: Context) {
  const { nameElement, clearing, replacing } = rowOf(dialects, version);
  const change = (name: string, action: string | undefined, value = '') =>
    element('wfs:Property', {}, element(nameElement, { action }, escapeXml(name)), value);
  const changes = Object.entries(properties).map(([name, value]) => {
    const text = textOf(value);
    // An empty value is no null: servers refuse it for a number, and store "", "{}" or false for others.
    const isCleared = value === null || (clearing && text === '');
    return isCleared ? change(name, clearing) : change(name, replacing, element('wfs:Value', {}, text));
  });
  if (geometry && geometryFieldName) {
    changes.push(change(geometryFieldName, undefined, element('wfs:Value', {}, gml.writeGeometry(geometry))));
  }
  return changes.join('');
}

function writeOperation(operation: Operation, context: Context): string {
  if (operation.kind === 'insert') return writeInsert(operation, context);
  // Without one, a service changes or deletes every feature of the type.
  checkThat(isObject(operation.filter), 'filter must be an object');
  const { version: fesVersion, geometryFieldName, gml } = context;
  const isUpdate = operation.kind === 'update';
  return element(
    isUpdate ? 'wfs:Update' : 'wfs:Delete',
    { typeName: qualifiedName(context), ...bindingOf(context) },
    isUpdate ? writeChanges(operation, context) : '',
    encodeFilter(operation.filter, { fesVersion, geometryFieldName }, gml),
  );
}

/** Values go without the blanks around them. A filter's literals keep theirs, or it might find another feature. */
export function transactionDocument(
  version: string,
  naming: FeatureTypeNaming,
  operations: readonly Operation[],
): string {
  const context = { ...naming, version, gml: createGmlWriter(naming.gmlVersion) };
  const attributes = {
    service: 'WFS',
    'xmlns:wfs': wfsNamespaceOf(version),
    ...filterDeclarationOf(version),
    ...schemaOf(version),
    version,
  };
  return element('wfs:Transaction', attributes, ...operations.map((each) => writeOperation(each, context)));
}

export interface TransactionResult {
  /** The totals are the answer's own texts; it may leave any out. */
  readonly totalInserted: string | undefined;
  readonly totalUpdated: string | undefined;
  readonly totalDeleted: string | undefined;
  readonly insertResults: readonly { readonly handle: string | undefined; readonly featureId: string }[];
}

/** The elements at the end of a path of local names. */
const elementsAt = (root: Element, ...path: string[]): Element[] =>
  path.reduce(
    (parents, name) =>
      parents.flatMap((parent) => [...childrenOf(parent)].filter((each) => each.localName === name)),
    [root],
  );

/** Services make their ids of the type's name and the key: "roads.17", or "roads__17". */
function keyOf(id: string, typeName: string): string {
  const separators = ['.', '__'];
  // A key may hold a separator itself, and its last piece be the key of another feature.
  const start = separators.map((each) => typeName + each).find((each) => id.startsWith(each));
  if (start !== undefined) return id.slice(start.length);
  const separator = separators.find((each) => id.includes(each));
  if (separator === undefined) throw new Error('InvalidState: Invalid fid format');
  return id.slice(id.lastIndexOf(separator) + separator.length);
}

/** Fails with the service's own words where it refuses anything, whatever it counts as done beside that. */
export function readTransactionAnswer(version: string, answer: unknown, typeName: string): TransactionResult {
  const { id } = rowOf(dialects, version);
  checkIfIsNonEmptyString('response', answer);
  throwIfExceptionReport(answer);
  const root = parseXml(answer.trimStart());
  if (root === undefined) throw new Error('InvalidResponse: The answer to a transaction is no XML');
  throwIfException(root);
  const textsAt = (...path: string[]) =>
    elementsAt(root, ...path).flatMap(({ textContent }) => textContent?.trim() || []);
  const refusals = textsAt('TransactionResults', 'Action', 'Message');
  if (refusals.length > 0) throw new Error(refusals.join('\n'));
  if (elementsAt(root, 'TransactionSummary').length === 0) {
    throw new Error('InvalidResponse: The answer to a transaction has no TransactionSummary');
  }

  const total = (name: string): string | undefined => textsAt('TransactionSummary', name)[0];
  const totalInserted = total('totalInserted');
  // Some services list a feature "none" when they have inserted nothing.
  const inserted = Number(totalInserted) > 0 ? elementsAt(root, 'InsertResults', 'Feature') : [];
  return {
    totalInserted,
    totalUpdated: total('totalUpdated'),
    totalDeleted: total('totalDeleted'),
    insertResults: inserted.map((feature) => ({
      handle: feature.getAttribute('handle') ?? undefined,
      featureId: keyOf(elementsAt(feature, id.element)[0]?.getAttribute(id.attribute) ?? '', typeName),
    })),
  };
}
