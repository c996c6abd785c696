import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { type Feature, type FeatureOrigin, MetadataDecoratedFeature } from '../geo';
import { InternalToGeoJson } from '../geo/formats';
import { checkIfIsObject, checkThat, isAbsent, isObject } from '../kernel/checks';
import { errorText } from '../kernel/errors';
import { getLogger } from '../kernel/logging';
import type { Steps } from '../kernel/turns';

const logger = getLogger('InternalFeatureIdProvider');

/** Tells the id by which a feature is known here: its primary key or, where there is none, a digest of all of it. */
export class InternalFeatureIdProvider {
  constructor(private readonly primaryKeyFieldName: string | null) {
    if (primaryKeyFieldName === null) return;
    checkThat(primaryKeyFieldName !== undefined, 'primaryKeyFieldName must be provided');
    checkThat(typeof primaryKeyFieldName === 'string', 'primaryKeyFieldName must be null or a string');
    checkThat(primaryKeyFieldName !== '', 'primaryKeyFieldName must not be empty');
  }

  readonly acquireId = (feature: Feature): string => {
    checkIfIsObject('internalFeature', feature);
    const name = this.primaryKeyFieldName;
    if (name === null)
      return bytesToHex(sha256(utf8ToBytes(JSON.stringify(InternalToGeoJson([feature])[0]))));
    const properties = feature.getProperties();
    checkThat(
      Object.hasOwn(properties, name),
      'internalFeature must have property described by primaryKeyFieldName',
    );
    const key = properties[name];
    checkThat(!isObject(key), 'internalFeature: primary key must not be an object');
    // GML writes a missing value as an empty element.
    checkThat(!isAbsent(key) && key !== '', 'internalFeature: primary key must not be null or empty');
    return String(key);
  };
}

export const defaultIdProvider = new InternalFeatureIdProvider(null);

/**
 * The features of one answer with their ids and the layer that they come from. One without its key is left out;
 * when all lack it, the key is misnamed, and that fails.
 */
export function* identifyFeatures(
  features: readonly Feature[],
  origin: FeatureOrigin,
  primaryKeyFieldName: string | null,
): Steps<MetadataDecoratedFeature[]> {
  const { acquireId } = new InternalFeatureIdProvider(primaryKeyFieldName);
  const identified: MetadataDecoratedFeature[] = [];
  let firstFault: unknown;
  for (const feature of features) {
    try {
      identified.push(new MetadataDecoratedFeature(feature, origin, acquireId(feature)));
    } catch (error) {
      firstFault ??= error;
    }
    yield;
  }
  if (firstFault === undefined) return identified;
  if (identified.length === 0) throw firstFault;
  const count = features.length - identified.length;
  logger.warn(`${count} of the features of ${origin.layerId} are left out: ${errorText(firstFault)}`);
  return identified;
}
