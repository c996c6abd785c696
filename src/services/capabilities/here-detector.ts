/*
 * Answers from a fixed list of map options, so no request is sent and the service passed in is
 * ignored. The layer's name is the sole input from an asset: it serves as the title and also tells
 * whether the map is dark.
 */
import type { CrsBase } from '../../geo';
import type { ServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';
import { CapabilitiesDetectorBase, type ServiceMetadata } from './capabilities';

/**
 * The trim is needed because the multi-line texts begin and end with white space, which would
 * otherwise yield empty words at both ends.
 */
const words = (text: string): readonly string[] => text.trim().split(/\s+/);

const hereMetadata = {
  baseMaps: words('base aerial traffic pano'),
  schemas: words(`
    normal.day normal.day.grey normal.day.transit normal.day.custom normal.night normal.night.grey
    terrain.day satellite.day hybrid.day hybrid.grey.day pedestrian.day pedestrian.night carnav.day.grey
    reduced.day reduced.night normal.traffic.day normal.day.mobile normal.day.grey.mobile
    normal.day.transit.mobile normal.night.mobile normal.night.grey.mobile terrain.day.mobile
    hybrid.day.mobile pedestrian.day.mobile pedestrian.night.mobile normal.traffic.night
  `),
  languages: words(
    'ARA CHI CHT DUT ENG FRE GER GLE GRE HEB HIN IND ITA PER POL POR RUS SIN SPA THA TUR UKR URD VIE',
  ),
  tiles: words(`
    maptile basetile xbasetile alabeltile blinetile labeltile linetile streettile lltile trucktile
    truckonlytile rctile rconlytile rcdistonlytile traffictile flowbasetile flowlabeltile flowtile
  `),
};

/** All services of this provider offer the same, in Web Mercator alone. */
export class HereCapabilitiesDetector extends CapabilitiesDetectorBase {
  override async getServiceMetadata(): Promise<ServiceMetadata & typeof hereMetadata> {
    return hereMetadata;
  }

  override async verifyIfLayerSupportsCrs(
    _serviceModel: ServiceModel,
    _fsdAsset: Partial<SourceRecord>,
    crs: Pick<CrsBase, 'getCode'>,
  ): Promise<boolean> {
    // Compares the exact code, so another code for the same projection is refused.
    return crs.getCode() === 'EPSG:3857';
  }

  override async getName(
    _serviceModel: ServiceModel,
    { layerName }: Partial<SourceRecord>,
  ): Promise<string | undefined> {
    // Turns null into undefined, so that a missing name has one form.
    return layerName ?? undefined;
  }

  verifyIfLayerIsInDarkMode({ layerName }: Partial<SourceRecord>): boolean {
    // Looks for the part '.night' anywhere: 'normal.night.grey' is dark, 'normal.day.grey' is not.
    // A missing name counts as not dark.
    return typeof layerName === 'string' && layerName.includes('.night');
  }
}
