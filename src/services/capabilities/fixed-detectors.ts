/*
 * Answers from constants and from the layer's own asset, without asking a server for its
 * capabilities. Each instance is given a function that makes the name and, optionally, the
 * endpoint metadata; the methods check their arguments and then return these. The table at the end
 * holds one shared instance for each service type, built when the module loads.
 */
import type { CrsBase } from '../../geo';
import { isAbsent } from '../../kernel/checks';
import type { ServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';
import {
  CapabilitiesDetectorBase,
  checkAreObjects,
  type EndpointMetadata,
  type ServiceMetadata,
} from './capabilities';

/**
 * The asset comes first, so a function that needs nothing from the service can leave out the
 * second parameter.
 */
type NameOf = (fsdAsset: Partial<SourceRecord>, serviceModel: ServiceModel) => string | Promise<string>;

/** Services of some kinds need not be asked: they show every layer in every coordinate system. */
export class FixedCapabilitiesDetector extends CapabilitiesDetectorBase {
  constructor(
    private readonly nameOf: NameOf,
    private readonly endpointMetadata: EndpointMetadata = {},
  ) {
    super();
  }

  override async getServiceMetadata(serviceModel: ServiceModel): Promise<ServiceMetadata> {
    checkAreObjects({ serviceModel });
    return {};
  }

  override async getEndpointMetadata(serviceModel: ServiceModel): Promise<EndpointMetadata> {
    checkAreObjects({ serviceModel });
    // Callers get the same object every time, so changing it would change later answers too.
    return this.endpointMetadata;
  }

  override async verifyIfLayerSupportsCrs(
    serviceModel: ServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Pick<CrsBase, 'getCode'>,
  ): Promise<boolean> {
    checkAreObjects({ serviceModel, fsdAsset, crs });
    return true;
  }

  override async getName(serviceModel: ServiceModel, fsdAsset: Partial<SourceRecord>): Promise<string> {
    checkAreObjects({ serviceModel, fsdAsset });
    // Being async, this method accepts a plain string or a promise from nameOf alike.
    return this.nameOf(fsdAsset, serviceModel);
  }
}

/**
 * Only null and undefined give way to the substitute; an empty name is kept as it is.
 */
const member =
  (name: 'layerName' | 'displayName', otherwise: string): NameOf =>
  (fsdAsset) =>
    fsdAsset[name] ?? otherwise;

/**
 * A layer called 'roads' in format 'GeoJson' becomes 'roads (GeoJson)', and one without a name
 * '(GeoJson)'.
 */
const withFormat = (name: unknown, format: string): string =>
  isAbsent(name) ? `(${format})` : `${name} (${format})`;

const reachable: EndpointMetadata = { providesAccessControlHeaders: true };

/** By the type of the service. */
export const fixedDetectors = {
  zentroPlatformWmsService: new FixedCapabilitiesDetector(member('displayName', 'Zentro layer')),
  zentroPlatformService: new FixedCapabilitiesDetector(member('layerName', 'Zentro layer')),
  simpleImageFileService: new FixedCapabilitiesDetector(member('displayName', 'Third party content')),
  vectorService: new FixedCapabilitiesDetector(member('layerName', 'Tile layer')),
  geoJsonFileService: new FixedCapabilitiesDetector(
    async (_fsdAsset, serviceModel) => withFormat(await serviceModel._getName?.(), 'GeoJsonFile'),
    reachable,
  ),
  geoJsonInMemoryService: new FixedCapabilitiesDetector(
    ({ layerName }) => withFormat(layerName, 'GeoJson'),
    reachable,
  ),
};
