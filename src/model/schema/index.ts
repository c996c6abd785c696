import { createCheck } from './check';
import { configurationSchema } from './document';

/** Tells what is wrong with a configuration document. The caller logs it and uses the document all the same. */
export const validateConfiguration = createCheck(configurationSchema);

export type { Schema, ValueOf } from './authoring';
export { createCheck } from './check';
export { type ConfigurationDocument, configurationSchema } from './document';
