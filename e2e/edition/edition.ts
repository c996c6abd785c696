import type { Edition } from '../../src/app/edition';
import { MergeEventListener } from '../../src/kernel/events';
import { createAttributes } from './attributes';
import { createCamps } from './camps';
import { createMeasuring } from './measuring';
import { createNotices, noticeModels } from './notices';
import { createReshaping } from './reshaping';
import { createSelecting } from './selecting';

/**
 * An edition, built as a deployment builds its own: it changes no file of `src`. It is never shipped; the tests drive
 * it. Each file beside this one is one thing that it adds, and this one hands them over.
 */
export const edition: Edition = {
  models: noticeModels,

  extend(rooms, shared) {
    const notices = createNotices(rooms);
    const reshaping = createReshaping(rooms, shared);
    const selecting = createSelecting(rooms, shared);
    const measuring = createMeasuring(rooms, shared);
    const camps = createCamps(rooms);
    const attributes = createAttributes(rooms, shared);
    return {
      extendedSideBarPlugins: [notices.row, reshaping.row, selecting.row, measuring.row, camps.row],
      extendedApplicationModeControllerMap: {
        editFeatureGeometry: reshaping.controllers,
        selection: [selecting.mode],
      },
      extendedMapSubmodeControllerManagerProperties: {
        featureInfo: [attributes.mode],
        notice: [notices.mode],
        measure: measuring.controllers,
      },
      // A tap on a feature goes to the first, one on the bare map to the second.
      tapEventListener: (primary) =>
        MergeEventListener(primary, notices.onTap, reshaping.onTap, measuring.onTap),
      getMapEventDispatcherExtendedTapListener: () => MergeEventListener(notices.onTap, measuring.onTap),
      holdEventListener: (primary) => MergeEventListener(primary, measuring.onHold, attributes.onHold),
      getMapEventDispatcherExtendedHoldListener: () => measuring.onHold,
    };
  },
};
