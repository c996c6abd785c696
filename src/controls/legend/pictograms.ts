import type { LegendEntryModelBase } from '../../model/legends/legends';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import type { MetadataSource } from '../../services';

export interface LegendPictogramProvider {
  /** The address or the data of the layer's small picture. Fails where a service has no stored metadata. */
  getPictogram(entry: LegendEntryModelBase): Promise<string>;
}

type StoredMetadata = Pick<MetadataSource, 'getServiceMetadata'>;

export interface PictogramInputs {
  readonly wmsLocalCapabilitiesDetector: StoredMetadata;
  readonly wmtsLocalCapabilitiesDetector: StoredMetadata;
}

/** The shipped picture for each type of source. */
const pictures = new Map<string | undefined, string>([
  ['wmsLayer', 'resources/wmsLayerPictogram.svg'],
  ['wmtsLayer', 'resources/wmtsLayerPictogram.svg'],
  ['qaptLayer', 'resources/qaptLayerPictogram.svg'],
  ['slippyMapLayer', 'resources/osmLayerPictogram.svg'],
  ['bingMapsLayer', 'resources/bingLayerPictogram.svg'],
  ['hereLayer', 'resources/hereLayerPictogram.svg'],
  ['wfsFeatureType', 'resources/vectorPictogram.svg'],
]);
const defaultPicture = 'resources/defaultPictogram.svg';

/** Takes the service's legend graphic, else the entry's own icon, else the shipped picture of the layer's kind. */
export function createLegendPictogramProvider(detectors: PictogramInputs): LegendPictogramProvider {
  const metadataByType = new Map<string | undefined, StoredMetadata>([
    ['wmsLayer', detectors.wmsLocalCapabilitiesDetector],
    ['wmtsLayer', detectors.wmtsLocalCapabilitiesDetector],
  ]);
  return {
    getPictogram: async (entry) => {
      const [source] = await (await entry.getDataset()).getSources();
      const type = await source?.getType();
      const metadata = metadataByType.get(type);
      return (
        (source && metadata && (await findLegendGraphic(source, metadata))) ||
        (await (await (await entry.getPictogramStyle()).getIcon()).getImage()) ||
        (pictures.get(type) ?? defaultPicture)
      );
    },
  };
}

/** Only layers directly below the service's root are looked at. */
async function findLegendGraphic(
  source: FeatureSourceModel,
  stored: StoredMetadata,
): Promise<string | undefined> {
  const [service, layerName] = await Promise.all([source.getService?.(), source.getLayerName?.()]);
  if (service === undefined) return undefined;
  const { rootLayer } = await stored.getServiceMetadata(service);
  const layer = rootLayer?.layers?.find(({ name }) => name === layerName);
  return layer?.style?.legendUrl?.onlineResource;
}
