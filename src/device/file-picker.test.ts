/*
 * Drives FilePicker with fake plugins for three platforms and checks both what each plugin is
 * handed and what comes back as the file's address.
 */
import { expect, test, vi } from 'vitest';
import { FilePicker } from './file-picker';

/**
 * Has both method names, so it can stand in for any of the three plugins. It calls nobody back, so
 * a pick sent to the wrong one would hang instead of passing.
 */
const never = { open: () => {}, pickFile: () => {} };

test('hands each platform what its picker understands', async () => {
  // The argument order differs: Android takes its filter first, the other two take the types after
  // both callbacks.
  const android = vi.fn((_filter, success) => success({ url: 'content://a', name: 'a' }));
  const ios = vi.fn((success, _failure, _types) => success('/Private/var/private/a.pdf'));
  const windows = vi.fn((success, _failure, _types) => success('ms-appdata:///a.xls'));
  const pick = (platform: string, mimeType: string) =>
    new FilePicker({ platform }, { open: android }, { pickFile: ios }, { open: windows }).pickFile(mimeType);

  expect(await pick('Android', 'audio/*')).toEqual({ url: 'content://a', name: 'a' });
  expect(android.mock.lastCall?.[0]).toEqual({ mime: 'audio/*' });

  // Only the leading "/private" goes, whatever its case; the one further inside the path stays.
  expect(await pick('iOS', 'application/pdf')).toEqual({ url: 'file:///var/private/a.pdf' });
  expect(ios.mock.lastCall?.[2]).toEqual(['com.adobe.pdf']);
  // The iOS map has no entry for this type, though the Windows map has one, so the plugin gets
  // undefined.
  await pick('iOS', 'audio/amr');
  expect(ios.mock.lastCall?.[2]).toBeUndefined();

  expect(await pick('Windows10', 'application/vnd.ms-excel')).toEqual({ url: 'ms-appdata:///a.xls' });
  expect(windows.mock.lastCall?.[2]).toEqual(['.xls', '.xlt', '.xla']);
});

test('fails for a cancelled pick and on other platforms', async () => {
  const cancelled = {
    open: (_filter: unknown, _success: unknown, fail: (reason: unknown) => void) => fail('no'),
  };
  // The plugin's reason comes through as it is, not wrapped in an Error.
  await expect(new FilePicker({ platform: 'Android' }, cancelled, never, never).pickFile('a/b')).rejects.toBe(
    'no',
  );
  await expect(new FilePicker({ platform: 'browser' }, never, never, never).pickFile('a/b')).rejects.toThrow(
    'InvalidArgument: platform is not supported',
  );
});
