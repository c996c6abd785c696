/*
 * Builds the GetMap address of a small picture for a dataset, and finds the local file behind the
 * first entry of the legend. Both ways take the first source of a dataset and pass it through
 * `WmsQuobeLayerFsd.expect` before they read from it. For a thumbnail, the layer's footprint is
 * then cut to the proportions of the frame and joined with the service's address and the layer's
 * name.
 */
import type { LegendEntryModelBase } from '../model/legends/legends';
import type { DatasetModelBase } from '../model/sources/composed-sources';
import { WmsQuobeLayerFsd } from '../model/sources/raster-sources';
import type { Footprint, WmsQuobeCapabilitiesDetector } from '../services';

/** Pictures of the device that an image web server shows as layers. */

const width = 223;
const height = 144;
const crs = 'CRS:1';

/** The part of the box, from its middle, that has the thumbnail's proportions. */
function fillFrame({ minx, miny, maxx, maxy }: Footprint['bbox']): readonly number[] {
  const boxWidth = maxx - minx;
  const boxHeight = maxy - miny;
  // The smaller ratio wins, so that the frame stays within the box on both axes. A box of 2230 by
  // 2000 has the ratios 10 and 13.9: the scale is 10, a height of 1440 is kept, and 280 goes from
  // each end.
  const scale = Math.min(boxWidth / width, boxHeight / height);
  const isHigher = boxHeight / height > scale;
  const isWider = boxWidth / width > scale;
  const cutX = isWider ? (boxWidth - width * scale) / 2 : 0;
  const cutY = isHigher ? (boxHeight - height * scale) / 2 : 0;
  return [minx + cutX, miny + cutY, maxx - cutX, maxy - cutY];
}

/**
 * Slashes and colons stay legible, while characters that would split the query, such as `&`,
 * remain escaped.
 */
const readable = (text: string): string =>
  encodeURIComponent(text).replaceAll('%2F', '/').replaceAll('%3A', ':');

export class StowbinHelper {
  constructor(
    private readonly wmsQuobeCapabilitiesDetector: Pick<WmsQuobeCapabilitiesDetector, 'getLayerFootprint'>,
  ) {}

  /** Where a small picture of the dataset's first layer is found. */
  readonly getThumbnailUrl = async (dataset: Pick<DatasetModelBase, 'getSources'>): Promise<string> => {
    const [source] = await dataset.getSources();
    const layer = WmsQuobeLayerFsd.expect(source);
    const [layerName, service] = await Promise.all([layer.getLayerName(), layer.getService()]);
    const url = await service.getUrl();
    // The footprint is asked for in the CRS that the address names, because the server reads BBOX
    // in that CRS.
    const footprint = await this.wmsQuobeCapabilitiesDetector.getLayerFootprint(layer, crs);
    const layers = readable(layerName ?? '');
    const box = fillFrame(footprint!.bbox).join(',');
    return `${url}?SERVICE=WMS&VERSION=1.3.0&REQUEST=GetMap&FORMAT=image%2Fjpeg&TRANSPARENT=true&LAYERS=${layers}&WIDTH=${width}&HEIGHT=${height}&CRS=${crs}&STYLES=&BBOX=${box}`;
  };
}

interface LegendHandle {
  getFlattenedLegendEntries(): Promise<readonly LegendEntryModelBase[]>;
}

/** Finds the picture that was opened last: it is the first entry of the legend. */
export class ActiveLoadedImagePicker {
  constructor(private readonly activeLegendHandle: LegendHandle) {}

  readonly getActiveLoadedImage = async (): Promise<LegendEntryModelBase> => {
    const [entry] = await this.activeLegendHandle.getFlattenedLegendEntries();
    // An empty list leaves `entry` undefined. The rejection also reaches callers of
    // `getActiveLoadedImagePath`, which awaits this method first.
    if (entry === undefined) throw new Error('InvalidState: Empty legend');
    return entry;
  };

  readonly getActiveLoadedImagePath = async (): Promise<string | undefined> => {
    const dataset = await (await this.getActiveLoadedImage()).getDataset();
    const [source] = await dataset.getSources();
    return (await WmsQuobeLayerFsd.expect(source).getLocalFileInfo()).getFullName();
  };
}
