import * as ko from 'knockout';
import { checkIfIsArray, InvalidArgument } from '../kernel/checks';
import type { Translator } from '../kernel/contracts';

export type TextWriter = (node: Node, text: string) => void;

/** Writes the text as the node's whole content. */
export const TextUpdate: TextWriter = (node, text) => ko.utils.setTextContent(node, text);

/** Registers a binding that shows the translation of [group path, key], also on "ko" comments. */
export function I18nBinding(bindingName: string, translator: Translator, writer: TextWriter): void {
  ko.bindingHandlers[bindingName] = {
    update(node: Node, valueAccessor: () => unknown) {
      const value = valueAccessor();
      checkIfIsArray('value', value);
      if (value.length !== 2) throw new InvalidArgument('value must have exactly 2 items');
      const [group, key] = value as [string, string];
      writer(node, translator.getTranslation(group, key));
    },
  };
  ko.virtualElements.allowedBindings[bindingName] = true;
}
