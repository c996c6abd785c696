/*
 * Defines the form of the client settings, searches and synchronization; the static types of these
 * records follow from the same schemas.
 */
import { anyRecord, between, boolean, choice, closed, listOf, number, open, ref, text } from './authoring';

export const mapConfiguration = closed({ id: text }, { minHeight: number, maxHeight: number });

export const cameraDevice = closed({ quality: between(0, 100) });

/**
 * ref takes the definition's name from the constant, so renaming mapConfiguration or cameraDevice
 * also changes the $ref.
 */
export const clientConfiguration = open(
  {},
  {
    id: text,
    use3d: boolean,
    fallback: boolean,
    useProxy: boolean,
    backendUrl: text,
    mapConfiguration: ref({ mapConfiguration }),
    cameraDevice: ref({ cameraDevice }),
  },
);

export const customConfiguration = open({}, { id: text, properties: anyRecord });

export const searchable = closed(
  { id: text, name: text, dataset: text },
  { anyTextSupport: boolean, anyTextProperties: listOf(text) },
);

/**
 * The corners of bbox are texts: '18.5' passes, 18.5 does not.
 */
export const synchronizationItem = closed(
  {
    localFsd: text,
    remoteFsd: text,
    service: text,
    options: open({}, { outputCrs: text, bbox: listOf(text) }),
  },
  { id: text, mode: choice('continuous', 'once') },
);
