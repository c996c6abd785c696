/*
 * Runs the provider through addresses it completes and addresses it refuses. The accepted cases
 * ask once before any address is set and once after a second one, so both the waiting and the
 * replacing are covered.
 */
import { expect, it } from 'vitest';
import { WorkspaceConfigUrlProvider } from './workspace-config-url';

/**
 * The stamp is the current time in milliseconds, 13 digits long, so it is masked to make results
 * comparable.
 */
const withoutTime = async (url: Promise<string>) => (await url).replace(/v=\d{13}/, 'v=now');

it.each([
  ['setUrl', 'HTTPS://maps.example/A.json?x=1#top', 'https://maps.example/A.json?x=1&v=now#top'],
  ['setUrl', 'maps.example/a.json', 'http://maps.example/a.json?v=now'],
  ['setLocalPath', 'data/a.json', 'data/a.json?v=now'],
] as const)(
  '%s takes %s; who asked before keeps it when another is set',
  async (setter, address, expected) => {
    const provider = new WorkspaceConfigUrlProvider();
    // Asked before an address exists, so this promise settles with the first address set, not with
    // 'other.json'.
    const waiting = provider.getUrl();
    provider[setter](address);
    provider.setLocalPath('other.json');
    expect(await withoutTime(waiting)).toBe(expected);
    expect(await withoutTime(provider.getUrl())).toBe('other.json?v=now');
  },
);

it.each([
  ['setUrl', 'ftp://maps.example/a.json'],
  ['setUrl', 'https://maps.example'],
  ['setUrl', ''],
  ['setLocalPath', 'https://maps.example/a.json'],
  ['setLocalPath', '?x=1'],
] as const)('%s refuses "%s"', (setter, address) => {
  expect(() => new WorkspaceConfigUrlProvider()[setter](address)).toThrow('InvalidArgument: ');
});
