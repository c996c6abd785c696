import { checkIfIsObject, checkIfIsObjectWithMethods, type PlainObject } from '../kernel/checks';
import { objectsMerger, ownMember } from '../kernel/objects';
import { TextAttributeMetadataModel } from '../model/attributes/attributes';
import {
  type FeatureTypeMetadataModel,
  type FeatureTypeMetadataRecord,
  ReadOnlyFeatureTypeMetadataModel,
} from '../model/attributes/feature-type-metadata';
import type { ModelManager } from '../model/document/model-manager';
import type { KindModel } from '../model/kit';
import { JoinFsd, QueryFsd } from '../model/sources/composed-sources';
import type { FeatureSourceModel } from '../model/sources/source-kit';

const noMetadata: FeatureTypeMetadataModel = new ReadOnlyFeatureTypeMetadataModel({});

const permissionNames = [
  'isCreatePermitted',
  'isAttributeUpdatePermitted',
  'isGeometryUpdatePermitted',
  'isDeletePermitted',
] as const;

/** Later records win, member by member; something is permitted when every record that has permissions permits it. */
function mergeMetadata(records: readonly FeatureTypeMetadataRecord[]): PlainObject {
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
    if (JoinFsd.is(source)) return this.joinSides(source);
    if (QueryFsd.is(source)) return this.getFeatureTypeMetadataForSource(await source.getSource());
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
  private async mergeLevels(source: FeatureSourceModel): Promise<FeatureTypeMetadataModel> {
    const levels: FeatureTypeMetadataRecord[] = [];
    for (let level: FeatureSourceModel | undefined = source; level; level = await level.getSource?.()) {
      const metadata = await level.getFeatureTypeMetadata?.();
      if (metadata) levels.unshift(await metadata.toAsset());
    }
    return levels.length === 0 ? noMetadata : this.createModel(mergeMetadata(levels));
  }

  /** The attributes of both sides under the names that the join gives them. */
  private async joinSides(join: KindModel<typeof JoinFsd>): Promise<FeatureTypeMetadataModel> {
    const sides = await Promise.all([join.getLeftSource(), join.getRightSource()]);
    const records = sides.map(async (side) => {
      const record = await (await this.mergeLevels(await side.getSource())).toAsset();
      const aliases = await side.getAliases();
      const attributes = Object.entries(record.attributesMetadata).map(([name, attribute]) => [
        ownMember(aliases, name) ?? name,
        attribute,
      ]);
      return { ...record, attributesMetadata: Object.fromEntries(attributes) };
    });
    return this.createModel(mergeMetadata(await Promise.all(records)));
  }

  private createModel(record: PlainObject): Promise<FeatureTypeMetadataModel> {
    return this.modelManager.getModel('readWriteFeatureTypeMetadata', record);
  }
}
