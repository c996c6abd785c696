/*
 * Passes questions about services and layers to an ordered list of detectors and returns the first
 * usable answer. The public methods hand their own name and arguments to dispatch, which looks the
 * method up on one detector after another, so the order given to the constructor decides which
 * detector wins. Failures on the way are only logged at debug level; the caller sees one general
 * error when no detector is left. The tile variant adds two more questions over the same path.
 */
import type { CrsBase } from '../../geo';
import { hasMethod, InvalidArgument, isAbsent, isObject } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import type { ServiceModel } from '../../model/services/services';
import type { SourceRecord } from '../../model/sources/feature-sources';
import {
  CapabilitiesDetectorBase,
  type EndpointMetadata,
  type LayerInfoResult,
  type ServiceMetadata,
  type TileMatrixResult,
  type TileMatrixSource,
} from './capabilities';

type Crs = Pick<CrsBase, 'getCode'>;

const logger = getLogger('DispatchingCapabilitiesDetector');

/** Asks its detectors one after another; the first that answers anything ends the call. */
export class DispatchingCapabilitiesDetector extends CapabilitiesDetectorBase {
  private readonly detectors: readonly CapabilitiesDetectorBase[];

  constructor(...detectors: readonly CapabilitiesDetectorBase[]) {
    super();
    // An empty list passes this check, since every is true of no elements; dispatch then throws at
    // once.
    if (!detectors.every(isObject)) throw new InvalidArgument('Invalid capabilitiesDetector provided');
    this.detectors = detectors;
  }

  override getServiceMetadata(serviceModel: ServiceModel): Promise<ServiceMetadata> {
    return this.dispatch('getServiceMetadata', serviceModel);
  }

  override getEndpointMetadata(serviceModel: ServiceModel): Promise<EndpointMetadata> {
    return this.dispatch('getEndpointMetadata', serviceModel);
  }

  override verifyIfLayerSupportsCrs(
    serviceModel: ServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Crs,
  ): Promise<boolean> {
    return this.dispatch('verifyIfLayerSupportsCrs', serviceModel, fsdAsset, crs);
  }

  /** Also where the service is trusted to support every CRS. Only feature services can tell. */
  verifyIfLayerReallySupportsCrs(
    serviceModel: ServiceModel,
    fsdAsset: Partial<SourceRecord>,
    crs: Crs,
  ): Promise<boolean> {
    // Not an override, so a detector may lack this method; dispatch then skips that detector.
    return this.dispatch('verifyIfLayerReallySupportsCrs', serviceModel, fsdAsset, crs);
  }

  /** Never fails for lack of an answer: a layer is known at least by its name or its kind. */
  override async getName(serviceModel: ServiceModel, fsdAsset: Partial<SourceRecord>): Promise<string> {
    // The await inside the try matters: without it a rejection would go to the caller instead of
    // the catch. With no layerName and a service of type 'x' the name becomes '(x)'; a failure of
    // getType itself still rejects.
    try {
      return await this.dispatch('getName', serviceModel, fsdAsset);
    } catch {
      return fsdAsset?.layerName ?? `(${await serviceModel.getType()})`;
    }
  }

  protected async dispatch<T>(operation: string, ...args: readonly unknown[]): Promise<T> {
    for (const detector of this.detectors) {
      try {
        // Thrown inside the try on purpose of the loop: a detector without the operation is logged
        // and passed over like one that failed.
        if (!hasMethod(detector, operation)) {
          throw new Error(`IllegalState: All capabilities detectors must support ${operation} operation`);
        }
        const answer = await detector[operation]!(...args);
        // The cast is unchecked, so T has to match what the named operation returns.
        if (!isAbsent(answer)) return answer as T;
      } catch (error) {
        logger.debug(errorText(error));
      }
    }
    throw new Error('Capabilities detectors did not return data');
  }
}

export class WmtsDispatchingCapabilitiesDetector
  extends DispatchingCapabilitiesDetector
  implements TileMatrixSource
{
  getLayerInfo(serviceModel: ServiceModel, layerName: string, crsCode?: string): Promise<LayerInfoResult> {
    return this.dispatch('getLayerInfo', serviceModel, layerName, crsCode);
  }

  getTileMatrix(serviceModel: ServiceModel, layerName: string, crsCode: string): Promise<TileMatrixResult> {
    return this.dispatch('getTileMatrix', serviceModel, layerName, crsCode);
  }
}
