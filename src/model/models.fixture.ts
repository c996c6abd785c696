import { createModels, type Models } from './models';

/** The models of these documents, for a test or a measurement without a backend. */
export const modelsOf = (...documents: readonly object[]): Models =>
  createModels({
    assetsProvider: documents.map((document) => () => document),
    backendClient: async () => undefined,
  });
