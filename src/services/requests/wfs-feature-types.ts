/*
 * Turns a description that contains a feature type into what requests need to address it. The
 * description supplies the prefix, geometry field and key field, while the service's own metadata
 * supplies the version, namespace, CRS names and output formats. The description is checked before
 * the service is looked up, so an incomplete one fails early. The version and the offered formats
 * then settle which GML is written.
 */
import { crsCodeOf } from '../../geo';
import { checkIfIsNonEmptyString, checkIfIsObject, checkThat } from '../../kernel/checks';
import { errorText } from '../../kernel/errors';
import { getLogger } from '../../kernel/logging';
import { findFsds } from '../../kernel/objects';
import type { FeatureTypeRecord } from '../capabilities/capabilities';
import { crsNamesOf, findFeatureTypeByTypeName } from '../capabilities/ogc-detectors';
import type { GmlVersion } from '../filters/gml-writing';
import { type ClientInputs, lookUpService } from './client-inputs';
import type { DescriptionAsset } from './query-client';
import type { FeatureTypeNaming } from './wfs-requests';

/** What reading and writing both need to know of a feature type. */

const logger = getLogger('WFSClient');

/**
 * When built by getWfsFeatureTypeMetadata, the three plain strings are non-empty. The prefix is
 * passed on unchecked and may be undefined.
 */
export interface WfsFeatureTypeMetadata {
  readonly featurePrefix: string | undefined;
  readonly geometryFieldName: string;
  readonly geometryType: string;
  readonly primaryKeyFieldName: string;
}

/** What requests need to know of a feature type, from its own description. */
export function getWfsFeatureTypeMetadata(featureType: DescriptionAsset): WfsFeatureTypeMetadata {
  // The field's name serves both as key and in the message, so a failure tells which field is
  // lacking.
  const required = (name: keyof WfsFeatureTypeMetadata): string => {
    const value = featureType[name];
    checkIfIsNonEmptyString(`wfsFeatureTypeMetadata.${name}`, value);
    return value;
  };
  try {
    return {
      featurePrefix: featureType.featurePrefix,
      geometryFieldName: required('geometryFieldName'),
      geometryType: required('geometryType'),
      primaryKeyFieldName: required('primaryKeyFieldName'),
    };
  } catch (cause) {
    // The failure is logged and thrown again with its cause, so a caller must still handle it.
    const message = `Cannot retrieve wfs feature type metadata: ${errorText(cause)}`;
    logger.error(message);
    throw new Error(message, { cause });
  }
}

/** A service of version 2.0.0 must read GML 3.2. One that writes both may read a geometry of the older as none. */
function chooseGmlVersion(version: string, offered: readonly string[]): GmlVersion {
  const isOffered = (name: RegExp) => offered.some((format) => name.test(format));
  // Under 2.0.0, ['GML3'] alone gives 3.1.1, because the second pattern finds the older format.
  // ['GML3', 'GML32'] gives 3.2, and so does an empty list. Under another version the formats have
  // no effect.
  const needsNewer = isOffered(/gml.*3\.?2/i) || !isOffered(/^gml3$|gml.*3\.1/i);
  return version === '2.0.0' && needsNewer ? '3.2' : '3.1.1';
}

/** The service's own name for the wanted CRS or, where it does not offer that, for its default one. */
export function chooseCrsName(code: string, entry: FeatureTypeRecord): string {
  const names = crsNamesOf(entry);
  // The exact name wins, then one of another spelling with the same code, then the first listed.
  // Wanting EPSG:4326 from a service that lists only EPSG:3857 returns EPSG:3857, so callers must
  // write coordinates in the CRS returned, not the one asked for.
  const name = names.includes(code) ? code : (names.find((each) => crsCodeOf(each) === code) ?? names[0]);
  // This happens only when the record lists no CRS at all, since otherwise the first name is the
  // fallback.
  if (name === undefined)
    throw new Error(`InvalidState: The feature type ${entry.name?.localName} has no CRS`);
  return name;
}

export function findFeatureType(description: DescriptionAsset): DescriptionAsset {
  // Where a description holds several feature types, only the first found counts.
  const [featureType] = findFsds(description, ({ type }) => type === 'wfsFeatureType');
  checkThat(featureType !== undefined, 'the query must be over a wfsFeatureType');
  return featureType;
}

/** The first feature type within a description, as its record and its service tell of it. */
export async function lookUpFeatureType(description: DescriptionAsset, inputs: ClientInputs) {
  const featureType = findFeatureType(description);
  const { service: serviceAsset, typeName } = featureType;
  checkIfIsObject('service', serviceAsset);
  const localName = typeName?.localName;
  checkIfIsNonEmptyString('typeName.localName', localName);
  const { featurePrefix, geometryFieldName, primaryKeyFieldName } = getWfsFeatureTypeMetadata(featureType);

  const { metadata, addresses } = await lookUpService(serviceAsset, inputs);
  const { version, featureTypes, operationsMetadata } = metadata;
  // The version must be a string because it later selects the GML version, and the list must be an
  // array because it is searched next.
  if (typeof version !== 'string' || !Array.isArray(featureTypes) || !operationsMetadata) {
    throw new Error('InvalidState: Invalid WFS servicesMetadata retrieved');
  }
  const entry = findFeatureTypeByTypeName(featureTypes, typeName);
  if (entry === undefined) throw new Error(`The service has no feature type ${localName}`);
  const ofService = operationsMetadata.getFeature?.parameters?.formats ?? [];
  // A Set keeps the order of insertion, so the type's own formats come before the service-wide
  // ones and duplicates go. ['GML3'] and ['GML2', 'GML3'] give ['GML3', 'GML2'].
  const offered = [...new Set([...(entry.outputFormats ?? []), ...ofService])];
  // The namespace comes from the service's record, while the prefix and geometry field come from
  // the description.
  const naming: FeatureTypeNaming = {
    typeName: localName,
    featurePrefix,
    namespace: entry.name?.namespace,
    gmlVersion: chooseGmlVersion(version, offered),
    geometryFieldName,
  };
  return {
    serviceAsset,
    operationsMetadata,
    addresses,
    version,
    entry,
    offered,
    naming,
    primaryKeyFieldName,
  };
}

/**
 * Derived from the function's result, so the two cannot drift apart.
 */
export type KnownFeatureType = Awaited<ReturnType<typeof lookUpFeatureType>>;
