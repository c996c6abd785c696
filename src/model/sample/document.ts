import type { ConfigurationDocument } from '../schema';

/** The sample fills every list of the document. */
export type Sample = Required<Omit<ConfigurationDocument, 'activeMode' | `${string}Style`>>;
