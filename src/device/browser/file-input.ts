import type { FilePickerPluginAndroid } from '../bridge';
import { answer, type PrivateFiles } from './file-system';

/** Lets the user pick one file and answers the address of a copy. */
export async function pickFile(files: PrivateFiles, accept: string): Promise<string> {
  // Otherwise the browser would ignore the request without a word.
  if (navigator.userActivation?.isActive === false) throw new Error('Files can be picked only after a tap');
  const file = await new Promise<File>((resolve, reject) => {
    const input = document.createElement('input');
    input.type = 'file';
    input.accept = accept;
    input.onchange = () => resolve(input.files![0]!);
    input.oncancel = () => reject(new Error('No file was picked'));
    input.click();
  });
  return files.saveTemporary(file, /\.\w+$/.exec(file.name)?.[0] ?? '');
}

export const createFilePicker = (files: PrivateFiles): FilePickerPluginAndroid => ({
  open: ({ mime }, success, failure) =>
    answer(
      pickFile(files, mime).then((url) => ({ url })),
      success,
      failure,
    ),
});
