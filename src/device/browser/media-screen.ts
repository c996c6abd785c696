/// <reference types="vite/client" />
import closeIcon from 'lucide-static/icons/x.svg?raw';
import { Lifetime } from '../../kernel/lifetime';

/**
 * The bare selectors such as "button" and "svg" touch nothing on the page, because the constructor
 * puts them into a shadow root. The grid display belongs to the open dialog alone: on a plain
 * "dialog" it would overrule the browser's own rule that hides a closed one.
 */
const styles = `
  dialog {
    box-sizing: border-box; width: 100vw; height: 100dvh; max-width: none; max-height: none;
    margin: 0; padding: 0; border: 0; background: #111; color: #fff; font: 1.125rem/1.4 system-ui, sans-serif;
  }
  dialog[open] { display: grid; grid-template-rows: 1fr auto; }
  .stage { display: grid; place-items: center; min-height: 0; text-align: center; }
  .stage > * { max-width: 100%; max-height: 100%; min-height: 0; }
  .stage > video { width: 100%; height: 100%; object-fit: contain; }
  .bar { display: flex; justify-content: center; gap: 24px; padding: 16px 16px max(16px, env(safe-area-inset-bottom)); }
  button {
    display: grid; place-items: center; width: 64px; height: 64px; border: 2px solid #fff; border-radius: 50%;
    background: none; color: inherit; cursor: pointer;
  }
  button:focus-visible { outline: 3px solid #6cf; outline-offset: 3px; }
  svg { width: 28px; height: 28px; }
`;

/** A stage above a bar of large buttons, over the whole page. What it uses ends with its lifetime. */
export class MediaScreen {
  readonly lifetime = new Lifetime();
  private readonly stage = createElement('div', { className: 'stage' });
  private readonly bar = createElement('div', { className: 'bar' });

  constructor(label: string) {
    const host = document.createElement('div');
    // Escape closes a modal dialog without any button. The close event brings that way out to the
    // same end of the lifetime as the Close button.
    const dialog = createElement('dialog', { ariaLabel: label, onclose: () => this.lifetime.end() });
    dialog.append(this.stage, this.bar);
    host.attachShadow({ mode: 'open' }).append(createElement('style', { textContent: styles }), dialog);
    document.body.append(host);
    this.lifetime.add(() => host.remove());
    this.addButton(closeIcon, 'Close', () => this.lifetime.end());
    // On a device such a screen is another app's, and the page behind it hears nothing of the back button.
    const takeBackPress = (event: Event) => {
      event.stopImmediatePropagation();
      this.lifetime.end();
    };
    // Capturing on the window comes before the document's listeners, even for an event fired on
    // the document that doesn't bubble. So the app behind the screen doesn't go back as well.
    this.lifetime.listen(window, 'backbutton', takeBackPress, { capture: true });
    dialog.showModal();
  }

  show(content: Element | string): void {
    // A string becomes a text node, so markup in it is shown and not parsed.
    this.stage.replaceChildren(content);
  }

  addButton(icon: string, label: string, onclick: () => void): HTMLButtonElement {
    const button = createElement('button', { innerHTML: icon, ariaLabel: label, title: label, onclick });
    // Each new button goes to the front, so Close, which the constructor adds, stays last in the
    // row.
    this.bar.prepend(button);
    return button;
  }
}

export const createElement = <K extends keyof HTMLElementTagNameMap>(
  name: K,
  members: Partial<HTMLElementTagNameMap[K]>,
): HTMLElementTagNameMap[K] => Object.assign(document.createElement(name), members);

/** Runs a task on a screen of its own; closing the screen fails the task. */
export async function onScreen<T>(label: string, task: (screen: MediaScreen) => Promise<T>): Promise<T> {
  const screen = new MediaScreen(label);
  const closed = new Promise<never>((_resolve, reject) => {
    screen.lifetime.add(() => reject(new Error('The screen was closed')));
  });
  try {
    // Closing the screen only settles the race: the task itself runs on unless it watches the
    // lifetime. When the task wins, the later rejection of "closed" is already handled by the
    // race.
    return await Promise.race([task(screen), closed]);
  } finally {
    screen.lifetime.end();
  }
}
