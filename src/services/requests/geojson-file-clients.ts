import type { CrsBase, Feature, GeoData } from '../../geo';
import { checkThat, hasMethod, isObject } from '../../kernel/checks';
import { PromiseMemo } from '../../kernel/memoizator';
import type { ServiceRecord } from '../../model/services/services';
import type { ClientInputs } from './client-inputs';
import type { GeoJsonFile } from './geojson-file';
import type { DescriptionAsset, QueryOptions, ResultPage } from './query-client';

/** The ways to GeoJSON files. Whoever comes by the same address gets the same file, so that writes take turns. */
export function createGeoJsonFileClients({
  models,
  capabilitiesDetectorFactory,
  operationUrlProviderFactory,
  formatTranslatorRepository: { getTranslator },
}: ClientInputs) {
  const files = new PromiseMemo<string, GeoJsonFile>();

  async function openGeoJsonFile(service: ServiceRecord): Promise<GeoJsonFile> {
    const detector = capabilitiesDetectorFactory.create(service, capabilitiesDetectorFactory);
    const addresses = await operationUrlProviderFactory.create(service, detector);
    const { href } = new URL(await addresses.getUrl('get'), location.href);
    return files.get(href, async () => {
      const { GeoJsonFile } = await import('./geojson-file');
      const crs = await models.crsManager.getCRS({ base: 'EPSG:4326', fixedAxes: 'enu' });
      return new GeoJsonFile(href, crs, models.coordinatesTransformer);
    });
  }

  function open(fsd: DescriptionAsset, fullStop = ''): Promise<GeoJsonFile> {
    checkThat(isObject(fsd), 'Invalid fsd provided');
    checkThat(fsd.type === 'geoJsonFile', `Invalid fsd type provided${fullStop}`);
    checkThat(Boolean(fsd.service?.url), 'Fsd service has no url defined');
    return openGeoJsonFile(fsd.service!);
  }

  /** Writes the records as features, unless there are none, and answers these. */
  async function writeRecords(
    records: readonly GeoData[] | undefined,
    verb: 'inserted' | 'updated',
    write: (features: readonly Feature[]) => Promise<void>,
  ): Promise<Feature[]> {
    if (!records?.length) return [];
    const isGeoData = (record: unknown) =>
      ['getCRS', 'getValue', 'getFormat'].every((name) => hasMethod(record, name));
    const first = records[0]!;
    if (!records.every((record) => isGeoData(record) && record.getCRS().equalsTo(first.getCRS()))) {
      throw new Error(`All ${verb} records has to be a GeoData with the same CRS`);
    }
    const values = records.flatMap((record) => record.getValue());
    const features = getTranslator<Feature>(first.getFormat(), 'internal')(values, first.getCRS());
    await write(features);
    return features;
  }

  return {
    openGeoJsonFile,

    geoJsonFileReadClient: (fsd: DescriptionAsset, options: QueryOptions = {}) =>
      open(fsd).then((file) => async (format = options.format, crs?: CrsBase): Promise<ResultPage> => {
        checkThat(typeof format === 'string', 'Invalid options provided');
        const translate = getTranslator<Feature>('internal', format);
        return { results: translate(await file.read(options.crs ?? crs)), final: true };
      }),

    geoJsonFileInsertClient: (fsd: DescriptionAsset) =>
      open(fsd).then(
        (file) => (records?: readonly GeoData[]) =>
          writeRecords(records, 'inserted', (features) => file.change((stored) => [...stored, ...features])),
      ),

    /** The records become the file's whole content. */
    geoJsonFileUpdateClient: (fsd: DescriptionAsset) =>
      open(fsd, '.').then(
        (file) => (_ignored: unknown, records?: readonly GeoData[]) =>
          writeRecords(records, 'updated', (features) => file.replace(features)),
      ),
  };
}
