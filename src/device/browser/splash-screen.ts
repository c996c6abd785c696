/*
 * Shows the page's title over everything until it is hidden, which also tells the caller.
 */
import type { SplashScreen } from '../bridge';
import { createElement } from './media-screen';

/** Covers the page from now on, until the app's first screen is there. */
export function showSplashScreen(page: Document, onHidden: () => void): SplashScreen {
  const element = createElement('div', { textContent: page.title, role: 'status' });
  Object.assign(element.style, {
    position: 'fixed',
    inset: '0',
    zIndex: '2147483647',
    display: 'grid',
    placeItems: 'center',
    background: '#fff',
    color: '#222',
    font: '600 1.5rem system-ui, sans-serif',
  });
  // The body is null while the head is still being parsed. Showing twice moves the one element and
  // makes no second cover.
  const show = () => (page.body ?? page.documentElement).append(element);
  show();
  const hide = () => {
    element.remove();
    onHidden();
  };
  return { show, hide };
}
