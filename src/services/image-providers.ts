import { checkIfIsNonEmptyString, checkIfIsObject, checkThat } from '../kernel/checks';

export interface ImageProvider {
  /** The text that is loaded as the image: an address or a data address. Nothing when a store has no such image. */
  getImage(imageReference: string): Promise<string | undefined>;
}

/** Providers by what a reference begins with, in front of its first ":" or "/". */
export type ImageProviderMap = Readonly<Record<string, ImageProvider>>;

/** For references that the page can load as they are. */
const simpleImageProvider: ImageProvider = {
  async getImage(imageReference) {
    checkIfIsNonEmptyString('imageReference', imageReference);
    return imageReference;
  },
};

export class DispatchingImageProvider implements ImageProvider {
  constructor(private readonly imageProviderMap: ImageProviderMap) {
    checkIfIsObject('imageProviderMap', imageProviderMap);
  }

  readonly getImage = async (imageReference: string): Promise<string | undefined> => {
    checkIfIsNonEmptyString('imageReference', imageReference);
    const [, provider] =
      Object.entries(this.imageProviderMap).find(
        ([key]) => imageReference.startsWith(`${key}:`) || imageReference.startsWith(`${key}/`),
      ) ?? [];
    checkThat(provider !== undefined, `Not supported image reference provided: ${imageReference}`);
    return provider.getImage(imageReference);
  };
}

/** Finds the pictures of styles: on the web, among the app's resources, and wherever the further providers do. */
export const createImageProvider = (extendedImageProviderMap: ImageProviderMap): ImageProvider =>
  new DispatchingImageProvider({
    http: simpleImageProvider,
    https: simpleImageProvider,
    resources: simpleImageProvider,
    ...extendedImageProviderMap,
  });
