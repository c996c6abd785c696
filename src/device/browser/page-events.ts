/**
 * The events that a shell fires on the page's document. Readiness also reaches listeners that are added after
 * it, and the browser's Back button belongs to the app as soon as something listens to "backbutton".
 */
export function announceDeviceEvents(page: Document, view: Window): void {
  for (const type of ['online', 'offline']) {
    view.addEventListener(type, () => page.dispatchEvent(new Event(type)));
  }

  let isReady = false;
  let isBackButtonHeld = false;
  page.addEventListener = function addEventListener(
    this: Document,
    type: string,
    listener: EventListenerOrEventListenerObject,
    options?: boolean | AddEventListenerOptions,
  ) {
    if (type === 'deviceready' && isReady) {
      const latecomer = new EventTarget();
      latecomer.addEventListener(type, listener, options);
      queueMicrotask(() => latecomer.dispatchEvent(new Event(type)));
      return;
    }
    if (type === 'backbutton' && !isBackButtonHeld) {
      isBackButtonHeld = true;
      holdBackButton(page, view);
    }
    Document.prototype.addEventListener.call(this, type, listener, options);
  };

  const announce = () => {
    isReady = true;
    page.dispatchEvent(new Event('deviceready'));
  };
  if (page.readyState === 'loading') page.addEventListener('DOMContentLoaded', announce, { once: true });
  else queueMicrotask(announce);
}

/** Keeps one history entry ahead of the page's own, so that going back stays on the page and can be told. */
function holdBackButton(page: Document, view: Window): void {
  const hold = () => view.history.pushState(null, '');
  hold();
  view.addEventListener('popstate', () => {
    hold();
    page.dispatchEvent(new Event('backbutton'));
  });
}
