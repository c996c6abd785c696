/** Without its fragment, too. */
export const withoutQuery = (address: string): string => address.replace(/[?#].*/s, '');

/** For the log: the addresses in a text, without a name and a password ahead of their hosts. */
export const withoutLogins = (text: string): string => text.replace(/\/\/[^\s/]*@/g, '//');
