import { nameOfSegment } from '../../device/bridge';
import { checkIfIsNonEmptyString, checkIfIsPlainObject, checkThat } from '../../kernel/checks';
import { IdGen } from '../../kernel/ids';

export interface BlobProperties {
  readonly contentType?: string | undefined;
}

export interface BlobAsset {
  readonly id: string;
  readonly properties: BlobProperties;
  readonly serviceUrl: string;
  readonly version: string;
}

/**
 * Names a file that a blob service keeps. References arrive in features, and become file names and addresses: no
 * model exists of one that could lead anywhere else.
 */
export class BlobModel {
  private readonly asset: BlobAsset;

  /** Without an id it names a new blob. */
  constructor(
    id: string | null | undefined,
    properties: BlobProperties,
    serviceUrl: string,
    version: string,
  ) {
    this.asset = { id: id ?? IdGen(), properties, serviceUrl, version };
    checkIfIsNonEmptyString('id', this.asset.id);
    checkThat(isPlainName(this.asset.id), 'id must be one plain file name');
    checkIfIsPlainObject('properties', properties);
    checkIfIsNonEmptyString('serviceUrl', serviceUrl);
    checkThat(/^https?:\/\/[^/\\?#\s]/i.test(serviceUrl), 'serviceUrl must be an http or https address');
    checkIfIsNonEmptyString('version', version);
  }

  /** Reads the value of a media attribute. */
  static parse(reference: unknown): BlobModel {
    checkIfIsNonEmptyString('reference', reference);
    const { id, properties, serviceUrl, version }: BlobAsset = JSON.parse(reference);
    return new BlobModel(id, properties, serviceUrl, version);
  }

  readonly getId = (): string => this.asset.id;
  readonly getProperties = (): BlobProperties => this.asset.properties;
  readonly getServiceUrl = (): string => this.asset.serviceUrl;
  readonly getVersion = (): string => this.asset.version;
  readonly toAsset = (): BlobAsset => ({ ...this.asset });
}

/** However often a server or a shell decodes it. */
function isPlainName(name: string): boolean {
  if (/^\.\.?$|[/\\\p{Cc}]|%(2f|5c)/iu.test(name)) return false;
  const decoded = nameOfSegment(name);
  return decoded === name || isPlainName(decoded);
}
