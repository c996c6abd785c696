import { appendPath } from '../../kernel/addresses';
import { isAbsent, type PlainObject } from '../../kernel/checks';

/**
 * Addresses that service models work out from the configured one. Tile addresses are kept in the record, so that
 * every later model of the same record answers the same.
 */

/** The first of an address lists its subdomains. */
const braceGroup = /\{([^}]+)\}/;
const tilePath = '{z}/{x}/{y}';

function keep<T>(asset: PlainObject, key: string, derive: () => T): T {
  if (isAbsent(asset[key])) asset[key] = derive();
  return asset[key] as T;
}

export const wmtsTileUrl = (asset: PlainObject): string =>
  keep(asset, 'transformedUrl', () => (asset.url as string).replace(braceGroup, '{s}'));

export const wmtsSubdomains = (asset: PlainObject): string[] =>
  keep(asset, 'subdomains', () => {
    const url = asset.url as string;
    return braceGroup.exec(url)?.[1]?.split(',') ?? [hostOf(url)];
  });

export const wmtsCapabilitiesUrl = (asset: PlainObject): string =>
  keep(asset, 'capabilitiesUrl', () => {
    const [subdomain] = wmtsSubdomains(asset);
    return subdomain === undefined ? wmtsTileUrl(asset) : wmtsTileUrl(asset).replace('{s}', subdomain);
  });

const hostOf = (url: string): string => new URL(url, globalThis.location?.href).hostname;

/** "{s}", a tile's level, column and row and the screen's density are placeholders already, and no lists. */
function listedSubdomains(url: string): string[] | undefined {
  const group = braceGroup.exec(url)?.[1];
  return group === undefined || /^([rsxyz]|-y)$/.test(group) ? undefined : group.split(',');
}

export const osmTileUrl = (asset: PlainObject): string | undefined =>
  isAbsent(asset.url)
    ? undefined
    : keep(asset, 'transformedUrl', () => {
        const configured = asset.url as string;
        const url = listedSubdomains(configured) ? configured.replace(braceGroup, '{s}') : configured;
        if (/\{-?[xyz]\}/.test(url)) return url;
        return appendPath(url, `${/^[^?#]*\/([?#]|$)/.test(url) ? '' : '/'}${tilePath}.png`);
      });

export const osmSubdomains = (asset: PlainObject): string[] =>
  isAbsent(asset.url)
    ? []
    : keep(asset, 'subdomains', () => listedSubdomains(asset.url as string) ?? ['a', 'b', 'c']);

/** The address below which an image web server has its services. */
export function imageServerBase(url: string): string {
  const wmsPath = url.indexOf('ogc/wms');
  return wmsPath === -1 ? url.replace(/\/$/, '') : url.slice(0, wmsPath - 1);
}

/** An address found in a downloaded document, seen from the address of that document. */
export function resolveAgainst(documentUrl: string, address: string): string {
  if (address.includes('://')) return address;
  if (address.startsWith('/')) return (/^.*?:\/\/[^/]*/.exec(documentUrl)?.[0] ?? '') + address;
  return `${documentUrl.slice(0, documentUrl.lastIndexOf('/'))}/${address}`;
}
