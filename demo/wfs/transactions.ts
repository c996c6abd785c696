/*
 * Applies transactions to the features and remembers the result in memory. Tables keeps a Table
 * for each type that was written to, and other types are read from their source. A transaction
 * works on a copy of that map: each operation takes the table its predecessor left, returns a new
 * one and adds to a common Outcome, and the copy takes over when all have succeeded. Either the
 * outcome or the refusal is then put into XML by describeOutcome.
 */
import { mediaKeys } from '../blobs/towns';
import { toShape } from '../map/shapes';
import { OgcError } from '../ogc';
import { escapeXml } from '../service';
import { type Feature, type FeatureType, geometryFieldName, propertiesAt, typeNamed } from './feature-types';
import { type FilterContext, type RequestContext, readFilter, readParts } from './filters';
import { declaration, type WfsVersion, wfsNamespaces } from './formats';
import { findAll, findOne, localName, type XmlElement } from './xml';

interface Table {
  readonly features: readonly Feature[];
  /** No key is given twice, not even that of a feature which is gone. */
  readonly lastKey: number;
}

/** The features of all types, as the transactions so far have left them. */
export class Tables {
  /**
   * A type without an entry is unchanged, so clearing the map brings back the original features.
   */
  #written = new Map<FeatureType, Table>();

  featuresOf(type: FeatureType): readonly Feature[] {
    return this.#written.get(type)?.features ?? type.read();
  }

  forget(): void {
    this.#written.clear();
  }

  /** Applies all operations of a transaction or, where one is refused, none. */
  transact(document: XmlElement, context: RequestContext): Outcome {
    // A shallow copy is enough as long as operations return new tables and never alter the one
    // they are given. An error on the way leaves the map of the service as it was.
    const written = new Map(this.#written);
    const outcome: Outcome = { inserted: [], updated: 0, deleted: 0 };
    for (const operation of document.children) {
      // Asking for own keys keeps inherited names such as toString from passing as actions.
      if (!Object.hasOwn(operations, operation.name)) throw refusal(`There is no action ${operation.name}`);
      // An Insert holds the new features as children, perhaps of several types, while an Update or
      // Delete is itself the subject and names its type in an attribute.
      for (const subject of operation.name === 'Insert' ? operation.children : [operation]) {
        const type = typeNamed(subject.attributes.typeName ?? subject.name);
        // Looks into the copy first, so an operation sees what earlier ones of the same
        // transaction did, such as a feature just inserted.
        const table = written.get(type) ?? tableOf(type);
        written.set(type, operations[operation.name]!(subject, table, { ...context, type }, outcome));
      }
    }
    this.#written = written;
    return outcome;
  }
}

/**
 * The last feature must have the highest key, or an insert could repeat one. An empty type starts
 * at 0, so its first feature gets 1. The function read is called apart from its object and must
 * not depend on this.
 */
const tableOf = ({ read }: FeatureType): Table => ({
  features: read(),
  lastKey: Number(read().at(-1)?.properties.id ?? 0),
});

type Context = RequestContext & FilterContext;

export interface Outcome {
  /** The ids of the new features. */
  readonly inserted: string[];
  /**
   * Raised by the operations while they run, and discarded with the whole outcome if a later one
   * is refused.
   */
  updated: number;
  deleted: number;
}

const refusal = (message: string) => new OgcError('InvalidValue', message);

/** A field and the element that holds its new value; without one the field is cleared. */
type Change = readonly [name: string, value: XmlElement | undefined];

function readPlace(value: XmlElement, { type, systemOf }: Context): Feature['parts'] {
  const [geometry] = value.children;
  const [member] = findAll(value, 'Point', 'LineString', 'Polygon');
  // A type of MultiPolygon asks for a Polygon somewhere inside the value, so a single polygon is
  // accepted as well as a collection of them. Just the first member found is compared.
  if (!geometry || member?.name !== type.geometryType.replace('Multi', '')) {
    throw refusal(`The ${geometryFieldName} of ${type.name} must be a ${type.geometryType}`);
  }
  // The reference system is read from the outermost geometry; where it names none, the default
  // applies.
  const system = systemOf(geometry.attributes.srsName);
  // Features are stored in degrees whatever system the client wrote in, so each pair is taken back
  // from the plane.
  const inDegrees = (points: ArrayLike<number>) =>
    Array.from({ length: points.length / 2 }, (_, i) =>
      system.plane.unproject(points[2 * i]!, points[2 * i + 1]!),
    );
  return readParts(geometry, system).map((part) =>
    part.map(({ points }) => toShape(inDegrees(points).flat())),
  );
}

function readValue(name: string, text: string, type: FeatureType): string | number {
  if (type.attributes[name]?.type !== 'number') return text;
  // Applies to fields of type number alone: -12 is taken, while 12.5 and an empty text are
  // refused.
  if (!/^-?\d+$/.test(text)) throw refusal(`The ${name} of ${type.name} must be a whole number`);
  return Number(text);
}

function withChanges(feature: Feature, changes: readonly Change[], context: Context): Feature {
  const { type, address } = context;
  const known = [...Object.keys(type.attributes), ...(type.hasMedia ? mediaKeys : [])];
  // Copied because fields are set and deleted below, and the feature of the old table must survive
  // a refusal.
  const properties = { ...propertiesAt(type, feature, address) };
  // Stays the same unless a change names the geometry; a change without a value leaves no parts,
  // and getFeature then passes the feature over.
  let { parts } = feature;
  // The keys are the service's own.
  for (const [name, value] of changes.filter(([each]) => each !== 'id')) {
    if (name === geometryFieldName) parts = value ? readPlace(value, context) : [];
    else if (!known.includes(name)) throw refusal(`The feature type ${type.name} has no property ${name}`);
    else if (value) properties[name] = readValue(name, value.text, type);
    else delete properties[name];
  }
  return { properties, parts, isWritten: true };
}

function readChange(property: XmlElement): Change {
  const reference = findOne(property, 'Name', 'ValueReference');
  const isRemoved = reference.attributes.action === 'remove';
  // A Property without a Value clears the field just as the action remove does. An empty Value is
  // still an element and sets an empty text. A reference such as world:name loses its prefix.
  return [localName(reference.text), isRemoved ? undefined : findAll(property, 'Value')[0]];
}

/** Without a filter, an action applies to every feature. */
function addressedBy({ children }: XmlElement, context: Context) {
  const filter = children.find(({ name }) => name === 'Filter');
  return filter ? readFilter(filter, context) : () => true;
}

type Operation = (subject: XmlElement, table: Table, context: Context, outcome: Outcome) => Table;

const operations: Readonly<Record<string, Operation>> = {
  Insert({ children }, { features, lastKey }, context, outcome) {
    const id = lastKey + 1;
    const stray = children.find(({ namespace }) => !namespace);
    if (stray) throw refusal(`The field ${stray.name} is in no namespace`);
    // Each child is both the name of a field and the element holding its value.
    const changes = children.map((child): Change => [child.name, child]);
    const feature = withChanges({ properties: { id }, parts: [], isWritten: true }, changes, context);
    outcome.inserted.push(`${context.type.name}.${id}`);
    return { features: [...features, feature], lastKey: id };
  },
  Update(update, table, context, outcome) {
    // Read before any feature is looked at, so a wrong filter is refused even where the table is
    // empty.
    const isAddressed = addressedBy(update, context);
    const changes = findAll(update, 'Property').map(readChange);
    const features = table.features.map((feature) => {
      if (!isAddressed(feature)) return feature;
      // Counts the features addressed, also those whose values stay the same.
      outcome.updated++;
      return withChanges(feature, changes, context);
    });
    return { ...table, features };
  },
  Delete(deletion, table, context, outcome) {
    const isAddressed = addressedBy(deletion, context);
    const features = table.features.filter((feature) => !isAddressed(feature));
    // With 10 features before and 7 after, 3 are added to what earlier deletions counted. The last
    // key is carried over unchanged.
    outcome.deleted += table.features.length - features.length;
    return { ...table, features };
  },
};

const idElements = {
  '1.1.0': (id: string) => `<ogc:FeatureId xmlns:ogc="http://www.opengis.net/ogc" fid="${id}"/>`,
  '2.0.0': (id: string) => `<fes:ResourceId xmlns:fes="http://www.opengis.net/fes/2.0" rid="${id}"/>`,
};

/** Version 1.1.0 has room in it for why the transaction was refused. */
export function describeOutcome(version: WfsVersion, outcome: Outcome | OgcError): string {
  // A refusal is written with zeros throughout, as nothing of the transaction was kept.
  const isRefused = outcome instanceof OgcError;
  const { inserted, updated, deleted } = isRefused ? { inserted: [], updated: 0, deleted: 0 } : outcome;
  const results = isRefused
    ? `<TransactionResults><Action locator="Transaction"><Message>${escapeXml(outcome.message)}</Message></Action></TransactionResults>`
    : '';
  const features = inserted.map((id) => `<Feature>${idElements[version](id)}</Feature>`).join('');
  return `${declaration}
<TransactionResponse xmlns="${wfsNamespaces[version]}" version="${version}">
  <TransactionSummary>
    <totalInserted>${inserted.length}</totalInserted><totalUpdated>${updated}</totalUpdated><totalDeleted>${deleted}</totalDeleted>
  </TransactionSummary>
  ${results}${features && `<InsertResults>${features}</InsertResults>`}
</TransactionResponse>
`;
}
