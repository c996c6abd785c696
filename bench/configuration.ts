import { sampleConfiguration } from '../src/model/sample';
import type { ConfigurationDocument } from '../src/model/schema';

type Entries = ConfigurationDocument['legends'][number]['entries'];

/** The sample, cut down to one workspace whose legend holds these entries. */
export function configurationWith(address: string, entries: Entries = []): ConfigurationDocument {
  const sample = sampleConfiguration(address);
  return {
    ...sample,
    legends: [{ id: 'world', name: 'World', entries }],
    workspaces: [sample.workspaces[0]!],
    mapCompositions: [],
  };
}
