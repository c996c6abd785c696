import '../view/styles/main.css';
import { installApiEntry } from '../api/entry';
import { createSideBarButton } from '../controls/side-bar-button';
import { createPlatform } from '../device/platform';
import { onFirstUse } from '../kernel/first-use';
import { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import { createStartUp } from '../startup';
import type { Edition } from './edition';

const logger = getLogger('main');

/** All that a page's entry calls. The edition's code is loaded with the map's, so it never delays the first screen. */
export function startPage(loadEdition: () => Promise<Edition>): void {
  // The customization script, which the page runs next, registers with this.
  const jzt = installApiEntry();
  const lifetime = new Lifetime();
  const mapCode = onFirstUse(lifetime, () => Promise.all([import('./map-application'), loadEdition()]));
  const prepareMap = () => mapCode().catch(logFailure(logger, 'Preparing the map application'));

  createStartUp({
    lifetime,
    device: createPlatform({ lifetime }),
    createSideBarButton,
    async loadApplication(...inputs) {
      const [{ createMapApplication }, edition] = await mapCode();
      return createMapApplication(...inputs, edition);
    },
    startCustomization: jzt.__start,
  })
    .then(() => requestAnimationFrame(() => setTimeout(prepareMap)))
    .catch((error) => logger.fatal('The start failed', error));
}
