import {
  type CoordsGeometry,
  crsCodeOf,
  type Geometry,
  geometryDimensionHelper,
  geometryKinds,
  type Properties,
} from '../../geo';
import { checkThat, isObject } from '../../kernel/checks';
import { rowOf } from '../../kernel/factories';
import { allEnded } from '../../kernel/promises';
import { KeyedQueue } from '../../kernel/queues';
import type { FilterAsset, GeometryRecord } from '../../model/filters/filter-tree';
import { crsNamesOf } from '../capabilities/ogc-detectors';
import type { FilterConverter } from '../filters/filter-converter';
import { asTextOrValue, connectionError } from './answers';
import type { ClientInputs } from './client-inputs';
import type { DescriptionAsset } from './query-client';
import { inServiceTerms, serviceCrs } from './service-crs';
import { chooseCrsName, type KnownFeatureType, lookUpFeatureType } from './wfs-feature-types';
import { postDocument } from './wfs-requests';
import {
  type NewFeature,
  type Operation,
  readTransactionAnswer,
  transactionDocument,
} from './wfs-transactions';

export interface WfsWriterInputs extends ClientInputs {
  readonly filterConverter: Pick<FilterConverter, 'transformFilterGeometries'>;
}

export interface FeatureEntry {
  readonly properties: Properties;
  /** In any CRS. */
  readonly geometry: Geometry | undefined;
}

export interface AddressedEntry extends FeatureEntry {
  readonly filter: FilterAsset;
}

const failures = {
  insert: 'Cannot insert features to WFS service.',
  update: 'Cannot update features from WFS service.',
  delete: 'Cannot delete features from WFS service.',
};

/**
 * Writes to one feature type, with a request for each feature. All requests of a call are written before the first
 * is sent, and the call ends with the last answer. What the others have stored stays when one fails.
 */
class WfsWriter {
  constructor(
    private readonly featureType: KnownFeatureType,
    private readonly address: string,
    private readonly inputs: WfsWriterInputs,
  ) {}

  /** Answers the keys that the service gave, in the order of the entries. The listener hears each as it comes. */
  async insert(
    entries: readonly FeatureEntry[],
    onNewKey?: (index: number, key: string) => void,
  ): Promise<string[]> {
    const prepared = entries.map(async (entry) =>
      this.prepare({ kind: 'insert', ...(await this.contentOf(entry)) }),
    );
    return allEnded(
      (await Promise.all(prepared)).map(async (send, index) => {
        const key = (await send()).insertResults[0]?.featureId;
        if (!key) throw new Error('InvalidResponse: The service gave the new feature no id');
        onNewKey?.(index, key);
        return key;
      }),
    );
  }

  async update(entries: readonly AddressedEntry[]): Promise<void> {
    // An update without a change is no valid request.
    const changing = entries.filter(
      ({ properties, geometry }) => geometry || Object.keys(properties).length > 0,
    );
    const prepared = changing.map(async (entry) => {
      const filter = await this.filterOf(entry.filter);
      return { filter, send: this.prepare({ kind: 'update', filter, ...(await this.contentOf(entry)) }) };
    });
    // Those of one feature take turns, or an older value might land last.
    const turns = new KeyedQueue();
    await allEnded(
      (await Promise.all(prepared)).map(async ({ filter, send }) => {
        const { totalUpdated } = await turns.run(JSON.stringify(filter), send);
        if (Number(totalUpdated) === 0)
          throw new Error('InvalidState: The service found no feature to update');
      }),
    );
  }

  /** What is gone already counts as deleted. */
  async delete(filter: FilterAsset): Promise<void> {
    await this.prepare({ kind: 'delete', filter: await this.filterOf(filter) })();
  }

  /** Writes the request, and answers what sends it. */
  private prepare(operation: Operation) {
    const { version, naming } = this.featureType;
    const request = postDocument(this.address, transactionDocument(version, naming, [operation]));
    const client = this.inputs.connectionClientProvider.getConnectionClientForUrl(this.address);
    return async () => {
      const body = await client(request).catch((error: unknown) => {
        throw connectionError(failures[operation.kind], error);
      });
      return readTransactionAnswer(version, await asTextOrValue(body), naming.typeName);
    };
  }

  private async contentOf({ properties, geometry }: FeatureEntry): Promise<NewFeature> {
    return { properties, geometry: geometry && (await this.geometryOf(geometry)) };
  }

  /** In its own CRS where the type lists that, else flat in the default one; always in the service's axis order. */
  private async geometryOf(geometry: Geometry): Promise<GeometryRecord> {
    // GML is written of these kinds alone.
    rowOf(geometryKinds, geometry.getType());
    const code = geometry.getCRS().getCode();
    const srsName = chooseCrsName(code, this.featureType.entry);
    const given =
      crsCodeOf(srsName) === crsCodeOf(code)
        ? geometry
        : geometryDimensionHelper.fixGeometryCoordinatesDimension(geometry as CoordsGeometry, 2);
    const { coordinatesTransformer } = this.inputs.models;
    const moved = (await coordinatesTransformer.transformGeometry(
      given,
      this.crsOf(srsName),
    )) as CoordsGeometry;
    return { type: moved.getType(), coordinates: moved.getCoords(), crsCode: srsName } as GeometryRecord;
  }

  private async filterOf(filter: FilterAsset): Promise<FilterAsset> {
    const { entry } = this.featureType;
    const srsName = chooseCrsName(crsNamesOf(entry)[0] ?? '', entry);
    const crsOfService = await this.crsOf(srsName);
    const crsOfFilter = await this.inputs.models.crsManager.getCRS(crsOfService.getCode());
    const moved = await this.inputs.filterConverter.transformFilterGeometries(filter, crsOfFilter);
    return inServiceTerms(moved, crsOfFilter, crsOfService, srsName);
  }

  private crsOf(srsName: string) {
    return this.inputs.models.crsManager.getCRS(serviceCrs(srsName, this.featureType.serviceAsset).reads);
  }
}

/** For the first feature type within the description, as its service is known now. */
export async function createWfsWriter(description: DescriptionAsset, inputs: WfsWriterInputs) {
  const featureType = await lookUpFeatureType(description, inputs);
  const endpoints = featureType.operationsMetadata.transaction?.endpoints;
  checkThat(isObject(endpoints), "Operations metadata doesn't contains transaction endpoints");
  if (!endpoints.post) throw new Error('InvalidStatus: Cannot find valid endpoint for transaction operation');
  return new WfsWriter(featureType, await featureType.addresses.getUrl('transaction', 'post'), inputs);
}
