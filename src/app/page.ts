import '../view/styles/main.css';
import { installApiEntry } from '../api/entry';
import { createSideBarButton } from '../controls/side-bar-button';
import { createPlatform } from '../device/platform';
import { onFirstUse } from '../kernel/first-use';
import { Lifetime } from '../kernel/lifetime';
import { getLogger, logFailure } from '../kernel/logging';
import { createStartUp, loadEncryption, type StartParts } from '../startup';
import type { Edition } from './edition';
import { type BuiltScripts, ScriptLoader } from './script-loader';

declare const builtScripts: BuiltScripts;

const logger = getLogger('main');

/** All that a page's entry calls. The edition's code is loaded with the map's, so it never delays the first screen. */
export function startPage(loadEdition: () => Promise<Edition>): void {
  // The customization script, which the page runs next, registers with this.
  const jzt = installApiEntry();
  const lifetime = new Lifetime();
  const scripts = new ScriptLoader(builtScripts, (document.currentScript as HTMLScriptElement).src);
  const mapCode = onFirstUse(lifetime, () => Promise.all([import('./map-application'), loadEdition()]));
  const apiCode = async () => {
    const [{ loadApi }] = await mapCode();
    // Only the deployment's scripts need it.
    if (jzt.__callbacks.length > 0) await scripts.patiently(loadApi);
  };
  const prepareMap = () =>
    Promise.all([loadEncryption(), apiCode()]).catch(logFailure(logger, 'Preparing the map application'));

  createStartUp({
    lifetime,
    device: createPlatform({ lifetime }),
    createSideBarButton,
    async loadApplication(document, shell, mapLifetime) {
      mapLifetime.subscribe(scripts.failures, () => tellOfMissingScript(shell));
      const [{ createMapApplication }, edition] = await mapCode();
      return createMapApplication(document, shell, mapLifetime, edition, scripts);
    },
    prepareApplication: prepareMap,
    async startCustomization(version) {
      // A script's time to answer begins when it has its API.
      await apiCode();
      return jzt.__start(version);
    },
  })
    .then(() => requestAnimationFrame(() => setTimeout(prepareMap)))
    .catch((error) => logger.fatal('The start failed', error));
}

function tellOfMissingScript({ dialogController, i18nControlsTranslator }: StartParts): void {
  const text = (key: string) => i18nControlsTranslator.getTranslation('Bootstrap.Mobile.Common', key);
  const message = text(
    'A part of the application could not be loaded. Please try again, or start the application anew.',
  );
  dialogController.showAlert(message, text('Error'), 'missing-script-alert', 'danger', true, 10_000);
}
