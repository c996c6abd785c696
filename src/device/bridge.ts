/**
 * What the shell around the web view offers the page. The shell's own script publishes it as the global
 * `deviceBridge` before the app's script runs; in a browser, the script of the folder `browser` does.
 *
 * The splash screen can be used at once, everything else once the document has announced "deviceready", which
 * also reaches listeners that are added later. The document hears "online", "offline" and "backbutton", too.
 */
export interface DeviceBridge {
  readonly splashscreen: SplashScreen;
  readonly navigator: DeviceNavigator;
  readonly devicePlugin: DeviceInformation;
  readonly networkInformationPlugin: NetworkInformation;
  readonly connectionTypes: ConnectionTypes;
  readonly secureStoragePlugin: SecureStoragePlugin;
  readonly filePlugin: DeviceDirectories;
  readonly fileSystemPlugin: FileSystemPlugin;
  readonly fileTransferPlugin: FileTransferPlugin;
  readonly fileOpenerPlugin: FileOpenerPlugin;
  /** A shell has the picker of its own platform. */
  readonly filePickerPluginAndroid?: FilePickerPluginAndroid;
  readonly filePickerPluginIos?: FilePickerPluginIos;
  readonly filePickerPluginWindows?: FilePickerPluginWindows;
  readonly cameraPlugin: CameraPlugin;
  readonly capturePlugin: CapturePlugin;
  readonly streamingMediaPlugin: StreamingMediaPlugin;
  readonly sqlitePlugin: SqlitePlugin;
  /** The native side of a 3D globe. */
  readonly gorvoPlugin?: object;
}

declare global {
  var deviceBridge: DeviceBridge | undefined;
}

export type Success<T = void> = (value: T) => void;
/** Reasons carry a `message`, and some a `code`. */
export type Failure = (reason: unknown) => void;

export interface SplashScreen {
  show(): void;
  hide(): void;
}

export interface DeviceNavigator {
  readonly geolocation: Pick<Geolocation, 'getCurrentPosition' | 'watchPosition' | 'clearWatch'>;
  /** Only where an app may end itself. */
  readonly app?: { exitApp(): void };
}

export interface DeviceInformation {
  /** "Android", "iOS" or a name that begins with "windows", in any case. */
  readonly platform: string;
  /** Stays the same for the device's life. */
  readonly uuid: string;
}

/** The name that platforms are compared by: "android", "ios", "windows" or whatever else the device says. */
export const platformOf = ({ platform }: Pick<DeviceInformation, 'platform'>): string =>
  platform.toLowerCase().replace(/^windows.*/s, 'windows');

export interface NetworkInformation {
  /** The current one of the connection types. */
  readonly type: string;
}

export interface ConnectionTypes {
  readonly NONE: string;
}

/** Opens, or creates, the store of that name. */
export type SecureStoragePlugin = new (success: Success, failure: Failure, name: string) => SecureStore;

export interface SecureStore {
  set(success: Success<string>, failure: Failure, key: string, value: string): void;
  get(success: Success<string>, failure: Failure, key: string): void;
  remove(success: Success<string>, failure: Failure, key: string): void;
  keys(success: Success<string[]>, failure: Failure): void;
}

/**
 * Addresses that end with "/"; each platform has the one that its name stands beside. It must lie within the root
 * that `requestFileSystem` answers, and begin with that root's `nativeURL`: the app writes nowhere else.
 */
export interface DeviceDirectories {
  /** Android */
  readonly externalDataDirectory?: string;
  /** iOS */
  readonly documentsDirectory?: string;
  /** Windows */
  readonly dataDirectory?: string;
}

export interface FileSystemPlugin {
  createFileReader(): FileReader;
  /** The root must hold the data directory: see `DeviceDirectories`. */
  requestFileSystem(
    type: number,
    size: number,
    success: Success<{ readonly root: DirectoryEntry }>,
    failure: Failure,
  ): void;
  resolveLocalFileSystemURL(
    address: string,
    success: Success<FileEntry | DirectoryEntry>,
    failure: Failure,
  ): void;
  readonly LocalFileSystem: { readonly PERSISTENT: number };
}

/** The code of the reason when an entry isn't there. */
export const NOT_FOUND = 1;

/**
 * The name that one segment of a file's address stands for. Addresses are percent-encoded, names and the paths that
 * a directory is asked for are not. What is no escape stays as it is, and so does one that would leave the segment.
 */
export const nameOfSegment = (segment: string): string =>
  segment.replace(/(?:%(?!2f|5c)[0-9a-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes);
    } catch {
      return escapes;
    }
  });

interface Entry {
  readonly name: string;
  /** The address that the web view and every plug-in understand; a directory's ends with "/". */
  readonly nativeURL: string;
}

export interface DirectoryEntry extends Entry {
  readonly isFile: false;
  /** Paths that begin with "/" start at the root; the empty path is the directory itself. */
  getDirectory(
    path: string,
    options: { readonly create: boolean },
    success: Success<DirectoryEntry>,
    failure: Failure,
  ): void;
  getFile(
    path: string,
    options: { readonly create: boolean },
    success: Success<FileEntry>,
    failure: Failure,
  ): void;
}

export interface FileEntry extends Entry {
  readonly isFile: true;
  file(success: Success<File>, failure: Failure): void;
  createWriter(success: Success<FileWriter>, failure: Failure): void;
  /** Both take the place of a file that has the new name already. */
  copyTo(directory: DirectoryEntry, name: string, success: Success<FileEntry>, failure: Failure): void;
  moveTo(directory: DirectoryEntry, name: string, success: Success<FileEntry>, failure: Failure): void;
  remove(success: Success, failure: Failure): void;
}

/** Writes at the file's start; one operation at a time. */
export interface FileWriter {
  readonly length: number;
  readonly error: unknown;
  onwriteend: (() => void) | null;
  onerror: (() => void) | null;
  write(data: Blob): void;
  truncate(size: number): void;
}

/** What a shell knows of a finished download, if anything. */
export type Downloaded = { readonly contentType?: string | undefined } | undefined;

export interface FileTransferPlugin {
  /** Makes the target's directory. Fails on a status that is no success, and after 30 seconds in which nothing arrives. */
  download(
    address: string,
    targetPath: string,
    success: Success<Downloaded>,
    failure: Failure,
    trustAllHosts: boolean,
    options: { readonly headers: Readonly<Record<string, string>> },
  ): void;
}

export interface FileOpenerPlugin {
  /** Reasons say "File not found" and "Activity not found" (no app for the type) in these words. */
  open(filePath: string, mimeType: string, success: Success<unknown>, failure: Failure): void;
}

export interface FilePickerPluginAndroid {
  open(filter: { readonly mime: string }, success: Success<{ readonly url: string }>, failure: Failure): void;
}

export interface FilePickerPluginIos {
  /** Without type identifiers it offers what it likes. */
  pickFile(success: Success<string>, failure: Failure, typeIdentifiers?: readonly string[]): void;
}

export interface FilePickerPluginWindows {
  open(success: Success<string>, failure: Failure, extensions?: readonly string[]): void;
}

export interface CameraOptions {
  readonly correctOrientation: boolean;
  /** The address of the result: of a file, or in the platform's own form. */
  readonly destinationType: 'file' | 'native';
  /** 0 to 100 */
  readonly quality: number;
  readonly sourceType: 'camera' | 'library';
  /** Pictures unless given. */
  readonly mediaType?: 'picture' | 'video' | undefined;
}

export interface CameraPlugin {
  /** Answers the address of one taken or picked file; a cancelled request fails. */
  getPicture(success: Success<string>, failure: Failure, options: CameraOptions): void;
}

export interface VideoOptions {
  readonly limit: number;
  /** Seconds; 0 is without end. */
  readonly duration: number;
  readonly quality: number;
}

export interface CapturedFile {
  readonly fullPath: string;
  readonly localURL: string;
}

export interface CapturePlugin {
  captureVideo(success: Success<readonly CapturedFile[]>, failure: Failure, options: VideoOptions): void;
  captureAudio(success: Success<readonly CapturedFile[]>, failure: Failure): void;
}

export interface StreamingMediaOptions {
  readonly shouldAutoClose: boolean;
  readonly controls: boolean;
}

export interface StreamingMediaPlugin {
  playVideo(path: string, options: StreamingMediaOptions): void;
  playAudio(path: string): void;
}

export interface SqlitePlugin {
  openDatabase(options: { readonly path: string; readonly bgType: number }): SqliteDatabase;
  closeDatabase(path: string, success: Success, failure: Failure): void;
}

/** Knows ST_AsText, ST_GeomFromText, ST_MinX, ST_MaxX, ST_MinY and ST_MaxY. */
export interface SqliteDatabase {
  readonly dbpath: string;
  open(success: Success, failure: Failure): void;
  /** Only where an opening may wait for a download: breaks that off, and the opening fails. */
  cancelOpen?(): void;
  executeSql(
    statement: string,
    values: readonly SqlValue[],
    success: Success<SqlResultSet>,
    failure: Failure,
  ): void;
}

export type SqlValue = string | number | null;

export interface SqlResultSet {
  /** Binary values arrive as Base64 text. */
  readonly rows: { readonly length: number; item(index: number): Record<string, SqlValue> };
  /** The key of the row that the statement inserted. */
  readonly insertId?: number;
  readonly rowsAffected: number;
}
