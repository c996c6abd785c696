/** Which towns have media, and how their features refer to them. */

export const blobsPath = '/blobs';

const kinds = {
  photo: { title: 'Photo', type: 'photo', contentType: 'image/jpeg' },
  recording: { title: 'Recording', type: 'audio', contentType: 'audio/wav' },
  report: { title: 'Report', type: 'attachment', contentType: 'application/pdf' },
  signature: { title: 'Checked by', type: 'signature', contentType: 'image/svg+xml' },
} as const;
export type MediaKey = keyof typeof kinds;

type Properties = Readonly<Record<string, string | number>>;

export const contentTypeOf = (key: MediaKey): string => kinds[key].contentType;

/** As a configuration describes them, after the town's other attributes. */
export const mediaAttributes = (address: string) =>
  Object.fromEntries(
    Object.entries(kinds).map(([key, kind], at) => [
      key,
      { ...kind, index: 10 + at, serviceUrl: address + blobsPath },
    ]),
  );

export const mediaKeys = Object.keys(kinds) as MediaKey[];

/** Capitals and Poland's large cities have a photo. */
function mediaOf({ name, country, population, capital }: Properties): MediaKey[] {
  if (country === 'Poland' && name === 'Warsaw') return ['photo', 'report', 'signature'];
  if (country === 'Poland' && name === 'Kraków') return ['photo', 'recording'];
  return capital === 'yes' || (country === 'Poland' && Number(population) > 300_000) ? ['photo'] : [];
}

/** References name their service by its whole address, which only a request tells. */
export function referencesOf(town: Properties, address: string): Properties {
  const keys = mediaOf(town);
  const references = keys.map((key) => [
    key,
    JSON.stringify({
      id: `${key}-${town.id}`,
      properties: { contentType: contentTypeOf(key) },
      serviceUrl: address + blobsPath,
      version: '0.1',
    }),
  ]);
  // An empty text, unlike no value, is a field that takes a file.
  return { ...(keys.length > 0 && { report: '' }), ...Object.fromEntries(references) };
}
