/** The address with these parameters, named in lower case, in place of its own of the same names in any case. */
export function withParameters(url: string, parameters: Readonly<Record<string, unknown>>): string {
  const address = new URL(url, location.href);
  const names = Object.keys(parameters);
  for (const name of [...address.searchParams.keys()]) {
    if (names.includes(name.toLowerCase())) address.searchParams.delete(name);
  }
  for (const [name, value] of Object.entries(parameters)) address.searchParams.append(name, String(value));
  return address.href;
}
