import type { PlainObject } from '../../kernel/checks';
import { Factory, type FactoryPattern } from '../../kernel/factories';
import type { HttpClient } from '../../kernel/http';
import { createBackendRegistrations } from './backend-registrations';
import type { CapabilitiesDetectorBase, MetadataSource } from './capabilities';
import { DbLocalCapabilitiesDetector, GpkgLocalCapabilitiesDetector } from './database-detectors';
import {
  DispatchingCapabilitiesDetector,
  WmtsDispatchingCapabilitiesDetector,
} from './dispatching-detectors';
import { fixedDetectors } from './fixed-detectors';
import { HereCapabilitiesDetector } from './here-detector';
import { QaptCapabilitiesDetector, WfsCapabilitiesDetector, WmsCapabilitiesDetector } from './ogc-detectors';
import { storedMetadata } from './stored-metadata';
import { WmtsBackendCapabilitiesDetector, WmtsLocalCapabilitiesDetector } from './tile-matrix-detectors';

export interface DetectorInputs {
  readonly backendClient: HttpClient;
  readonly wmsQuobeCapabilitiesDetector: CapabilitiesDetectorBase;
  /** For further kinds of service; one that is built in cannot be replaced. */
  readonly extendedCapabilitiesDetectorFactoryPatterns?: readonly FactoryPattern<CapabilitiesDetectorBase>[];
}

/** One detector for each kind of service, chosen by the service's record. */
export function createCapabilitiesDetectors({
  backendClient,
  wmsQuobeCapabilitiesDetector,
  extendedCapabilitiesDetectorFactoryPatterns = [],
}: DetectorInputs) {
  const hereCapabilitiesDetector = new HereCapabilitiesDetector();
  const wmtsLocalCapabilitiesDetector = new WmtsLocalCapabilitiesDetector();
  /** What the configuration holds comes first; the backend is asked for the rest. */
  const localThenBackend = (
    kind: 'wms' | 'wfs' | 'qapt',
    Detector: new (source: MetadataSource) => CapabilitiesDetectorBase,
  ) =>
    new DispatchingCapabilitiesDetector(
      new Detector(storedMetadata),
      new Detector(createBackendRegistrations(kind, backendClient)),
    );
  const wfsDetector = localThenBackend('wfs', WfsCapabilitiesDetector);

  const rows: readonly (readonly [stub: PlainObject, detector: CapabilitiesDetectorBase])[] = [
    [{ type: 'wmsService' }, localThenBackend('wms', WmsCapabilitiesDetector)],
    [{ type: 'wmsQuobeService' }, wmsQuobeCapabilitiesDetector],
    ...Object.entries(fixedDetectors).map(([type, detector]) => [{ type }, detector] as const),
    [{ type: 'qaptService' }, localThenBackend('qapt', QaptCapabilitiesDetector)],
    [
      { type: 'wmtsService' },
      new WmtsDispatchingCapabilitiesDetector(
        wmtsLocalCapabilitiesDetector,
        new WmtsBackendCapabilitiesDetector(createBackendRegistrations('wmts', backendClient), backendClient),
      ),
    ],
    [{ type: 'wfsService' }, wfsDetector],
    [{ type: 'query', source: { type: 'wfsService' } }, wfsDetector],
    [{ type: 'hereService' }, hereCapabilitiesDetector],
    [{ type: 'db', dbType: 'gpkg' }, new GpkgLocalCapabilitiesDetector()],
    [{ type: 'db' }, new DispatchingCapabilitiesDetector(new DbLocalCapabilitiesDetector())],
  ];
  const capabilitiesDetectorFactory = new Factory<CapabilitiesDetectorBase>([
    ...rows.map(([stub, detector]) => ({ pattern: [stub], creator: () => detector })),
    ...extendedCapabilitiesDetectorFactoryPatterns,
  ]);
  return {
    capabilitiesDetectorFactory,
    hereCapabilitiesDetector,
    /** These two answer from the configuration alone. */
    wmsLocalCapabilitiesDetector: new WmsCapabilitiesDetector(storedMetadata),
    wmtsLocalCapabilitiesDetector,
  };
}
