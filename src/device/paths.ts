import { checkIfIsObject, checkThat, isObject } from '../kernel/checks';
import { pathSegment } from '../kernel/http';
import { ownMember } from '../kernel/objects';
import {
  type CapturedFile,
  type DeviceDirectories,
  type DeviceInformation,
  nameOfSegment,
  platformOf,
} from './bridge';

type Device = Pick<DeviceInformation, 'platform'>;

const directoryNames = {
  android: 'externalDataDirectory',
  ios: 'documentsDirectory',
  windows: 'dataDirectory',
} as const;

/**
 * The names on the way from the data directory to a file. They arrive from documents and image references, so
 * whatever could lead out of the directory is refused.
 */
export function segmentsOf(path: string): string[] {
  checkThat(typeof path === 'string', 'path has to be a string');
  checkThat(path !== '', 'path has to be a non-empty string');
  const segments = path.split(/[/\\]/).filter((segment) => segment !== '' && segment !== '.');
  checkThat(
    segments.length > 0 && !segments.includes('..') && !/^[a-z][a-z\d+.-]*:/i.test(segments[0]!),
    `path has to name a file in the data directory: ${path}`,
  );
  return segments;
}

/** Turns names relative to the app's data directory into what the device's services take. */
export class PlatformPathProvider {
  constructor(
    private readonly devicePlugin: Device,
    private readonly filePlugin: DeviceDirectories,
  ) {
    checkThat(isObject(devicePlugin), 'devicePlugin has to be provided');
    checkThat(
      typeof devicePlugin.platform === 'string',
      'devicePlugin has to be an object with platform property',
    );
    checkThat(isObject(filePlugin), 'filePlugin has to be provided');
  }

  /** For the database service, which takes plain paths; on Windows it finds the directory itself. */
  readonly getDataPath = (path: string): string => {
    const name = segmentsOf(path).join('/');
    if (platformOf(this.devicePlugin) === 'windows') return name;
    const directory = this.dataDirectory().replace(/^(file:)?\/\//, '');
    // A browser's files have addresses and no paths.
    if (!directory.startsWith('/')) return this.getFilePath(path);
    return directory.split('/').map(nameOfSegment).join('/') + name;
  };

  /** For the file service and the web view, which take addresses. */
  readonly getFilePath = (path: string): string => {
    const name = segmentsOf(path).map(pathSegment).join('/');
    return platformOf(this.devicePlugin) === 'browser' ? name : this.dataDirectory() + name;
  };

  /** Looked for at its use: a device without one can still show maps from the network. */
  private dataDirectory(): string {
    const platform = platformOf(this.devicePlugin);
    const name = ownMember(directoryNames, platform) as keyof DeviceDirectories | undefined;
    checkThat(name !== undefined, 'platform is not supported');
    const directory = this.filePlugin[name];
    checkThat(typeof directory === 'string', `filePlugin has to be an object with ${name} property`);
    return platform === 'ios' ? `${directory}NoCloud/` : directory;
  }
}

/** Finds the address under which the web view can load what the device has recorded. */
export class FileEntryPlatformPathResolver {
  constructor(private readonly devicePlugin: Device) {
    checkIfIsObject('devicePlugin', devicePlugin);
  }

  readonly getPath = (fileEntry: CapturedFile): string => {
    checkIfIsObject('fileEntry', fileEntry);
    const platform = platformOf(this.devicePlugin);
    if (platform === 'android') return fileEntry.fullPath.replace(/^\/storage/, 'file:///storage');
    if (platform === 'ios') return fileEntry.fullPath.replace(/^(\/private)?\/var/, 'file:///var');
    checkThat(platform === 'windows', 'platform is not supported');
    return fileEntry.localURL;
  };
}
