import {
  checkIfIsBoolean,
  checkIfIsFiniteNumber,
  checkIfIsPlainObject,
  InvalidArgument,
  isAbsent,
  type PlainObject,
} from '../kernel/checks';
import { Factory, type FactoryPattern } from '../kernel/factories';
import { findFsds } from '../kernel/objects';
import { kept } from '../model/kit';
import type { LegendEntryModelBase } from '../model/legends';

export type ServiceRecord = PlainObject & {
  readonly id?: string;
  readonly type: string;
  readonly url?: string;
};

export interface Bounds {
  readonly lowerBound?: number | null;
  readonly upperBound?: number | null;
}

/** The record of the feature source that stands for a legend entry, and of the service that draws it. */
export interface LayerSource {
  readonly fsdAsset: PlainObject;
  readonly serviceAsset: ServiceRecord | null;
}

/** What decides which legend entries one layer can show together. */
export interface ClusterProperties extends LayerSource {
  readonly isVisible: boolean;
  readonly opacity: number;
  readonly styleAsset: PlainObject;
  readonly heightBoundsAsset: Bounds | undefined;
  readonly scaleBoundsEntriesAsset: { readonly entries?: readonly Bounds[] | null } | undefined;
}

interface Stub {
  readonly legendEntryAsset: PlainObject;
}

const firstSource = ({ legendEntryAsset }: Stub): PlainObject =>
  (legendEntryAsset.dataset as { sources: PlainObject[] }).sources[0]!;

function findLayerSource(stub: Stub): LayerSource {
  const fsdAsset = firstSource(stub);
  const [served] = findFsds(fsdAsset, ({ service }) => !isAbsent(service));
  return { fsdAsset, serviceAsset: (served?.service as ServiceRecord | undefined) ?? null };
}

const dataTypes: Readonly<Record<string, string>> = { dbTileLayer: 'tiles', dbFeatureType: 'features' };

/** One GeoPackage holds both tiles and features: its service tells by `dataType` which of them are meant. */
function findPackageSource(stub: Stub): LayerSource {
  const [fsdAsset] = findFsds(
    firstSource(stub),
    ({ service }) => (service as PlainObject | undefined)?.dbType === 'gpkg',
  );
  if (fsdAsset === undefined) throw new InvalidArgument('FSD must contains service with gpkg dbType');
  const dataType = dataTypes[fsdAsset.type as string];
  if (dataType === undefined) {
    throw new InvalidArgument('Only dbFeatureType and dbTileLayer fsd are supported');
  }
  return { fsdAsset, serviceAsset: { ...(fsdAsset.service as ServiceRecord), dataType } };
}

/** How the source of an entry is found, by the entry's record; rows of others stand ahead. */
const layerSourceRows: readonly FactoryPattern<LayerSource>[] = [
  {
    pattern: [{ legendEntryAsset: { dataset: { sources: [{ service: { type: 'db', dbType: 'gpkg' } }] } } }],
    creator: findPackageSource,
  },
  { creator: findLayerSource },
];

export class ClusterPropertiesFactory {
  private readonly sources: Factory<LayerSource>;

  constructor(extendedClusteringPreprocessorsFactoryPatterns: readonly FactoryPattern<LayerSource>[] = []) {
    this.sources = new Factory([...extendedClusteringPreprocessorsFactoryPatterns, ...layerSourceRows]);
  }

  /** Entries never change, so each is read once. */
  readonly create = kept(async (entry: LegendEntryModelBase): Promise<ClusterProperties> => {
    const legendEntryAsset = await entry.toAsset();
    const { visible, opacity, style, heightBounds, scaleBoundsEntries } = legendEntryAsset;
    checkIfIsBoolean('asset.isVisible', visible);
    checkIfIsFiniteNumber('asset.opacity', opacity);
    checkIfIsPlainObject('asset.styleAsset', style);
    return {
      ...this.sources.create({ legendEntryAsset }),
      isVisible: visible,
      opacity,
      styleAsset: style,
      heightBoundsAsset: heightBounds as ClusterProperties['heightBoundsAsset'],
      scaleBoundsEntriesAsset: scaleBoundsEntries as ClusterProperties['scaleBoundsEntriesAsset'],
    };
  });
}
