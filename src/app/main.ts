import '../view/styles/main.css';
import { installApiEntry } from '../api/entry';
import { createSideBarButton } from '../controls/side-bar-button';
import { createPlatform } from '../device/platform';
import { Lifetime } from '../kernel/lifetime';
import { getLogger } from '../kernel/logging';
import { createStartUp } from '../startup';
import { createMapApplication } from './map-application';

// The customization script, which the page runs next, registers with this.
const jzt = installApiEntry();

const lifetime = new Lifetime();
createStartUp({
  lifetime,
  device: createPlatform({ lifetime }),
  createSideBarButton,
  loadApplication: createMapApplication,
  startCustomization: jzt.__start,
}).catch((error) => getLogger('main').fatal('The start failed', error));
