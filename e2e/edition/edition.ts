import type { Edition } from '../../src/app/edition';
import { MergeEventListener } from '../../src/kernel/events';
import { createNotices, noticeModels } from './notices';
import { createReshaping } from './reshaping';

/**
 * An edition, built as a deployment builds its own: it changes no file of `src`. It is never shipped; the tests drive
 * it. Each file beside this one is one thing that it adds, and this one hands them over.
 */
export const edition: Edition = {
  models: noticeModels,

  extend(rooms, shared) {
    const notices = createNotices(rooms);
    const reshaping = createReshaping(rooms, shared);
    return {
      extendedSideBarPlugins: [notices.row, reshaping.row],
      extendedApplicationModeControllerMap: { editFeatureGeometry: reshaping.controllers },
      extendedMapSubmodeControllerManagerProperties: { notice: [notices.mode] },
      // A tap on a feature goes to the first, one on the bare map to the second.
      tapEventListener: (primary) => MergeEventListener(primary, notices.onTap, reshaping.onTap),
      getMapEventDispatcherExtendedTapListener: () => notices.onTap,
    };
  },
};
