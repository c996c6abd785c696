import DOMPurify from 'dompurify';
import { escapeXml } from '../kernel/xml';
import { translateSpokenNames } from './spoken-names';

const cleaner = DOMPurify(window);

const rules = {
  FORBID_TAGS: ['style', 'form'],
  // These lift an element above the whole page, out of whatever holds it.
  FORBID_ATTR: ['popover', 'popovertarget', 'command', 'commandfor'],
};

const linkAttributes = ['href', 'xlink:href'];
const leavesPage = (address: string | null): boolean =>
  address !== null && !/^(#|mailto:|tel:)/i.test(address);

// The app is one page: a link that led away from it would end the user's work.
cleaner.addHook('afterSanitizeAttributes', (element) => {
  const links = linkAttributes.filter((name) => leavesPage(element.getAttribute(name)));
  if (links.length === 0) return;
  if (element.matches('a, area')) {
    element.setAttribute('target', '_blank');
    element.setAttribute('rel', 'noopener');
  } else if (!(element instanceof SVGElement)) {
    // Some browsers let any part of a formula be a link, which knows no other window. In SVG the address is a picture's.
    for (const name of links) element.removeAttribute(name);
  }
});

/**
 * The one way for markup from services, documents, features and scripts into the page: everything that could run,
 * send or restyle the page is taken out, and links open in a window of their own. Its own styles and classes stay, so
 * it may paint anywhere unless its holder is contained.
 */
export const cleanMarkup = (markup: string): string => cleaner.sanitize(markup, rules);

/** Fills the holder with cleaned markup that can't paint outside it. An inline holder needs a contained block around it. */
export function showMarkup<E extends HTMLElement>(holder: E, markup: string): E {
  holder.style.contain = 'paint';
  holder.innerHTML = cleanMarkup(markup);
  return holder;
}

/** Makes a text safe as content and as a quoted attribute of markup. */
export const escapeMarkup = escapeXml;

/** For the app's own templates, which need no cleaning. Their scripts stay inert, in the page too. */
export function parseTemplate(template: string): DocumentFragment {
  const holder = document.createElement('template');
  holder.innerHTML = template;
  translateSpokenNames(holder.content);
  return document.importNode(holder.content, true);
}
