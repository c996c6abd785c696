/*
 * Answers names and coordinate system support from the capabilities of three kinds of services,
 * read through the inherited getServiceMetadata. Map services are searched as a tree of layers,
 * published maps by legend and item, and feature services by the qualified name of a feature type.
 * Some lookups throw when nothing is found and others return undefined or false, a difference that
 * matters to a dispatcher, which moves on to its next detector after an error.
 */
import { type CrsBase, crsCodeOf } from '../../geo';
import { InvalidArgument, isAbsent, isObject } from '../../kernel/checks';
import { findFsds } from '../../kernel/objects';
import type { QaptServiceModel, WfsServiceModel, WmsServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';
import {
  checkAreValid,
  type FeatureTypeRecord,
  type LayerRecord,
  MetadataCapabilitiesDetector,
} from './capabilities';

type Crs = Pick<CrsBase, 'getCode'>;

function titleOf(layer: LayerRecord | undefined): string {
  // Covers both a layer that was not found and one that has no title.
  if (isAbsent(layer?.title)) throw new Error('Cannot find provided layer name in capabilities');
  return layer.title;
}

/** The first layer of that name, the layers above it behind it; nothing when there is none. */
function findWithParents(layer: LayerRecord | null | undefined, name: unknown): readonly LayerRecord[] {
  if (isAbsent(layer)) return [];
  // A layer is tested before its children, so the outermost match on a branch wins and its
  // descendants are not searched.
  if (layer.name === name) return [layer];
  for (const child of layer.layers ?? []) {
    const found = findWithParents(child, name);
    // The parent is appended on the way back up. For 'lakes' inside 'water' inside 'root' the
    // result is lakes, water, root.
    if (found.length > 0) return [...found, layer];
  }
  return [];
}

export class WmsCapabilitiesDetector extends MetadataCapabilitiesDetector {
  /** A layer supports what it or any layer above it lists. */
  override async verifyIfLayerSupportsCrs(
    serviceModel: WmsServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Crs,
  ): Promise<boolean> {
    checkAreValid({
      serviceModel: isObject(serviceModel),
      layerName: typeof fsdAsset?.layerName === 'string',
      crs: isObject(crs),
    });
    // Comes before the metadata are read, so services with this setting need no capabilities.
    if (await serviceModel.getOmitCrsDetection()) return true;
    const { rootLayer } = await this.getServiceMetadata(serviceModel);
    const code = crs.getCode();
    // If the root lists 'EPSG:3857' and the layer 'EPSG:4326', both are supported. An unknown
    // layer gives an empty chain and thus false, not an error.
    return findWithParents(rootLayer, fsdAsset.layerName).some((layer) => layer.crs?.includes(code));
  }

  override async getName(serviceModel: WmsServiceModel, fsdAsset: Partial<SourceRecord>): Promise<string> {
    checkAreValid({ serviceModel: isObject(serviceModel) });
    const { rootLayer } = await this.getServiceMetadata(serviceModel);
    // The first element is the layer itself; for an empty chain it is undefined, and titleOf
    // throws.
    return titleOf(findWithParents(rootLayer, fsdAsset.layerName)[0]);
  }
}

/** Published maps list their legends as layers, and the items of a legend as the layers of these, by number. */
export class QaptCapabilitiesDetector extends MetadataCapabilitiesDetector {
  override async verifyIfLayerSupportsCrs(
    serviceModel: QaptServiceModel,
    _fsdAsset: Partial<SourceRecord>,
    crs: Crs,
  ): Promise<boolean> {
    checkAreValid({ serviceModel: isObject(serviceModel), crs: isObject(crs) });
    const { rootLayer } = await this.getServiceMetadata(serviceModel);
    // Only the root's list counts here, so the asset is not needed.
    return rootLayer?.crs?.includes(crs.getCode()) ?? false;
  }

  override async getName(serviceModel: QaptServiceModel, fsdAsset: Partial<SourceRecord>): Promise<string> {
    checkAreValid({ serviceModel: isObject(serviceModel), params: isObject(fsdAsset) });
    const { rootLayer } = await this.getServiceMetadata(serviceModel);
    // Only the first legend entry decides the name.
    const [entry] = fsdAsset.legendEntries ?? [];
    const items = (rootLayer?.layers ?? [])
      .filter(({ name }) => name === String(entry?.LegendId))
      .flatMap(({ layers }) => layers ?? []);
    return titleOf(items.find(({ name }) => name === String(entry?.Id)));
  }
}

export interface TypeName {
  readonly localName?: string;
  readonly namespace?: string | undefined;
}

/** Services differ in how they write namespaces, so the local name is enough where no namespace matches. */
export function findFeatureTypeByTypeName(
  featureTypes: readonly FeatureTypeRecord[] | undefined,
  typeName: TypeName | undefined,
): FeatureTypeRecord | undefined {
  const namesakes = typeName && featureTypes?.filter(({ name }) => name?.localName === typeName.localName);
  // With 'roads' in namespaces 'u1' and 'u2', asking for 'u2' finds the second, and asking for
  // 'u3' falls back to the first. No typeName, or no namesake, gives undefined.
  return namesakes?.find(({ name }) => name?.namespace === typeName?.namespace) ?? namesakes?.[0];
}

/** As the service writes them, its default first. */
export const crsNamesOf = ({ defaultCrs, otherCrses }: FeatureTypeRecord): string[] => [
  ...(defaultCrs ? [defaultCrs] : []),
  ...(otherCrses ?? []).flat(),
];

export const checkIfFeatureTypeSupportsCrs = (featureType: FeatureTypeRecord, crsCode: string): boolean =>
  crsNamesOf(featureType).some((name) => name === crsCode || crsCodeOf(name) === crsCode);

export class WfsCapabilitiesDetector extends MetadataCapabilitiesDetector {
  override async verifyIfLayerSupportsCrs(
    serviceModel: WfsServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Crs,
  ): Promise<boolean> {
    if (isAbsent(serviceModel)) throw new InvalidArgument('serviceModel cannot be null');
    // When detection is omitted, the check on the right does not run, nor do its checks of the
    // asset and the system.
    return (
      (await serviceModel.getOmitCrsDetection()) ||
      this.verifyIfLayerReallySupportsCrs(serviceModel, fsdAsset, crs)
    );
  }

  /** Also for services that are trusted to transform whatever is asked of them. */
  async verifyIfLayerReallySupportsCrs(
    serviceModel: WfsServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Crs,
  ): Promise<boolean> {
    // The dispatching detector finds this method by its name, so renaming it here alone would make
    // the dispatcher pass over this detector with no more than a debug message.
    checkAreValid({ fsdAsset: !isAbsent(fsdAsset) });
    if (isAbsent(serviceModel)) throw new InvalidArgument('serviceModel cannot be null');
    checkAreValid({ crs: isObject(crs) });
    const { featureTypes } = await this.getServiceMetadata(serviceModel);
    const sources = findFsds(fsdAsset, ({ type }) => type === 'wfsFeatureType');
    // An asset with none or with several such sources is ambiguous and is refused rather than
    // answered with false.
    if (sources.length !== 1) throw new Error('There must be exactly one fsd of type wfsFeatureType');
    const typeName = sources[0]?.typeName;
    checkAreValid({ layerName: typeof typeName?.localName === 'string' });
    // An unknown feature type throws, whereas a known one without the system gives false.
    const featureType = findFeatureTypeByTypeName(featureTypes, typeName);
    if (featureType === undefined) throw new Error(`The service has no feature type ${typeName?.localName}`);
    return checkIfFeatureTypeSupportsCrs(featureType, crs.getCode());
  }

  override async getName(
    serviceModel: WfsServiceModel,
    fsdAsset: Partial<SourceRecord>,
  ): Promise<string | undefined> {
    const { featureTypes } = await this.getServiceMetadata(serviceModel);
    // Undefined when no feature type matches or the match has no title.
    return findFeatureTypeByTypeName(featureTypes, fsdAsset.typeName)?.title;
  }
}
