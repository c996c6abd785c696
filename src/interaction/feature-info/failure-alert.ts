import type { Lifetime } from '../../kernel/lifetime';
import { escapeMarkup } from '../../view/markup';
import type { Shell } from '../control';
import type { FoundFeatures, LayerNamer } from './completion';

export interface FailureAlertInputs {
  readonly shell: Pick<Shell, 'dialogController' | 'i18nControlsTranslator'>;
  readonly nameLayer: LayerNamer;
  readonly lifetime: Lifetime;
}

const alertId = 'feature-info-failure-alert';
const readingTime = 6000;
/** More would cover a phone's map. */
const mostNames = 4;

/** Names the layers that a tap got nothing from, lest their failure be taken for "nothing stands here". */
export class FailureAlert {
  /** The monikers of the sources that the user knows to be failing. */
  private told = new Set<string>();
  private shown: Lifetime | undefined;

  constructor(private readonly inputs: FailureAlertInputs) {}

  /**
   * Beside something that was found, a layer is named once and then not until it has answered again: without a
   * network, the local layers of a map are to be read in peace.
   */
  async tell(failed: readonly FoundFeatures[], isAnyShown: boolean): Promise<void> {
    const { shell, nameLayer, lifetime } = this.inputs;
    const isNews = failed.some(({ moniker }) => !isAnyShown || !this.told.has(moniker));
    this.told = new Set(failed.map(({ moniker }) => moniker));
    if (!isNews) return;

    this.hide();
    const shown = lifetime.child();
    this.shown = shown;
    const text = (group: string, key: string) =>
      shell.i18nControlsTranslator.getTranslation(`Bootstrap.Mobile.${group}`, key);
    const names = await Promise.all(
      failed.map(async ({ dataset }) => (await nameLayer(dataset)) || text('FeaturesPanel', 'Unnamed layer')),
    );
    if (shown.hasEnded) return;
    const more = names.length > mostNames ? ` (+${names.length - mostNames})` : '';
    const list = escapeMarkup(names.slice(0, mostNames).join(', ') + more);
    const message = `${text('FeaturesPanel', 'Could not read what is here in these layers:')} ${list}`;
    shell.dialogController.showAlert(
      message,
      text('Common', 'Warning'),
      alertId,
      'warning',
      true,
      readingTime,
    );
    shown.add(() => shell.dialogController.hideAlertById(alertId));
  }

  readonly hide = (): void => this.shown?.end();
}
