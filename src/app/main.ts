import '../view/styles/main.css';
import { installApiEntry } from '../api/entry';
import { createSideBarButton } from '../controls/side-bar-button';
import { createPlatform } from '../device/platform';
import { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import { createStartUp } from '../startup';

// The customization script, which the page runs next, registers with this.
const jzt = installApiEntry();

const logger = getLogger('main');

/** A large part of the script runs here for the first time: not before the first screen shows, but before the map. */
const loadMapApplication = () => import('./map-application');
const prepareMapApplication = () =>
  loadMapApplication().catch(logFailure(logger, 'Preparing the map application'));

const lifetime = new Lifetime();
createStartUp({
  lifetime,
  device: createPlatform({ lifetime }),
  createSideBarButton,
  loadApplication: async (...inputs) => (await loadMapApplication()).createMapApplication(...inputs),
  startCustomization: jzt.__start,
})
  .then(() => requestAnimationFrame(() => setTimeout(prepareMapApplication)))
  .catch((error) => logger.fatal('The start failed', error));
