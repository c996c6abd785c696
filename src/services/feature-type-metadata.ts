import { checkIfIsObject, checkIfIsObjectWithMethods, hasMethod, type PlainObject } from '../kernel/checks';
import { objectsMerger, ownMember } from '../kernel/objects';
import { TextAttributeMetadataModel } from '../model/attributes';
import type { JoinSourceModel } from '../model/composed-sources';
import type { ModelManager } from '../model/document/model-manager';
import {
  type FeatureTypeMetadataModel,
  ReadOnlyFeatureTypeMetadataModel,
} from '../model/feature-type-metadata';
import type { Serialisable } from '../model/kit';
import type { FeatureSourceModel } from '../model/source-kit';

interface FeatureTypeMetadataRecord extends PlainObject {
  readonly attributesMetadata: PlainObject;
  readonly crudPermissions?: PlainObject;
}

interface JoinModel {
  getLeftSource(): Promise<JoinSourceModel>;
  getRightSource(): Promise<JoinSourceModel>;
}

const noMetadata: FeatureTypeMetadataModel = new ReadOnlyFeatureTypeMetadataModel({});

const permissionNames = [
  'isCreatePermitted',
  'isAttributeUpdatePermitted',
  'isGeometryUpdatePermitted',
  'isDeletePermitted',
];

/** Later records win, member by member; something is permitted when every record that has permissions permits it. */
function mergeMetadata(records: readonly FeatureTypeMetadataRecord[]): FeatureTypeMetadataRecord {
  const permissions = records.flatMap(({ crudPermissions }) => (crudPermissions ? [crudPermissions] : []));
  return {
    attributesMetadata: records.map((record) => record.attributesMetadata).reduce(objectsMerger, {}),
    crudPermissions: Object.fromEntries(
      permissionNames.map((name) => [
        name,
        permissions.length > 0 && permissions.every((permission) => permission[name] === true),
      ]),
    ),
  };
}

/** Works out which attributes the features of a source have, and what may be done to them. */
export class FeatureTypeMetadataProvider {
  constructor(private readonly modelManager: Pick<ModelManager, 'getModel'>) {
    checkIfIsObjectWithMethods('modelManager', modelManager, ['getModel']);
  }

  /** Those of the first source count. */
  readonly getFeatureTypeMetadataForDataset = async (dataset: {
    getSources(): Promise<readonly FeatureSourceModel[]>;
  }): Promise<FeatureTypeMetadataModel> => {
    checkIfIsObjectWithMethods('dataset', dataset, ['getSources']);
    const [source] = await dataset.getSources();
    return this.getFeatureTypeMetadataForSource(source);
  };

  readonly getFeatureTypeMetadataForSource = async (
    source: FeatureSourceModel | undefined,
  ): Promise<FeatureTypeMetadataModel> => {
    checkIfIsObject('source', source);
    const type = await source.getType();
    if (type === 'join') return this.joinSides(source as unknown as JoinModel);
    if (type === 'query' && hasMethod(source, 'getSource')) {
      return this.getFeatureTypeMetadataForSource((await source.getSource()) as FeatureSourceModel);
    }
    return this.mergeLevels(source);
  };

  /** For features of which nothing else is known: each property is a text that is only read. */
  readonly getFeatureTypeMetadataForFeature = async (feature: {
    getProperties(): object;
  }): Promise<FeatureTypeMetadataModel> => {
    checkIfIsObjectWithMethods('feature', feature, ['getProperties']);
    const names = Object.keys(feature.getProperties());
    return new ReadOnlyFeatureTypeMetadataModel(
      Object.fromEntries(names.map((name) => [name, new TextAttributeMetadataModel(name)])),
    );
  };

  /** A source may read from another, and that from a third: what the outer ones say goes first. */
  private async mergeLevels(source: unknown): Promise<FeatureTypeMetadataModel> {
    const levels: unknown[] = [];
    for (let level = source; level !== undefined; ) {
      const metadata = hasMethod(level, 'getFeatureTypeMetadata') && (await level.getFeatureTypeMetadata());
      if (metadata) levels.unshift(metadata);
      level = hasMethod(level, 'getSource') ? await level.getSource() : undefined;
    }
    return levels.length === 0 ? noMetadata : this.createModel(mergeMetadata(await recordsOf(levels)));
  }

  /** The attributes of both sides under the names that the join gives them. */
  private async joinSides(join: JoinModel): Promise<FeatureTypeMetadataModel> {
    const sides = await Promise.all([join.getLeftSource(), join.getRightSource()]);
    const records = sides.map(async (side) => {
      const [record] = await recordsOf([await this.mergeLevels(await side.getSource())]);
      const aliases = await side.getAliases();
      const attributes = Object.entries(record!.attributesMetadata).map(([name, attribute]) => [
        ownMember(aliases, name) ?? name,
        attribute,
      ]);
      return { ...record, attributesMetadata: Object.fromEntries(attributes) as PlainObject };
    });
    return this.createModel(mergeMetadata(await Promise.all(records)));
  }

  private createModel(record: FeatureTypeMetadataRecord): Promise<FeatureTypeMetadataModel> {
    return this.modelManager.getModel('readWriteFeatureTypeMetadata', record);
  }
}

const recordsOf = (models: readonly unknown[]): Promise<FeatureTypeMetadataRecord[]> =>
  Promise.all(models.map((model) => (model as Serialisable).toAsset() as Promise<FeatureTypeMetadataRecord>));
