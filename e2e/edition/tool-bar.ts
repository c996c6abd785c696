/*
 * Builds a bar from a record: each key becomes the text of a button and each value what a click on
 * it runs. Listeners and bar hang on the lifetime, so a caller has nothing to remove by itself.
 */
import './tool-bar.css';
import type { Lifetime } from '../../src/kernel/lifetime';
import { getLogger, logFailure } from '../../src/kernel/logging';
import { cleanMarkup } from '../../src/view/markup';
import { pageElement } from '../../src/view/page-element';

const logger = getLogger('ToolBar');

/** Shows buttons in the page's spare bar until the lifetime ends. Answers what writes markup into the line below them. */
export function showToolBar(actions: Readonly<Record<string, () => Promise<unknown>>>, lifetime: Lifetime) {
  const bar = Object.assign(document.createElement('div'), { className: 'tool-bar' });
  for (const [name, act] of Object.entries(actions)) {
    const button = Object.assign(document.createElement('button'), { type: 'button', textContent: name });
    // A rejected action is only logged, under the button's name; the user sees nothing unless the
    // action tells it.
    lifetime.listen(button, 'click', () => act().catch(logFailure(logger, name)));
    bar.append(button);
  }
  const line = bar.appendChild(document.createElement('output'));
  pageElement('measure-bar').append(bar);
  lifetime.add(() => bar.remove());
  return (markup: string): void => {
    // Each call replaces the whole line.
    line.innerHTML = cleanMarkup(markup);
  };
}
