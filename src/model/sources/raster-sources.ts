import { hasMethod, isAbsent } from '../../kernel/checks';
import { nullThenObject, objectOnly, plainRecordGiven, recordWith } from '../argument-checks';
import {
  type ArgumentCheck,
  field,
  id,
  kept,
  recordKind,
  referenceOrEmpty,
  requiredReference,
  type,
} from '../kit';
import type { DbServiceModel, QaptServiceModel } from '../services/services';
import { getMonikerByLayer, layerName, service } from './source-kit';

/** Descriptions of layers that the map shows as pictures. */

const wmsMembers = {
  id,
  type,
  service,
  layerName,
  featureTypeMetadata: referenceOrEmpty('readOnlyFeatureTypeMetadata'),
};

export const WmsLayerFsd = recordKind(
  'WmsLayerFsd',
  { type: 'wmsLayer', checks: nullThenObject(), keepsForm: true },
  wmsMembers,
  getMonikerByLayer,
);

/** A picture of the device that the image web server shows. */
export const WmsQuobeLayerFsd = recordKind(
  'WmsQuobeLayerFsd',
  { type: 'wmsQuobeLayer', checks: nullThenObject(), keepsForm: true },
  { ...wmsMembers, localFileInfo: requiredReference('localFileInfo') },
  getMonikerByLayer,
);

export const WmtsLayerFsd = recordKind(
  'WmtsLayerFsd',
  { type: 'wmtsLayer', checks: nullThenObject(), form: 'fixed' },
  { id, type, service, layerName },
);

export const SlippyMapLayerFsd = recordKind(
  'SlippyMapLayerFsd',
  { type: 'slippyMapLayer', checks: nullThenObject(), form: 'fixed' },
  { id, type, service, layerName },
);

export const HereLayerFsd = recordKind(
  'HereLayerFsd',
  { type: 'hereLayer', checks: objectOnly('', 'invalid') },
  { id, type, service, layerName },
);

const bingMapsChecks: ArgumentCheck = (asset, modelManager) => {
  plainRecordGiven(asset);
  if (isAbsent(modelManager)) throw new Error('InvalidArgument: modelManager has to be provided');
  if (!hasMethod(modelManager, 'getModel')) {
    throw new Error('InvalidArgument: modelManager has to be an object with getModel method');
  }
};

export const BingMapsLayerFsd = recordKind(
  'BingMapsLayerFsd',
  { type: 'bingMapsLayer', checks: bingMapsChecks },
  { id, service, type, layerName, imagerySet: field<string>(), culture: field<string>() },
);

/** An item of a published map's legend, as its service names it. */
export interface QaptLegendEntry {
  readonly Id: number;
  readonly LegendId: number;
}

export const QaptLayerFsd = recordKind(
  'QaptLayerFsd',
  { type: 'qaptLayer', checks: nullThenObject(), form: 'fixed' },
  {
    id,
    type,
    service: requiredReference('service').of<QaptServiceModel>(),
    legendEntries: field<QaptLegendEntry[]>(),
  },
  {
    getMoniker: async (model: {
      getService(): Promise<QaptServiceModel>;
      getLegendEntries(): Promise<QaptLegendEntry[] | undefined>;
    }) => {
      const publisher = await model.getService();
      const entries = (await model.getLegendEntries()) ?? [];
      const items = entries.map((entry) => Object.values(entry).join('|')).join(';');
      return `${await publisher.getApplication()};${await publisher.getUrl()};${items}`;
    },
  },
);

export const ZentroPlatformWmsLayerFsd = recordKind(
  'ZentroPlatformWmsLayerFsd',
  { type: 'zentroPlatformWms', checks: nullThenObject(''), form: 'fixed' },
  {
    id,
    type,
    service,
    layerName,
    extent: field<number[]>(),
    extentCrs: field<string>(),
    nativeCrses: field<string[]>(),
    isPublished: field<boolean>().as('isPublished'),
    zentroPlatformId: field<string>(),
    displayName: field<string>(),
    isShared: field<boolean>().as('isShared'),
    ownerId: field<string>(),
    isPromoted: field<boolean>().as('isPromoted'),
  },
);

export const SimpleImage = recordKind(
  'SimpleImage',
  { type: 'simpleImageFile', checks: nullThenObject(''), form: 'fixed' },
  { id, type, service, displayName: field<string>() },
);

/** Tiles that a local database holds. */
export const DbTileLayerFsd = recordKind(
  'DbTileLayerFsd',
  { type: 'dbTileLayer', checks: recordWith(), keepsForm: true },
  { id, type, service: requiredReference('service').of<DbServiceModel>(), layerName },
  {
    getMoniker: kept(
      async (model: { getService(): Promise<DbServiceModel>; getLayerName(): Promise<string | undefined> }) =>
        `{${await (await model.getService()).getConnectionString()}}${await model.getLayerName()}`,
    ),
  },
);

const preferredStyleNames = [
  'ZelqTrueColorImageChainProvider',
  'ZelqTrueColourImageChainProvider',
  'ZelqTrueColorImageChain',
  'ZelqTrueColourImageChain',
  'ZelqPanchromaticImageChainProvider',
  'ZelqPanchromaticImageChain',
  'TrueColorImageChainProvider',
  'TrueColourImageChainProvider',
  'TrueColorImageChain',
  'TrueColourImageChain',
  'PanchromaticImageChainProvider',
  'PanchromaticImageChain',
  'ShadedReliefImageChainProvider',
  'ShadedReliefImageChain',
];

/** Which of an image web server's styles suit a picture, the best first. */
export class WmsPrefferedStyle {
  readonly getPrefferedStyleNames = (styleNames: readonly string[]): string[] =>
    preferredStyleNames.filter((name) => styleNames.includes(name));
}
