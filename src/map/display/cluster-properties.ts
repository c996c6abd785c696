import { checkIfIsBoolean, checkIfIsFiniteNumber, InvalidArgument, isAbsent } from '../../kernel/checks';
import { Factory, type FactoryPattern } from '../../kernel/factories';
import { findFsds } from '../../kernel/objects';
import { type KindRecord, kept } from '../../model/kit';
import type { LegendEntryImageStyle } from '../../model/legends/entry-styles';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import type { ServiceRecord as AnyServiceRecord } from '../../model/services/services';
import type { Dataset } from '../../model/sources/composed-sources';
import type { SourceRecord } from '../../model/sources/feature-sources';

/** A GeoPackage's service also tells which of its contents a layer shows. */
export type ServiceRecord = AnyServiceRecord & { readonly dataType?: string };

export interface Bounds {
  readonly lowerBound?: number | null;
  readonly upperBound?: number | null;
}

/** The record of the feature source that stands for a legend entry, and of the service that draws it. */
export interface LayerSource {
  readonly fsdAsset: SourceRecord;
  readonly serviceAsset: ServiceRecord | null;
}

/** What decides which legend entries one layer can show together. */
export interface ClusterProperties extends LayerSource {
  readonly isVisible: boolean;
  readonly opacity: number;
  /** As far as images and search results go: what draws features has the style from the legend entry. */
  readonly styleAsset: {
    readonly display: string;
    readonly image: Partial<KindRecord<typeof LegendEntryImageStyle>>;
  };
  readonly heightBoundsAsset: Bounds | undefined;
  readonly scaleBoundsEntriesAsset: { readonly entries?: readonly Bounds[] | null } | undefined;
}

/** What the rows below match: of a legend entry's record no more than what it shows. */
interface Stub {
  readonly legendEntryAsset: { readonly dataset: KindRecord<typeof Dataset> };
}

const firstSource = ({ legendEntryAsset }: Stub): SourceRecord => legendEntryAsset.dataset.sources[0]!;

function findLayerSource(stub: Stub): LayerSource {
  const fsdAsset = firstSource(stub);
  const [served] = findFsds(fsdAsset, ({ service }) => !isAbsent(service));
  return { fsdAsset, serviceAsset: served?.service ?? null };
}

const dataTypes: Readonly<Record<string, string>> = { dbTileLayer: 'tiles', dbFeatureType: 'features' };

/** One GeoPackage holds both tiles and features: its service tells by `dataType` which of them are meant. */
function findPackageSource(stub: Stub): LayerSource {
  const [fsdAsset] = findFsds(firstSource(stub), ({ service }) => service?.dbType === 'gpkg');
  if (fsdAsset?.service === undefined)
    throw new InvalidArgument('FSD must contains service with gpkg dbType');
  const dataType = dataTypes[fsdAsset.type];
  if (dataType === undefined) {
    throw new InvalidArgument('Only dbFeatureType and dbTileLayer fsd are supported');
  }
  return { fsdAsset, serviceAsset: { ...fsdAsset.service, dataType } };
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

  /** Entries never change, so each is read once. A whole record would take several times as long. */
  readonly create = kept(async (entry: LegendEntryModelBase): Promise<ClusterProperties> => {
    const [dataset, isVisible, opacity, style, heightBounds, scaleBoundsEntries] = await Promise.all([
      entry.getDataset(),
      entry.isVisible(),
      entry.getOpacity(),
      entry.getStyle(),
      entry.getHeightBounds(),
      entry.getScaleBoundsEntries(),
    ]);
    checkIfIsBoolean('asset.isVisible', isVisible);
    checkIfIsFiniteNumber('asset.opacity', opacity);
    const [datasetAsset, display, image, heightBoundsAsset, scaleBoundsEntriesAsset] = await Promise.all([
      dataset.toAsset(),
      style.getDisplay(),
      style.getImageStyle().then((imageStyle) => imageStyle.toAsset()),
      heightBounds.toAsset(),
      scaleBoundsEntries.toAsset(),
    ]);
    return {
      ...this.sources.create({ legendEntryAsset: { dataset: datasetAsset } }),
      // Search results come from many services: the first one's faults and delays are not those of all.
      ...(display === 'pins' && { serviceAsset: null }),
      isVisible,
      opacity,
      styleAsset: { display, image },
      heightBoundsAsset,
      scaleBoundsEntriesAsset,
    };
  });
}
