/** Without its fragment, too. */
export const withoutQuery = (address: string): string => address.replace(/[?#].*/s, '');

/** For the log: the addresses in a text, without a name and a password ahead of their hosts. */
export const withoutLogins = (text: string): string => text.replace(/\/\/[^\s/]*@/g, '//');

/** Appends to the path; a query and a fragment stay behind it. */
export function appendPath(url: string, path: string): string {
  const end = url.search(/[?#]/);
  return end === -1 ? url + path : url.slice(0, end) + path + url.slice(end);
}
