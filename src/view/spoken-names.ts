import type { Translator } from '../kernel/contracts';

/** The page and its templates give `aria-label` in English, which is also its key among the texts. */

let translator: Translator | undefined;

/** Like the bindings of texts, this holds for the whole page. */
export function takeSpokenNamesFrom(texts: Translator): void {
  translator = texts;
}

/** For the app's own markup, once, before it is bound. */
export function translateSpokenNames(root: ParentNode): void {
  if (translator === undefined) return;
  for (const element of root.querySelectorAll('[aria-label]')) {
    const name = translator.getTranslation('Bootstrap.SpokenNames', element.getAttribute('aria-label')!);
    element.setAttribute('aria-label', name);
  }
}
