import DOMPurify from 'dompurify';
import { escapeXml } from '../kernel/xml';
import { translateSpokenNames } from './spoken-names';

const cleaner = DOMPurify(window);

// The app is one page: a link that led away from it would end the user's work.
cleaner.addHook('afterSanitizeAttributes', (element) => {
  if (!(element instanceof HTMLAnchorElement) || !/^https?:/i.test(element.getAttribute('href') ?? ''))
    return;
  element.target = '_blank';
  element.rel = 'noopener';
});

/**
 * The one way for markup from services, documents, features and scripts into the page: everything that could run
 * or restyle the page is taken out, and links to other sites open in a window of their own.
 */
export const cleanMarkup = (markup: string): string => cleaner.sanitize(markup, { FORBID_TAGS: ['style'] });

/** Makes a text safe as content and as a quoted attribute of markup. */
export const escapeMarkup = escapeXml;

/** For the app's own templates, which need no cleaning. Their scripts stay inert, in the page too. */
export function parseTemplate(template: string): DocumentFragment {
  const holder = document.createElement('template');
  holder.innerHTML = template;
  translateSpokenNames(holder.content);
  return document.importNode(holder.content, true);
}
