import type { PlainObject } from '../kernel/checks';
import { isAbsent } from '../kernel/checks';
import { pathSegment } from '../kernel/http';
import { getLogger } from '../kernel/logging';
import { cloneObject } from '../kernel/objects';
import type { CrsAsset, CrsCreationInfo, CrsDefinition, ImageSpaceInfo } from './crs';

/** Answers what it knows of a coordinate system, or nothing. */
export type CrsProvider = (definition: CrsDefinition) => Promise<CrsCreationInfo | undefined>;

/** The records of the configuration document. */
export interface CrsAssets {
  findAssets(category: 'crs', predicate: (asset: PlainObject) => boolean): Promise<readonly object[]>;
}

const logger = getLogger('CrsProviders');

/** Looks descriptions up by code and keeps those that it found. A source that fails knows nothing. */
function rememberingProvider(find: (code: string) => Promise<CrsAsset | null | undefined>): CrsProvider {
  const found = new Map<string, CrsAsset>();
  return async (definition) => {
    const code = definition.base;
    try {
      const crsInfo = found.get(code) ?? cloneObject(await find(code));
      if (isAbsent(crsInfo)) return undefined;
      found.set(code, crsInfo);
      return { definition: { type: 'mapCrs', version: '1.0.0', crsInfo }, crsCodeDef: definition };
    } catch (error) {
      logger.info(`A try to get CRS definition failed: code: ${code}`, error);
      return undefined;
    }
  };
}

/** The configuration document's own records. */
export const AssetsRepositoryCrsRetriever = (assetsRepository: CrsAssets): CrsProvider =>
  rememberingProvider(async (code) => {
    const assets = await assetsRepository.findAssets('crs', (asset) => asset.code === code);
    if (assets.length === 0) logger.debug(`Did not find CRS in AssetsRepository (code: ${code}).`);
    if (assets.length > 1) {
      logger.warn(
        `More than one CRS in AssetsRepository is defined with the same code (${code}). Will not use any of them due to ambiguity.`,
      );
      return undefined;
    }
    return assets[0] as CrsAsset | undefined;
  });

/** A CRS code as one segment of an address or file name, ":" readable. Codes that look like paths are refused. */
export function crsPathSegment(code: string): string {
  if (/[/\\]|\.\./.test(code)) throw new Error(`InvalidArgument: "${code}" is not a CRS code`);
  return pathSegment(code);
}

interface CrsDocument {
  readonly crsInfo?: CrsAsset | null | undefined;
}

/** Files named after the code without its first colon: EPSG4326.json. The client answers a file's body. */
export const StaticFilesCrsRetriever = (client: (path: string) => Promise<unknown>): CrsProvider =>
  rememberingProvider(async (code) => {
    const body = await client(`${crsPathSegment(code.replace(':', ''))}.json`);
    const { crsInfo } = (typeof body === 'string' ? JSON.parse(body) : body) as CrsDocument;
    if (isAbsent(crsInfo)) logger.debug(`Did not find CRS in static CRS files (code: ${code}).`);
    return crsInfo;
  });

/** The client answers the parsed body of the backend's record for a code. */
export const BackendCrsRetriever = (client: (code: string) => Promise<unknown>): CrsProvider =>
  rememberingProvider(async (code) => ((await client(code)) as CrsDocument | undefined)?.crsInfo);

/** The pixel grid of the image that the definition names. */
export const ImageSpaceCRSRetriever: CrsProvider = async (definition) => {
  const { base, imageFileUri, elevationFileUri, extentInCrsUnits } = definition;
  if (base !== 'CRS:1') return undefined;
  if (imageFileUri === undefined || elevationFileUri === undefined) {
    logger.warn(
      'There was no image or elevation file URI provided for Image Space CRS. This retriever cannot handle this situation and it may be an error if no other retriever handles that.',
    );
    return undefined;
  }
  const crsInfo: ImageSpaceInfo = {
    code: base,
    axes: 'esu',
    imageFileUri,
    elevationFileUri,
    extentInCrsUnits,
  };
  return { definition: { type: 'imageCrs', version: '1.0.0', crsInfo }, crsCodeDef: definition };
};
