/*
 * Turns three callback-style file pickers into one promise of an address. The platform is looked
 * up on each pick, the MIME type is translated into what that platform's plugin takes, and the
 * plugin's answer is brought into the common form with a url. Android takes the MIME type itself,
 * while iOS and Windows go through the two maps below.
 */
import { checkIfIsObject, checkIfIsObjectWithMethods, InvalidArgument } from '../kernel/checks';
import {
  type DeviceInformation,
  type FilePickerPluginAndroid,
  type FilePickerPluginIos,
  type FilePickerPluginWindows,
  platformOf,
} from './bridge';

/** What the pickers offer for a MIME type; for one that isn't here, they decide themselves. */
const iosMimeTypeMap = new Map([
  ['application/pdf', ['com.adobe.pdf']],
  ['application/msword', ['com.microsoft.word.doc']],
  ['application/vnd.ms-excel', ['com.microsoft.excel.xls']],
  ['image/tiff', ['public.tiff']],
  ['audio/mpeg', ['public.mp3']],
  ['audio/*', ['public.audio']],
]);

const windowsMimeTypeMap = new Map([
  ['application/pdf', ['.pdf']],
  ['application/msword', ['.doc', '.dot']],
  ['application/vnd.ms-excel', ['.xls', '.xlt', '.xla']],
  ['image/tiff', ['.tiff', '.tif']],
  ['audio/amr', ['.amr']],
  ['audio/mpeg', ['.mp3']],
  ['audio/*', ['.mp3', '.amr', '.wav', '.m4a', '.flac', '.wma']],
]);

/** One picker in place of the platforms' three. */
export class FilePicker {
  constructor(
    private readonly devicePlugin: Pick<DeviceInformation, 'platform'>,
    private readonly filePickerPluginAndroid: FilePickerPluginAndroid,
    private readonly filePickerPluginIos: FilePickerPluginIos,
    private readonly filePickerPluginWindows: FilePickerPluginWindows,
  ) {
    // All three plugins must be present whatever the platform is, so a faulty set-up shows at
    // construction and not at the first pick.
    checkIfIsObject('devicePlugin', devicePlugin);
    checkIfIsObjectWithMethods('filePickerPluginAndroid', filePickerPluginAndroid, ['open']);
    checkIfIsObjectWithMethods('filePickerPluginIos', filePickerPluginIos, ['pickFile']);
    checkIfIsObjectWithMethods('filePickerPluginWindows', filePickerPluginWindows, ['open']);
  }

  /** Answers the picked file's address; a cancelled pick fails. */
  readonly pickFile = async (mimeType: string): Promise<{ readonly url: string }> => {
    switch (platformOf(this.devicePlugin)) {
      case 'android':
        // Android's answer is passed on whole, so it may carry more than the url, such as a name.
        return new Promise((resolve, reject) =>
          this.filePickerPluginAndroid.open({ mime: mimeType }, resolve, reject),
        );
      case 'ios': {
        const path = await new Promise<string>((resolve, reject) =>
          this.filePickerPluginIos.pickFile(resolve, reject, iosMimeTypeMap.get(mimeType)),
        );
        return { url: path.replace(/^\/private/i, 'file://') };
      }
      case 'windows': {
        const url = await new Promise<string>((resolve, reject) =>
          this.filePickerPluginWindows.open(resolve, reject, windowsMimeTypeMap.get(mimeType)),
        );
        return { url };
      }
      default:
        // Inside an async function this reaches the caller as a rejection, not as a synchronous
        // throw.
        throw new InvalidArgument('platform is not supported');
    }
  };
}
