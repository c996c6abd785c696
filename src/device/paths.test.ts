/*
 * Pins down how names relative to the data directory become database paths and file addresses,
 * which names are refused, and where recordings are loaded from. The helper builds a provider over
 * shared directories, so a case replaces just the directory that it is about.
 */
import { expect, test } from 'vitest';
import { FileEntryPlatformPathResolver, PlatformPathProvider } from './paths';

const directories = {
  externalDataDirectory: 'file:///storage/my%20app/',
  documentsDirectory: 'file:///var/Documents/',
  dataDirectory: 'ms-appdata:///local/',
};
const on = (platform: string, own = {}) => new PlatformPathProvider({ platform }, { ...directories, ...own });

// A database path keeps "#" and the decoded space, while an address needs "%23" and "%20". Empty
// and "." segments fall away, and backslashes separate like slashes.
test.each([
  ['Android', '/storage/my app/maps/#1.gpkg', 'file:///storage/my%20app/maps/%231.gpkg'],
  ['iOS', '/var/Documents/NoCloud/maps/#1.gpkg', 'file:///var/Documents/NoCloud/maps/%231.gpkg'],
  ['Windows Phone', 'maps/#1.gpkg', 'ms-appdata:///local/maps/%231.gpkg'],
])('on %s databases have paths and files have addresses', (platform, dataPath, filePath) => {
  expect(on(platform).getDataPath('/./maps//#1.gpkg')).toBe(dataPath);
  expect(on(platform).getFilePath('maps\\#1.gpkg')).toBe(filePath);
});

// "%2e%2e" is not literally "..", so it passes the check on segments. Escaping its percent signs
// to "%25" keeps the address from being read as a step upwards.
test('a directory on the web stays an address, in which no escape leads up', () => {
  const paths = on('Android', { externalDataDirectory: 'https://app.example/data/' });
  expect(paths.getDataPath('%2e%2e/a b')).toBe('https://app.example/data/%252e%252e/a%20b');
});

// "/C:/a" is refused because its first non-empty segment, "C:", looks like a scheme; "/./" because
// no segment is left.
test.each(['../a', 'maps/../../a', 'maps\\..\\..\\a', 'file:///etc/a', '/C:/a', 'c:a', '/./'])(
  '%s is refused',
  (path) => {
    expect(() => on('windows').getDataPath(path)).toThrow('has to name a file in the data directory');
    expect(() => on('Android').getFilePath(path)).toThrow('has to name a file in the data directory');
  },
);

test('other platforms have no databases', () => {
  expect(on('browser').getFilePath('a')).toBe('a');
  expect(() => on('browser').getDataPath('a')).toThrow('InvalidArgument: platform is not supported');
});

test.each([
  ['Android', '/storage/a.mp4', 'file:///storage/a.mp4'],
  ['Android', 'https://app.example/a.mp4', 'https://app.example/a.mp4'],
  ['iOS', '/private/var/a.mov', 'file:///var/a.mov'],
  ['windows', '/a.mp4', 'local'],
])('on %s the recording %s is loaded from %s', (platform, fullPath, expected) => {
  expect(new FileEntryPlatformPathResolver({ platform }).getPath({ fullPath, localURL: 'local' })).toBe(
    expected,
  );
});
