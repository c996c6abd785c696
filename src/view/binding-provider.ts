import type { BindingAccessors, BindingContext, IBindingProvider } from 'knockout';
import { type ExpressionMember, parseMembers } from './expression';

const commentPattern = /^\s*ko\s+(.+)$/s;

/** Reads the bindings of elements and of "ko" comments, without generating code as the kit's own provider does. */
export class ExpressionBindingProvider implements IBindingProvider {
  readonly nodeHasBindings = (node: Node): boolean => bindingsText(node) !== undefined;

  readonly getBindingAccessors = (node: Node, context: BindingContext): BindingAccessors => {
    const text = bindingsText(node);
    if (text === undefined) return none;
    const data = context.$data ?? {};
    const scope = [Object(data), context, { $context: context, $element: node }];
    return Object.fromEntries(parseMembers(text).map((member) => [member[0], accessor(member, scope, text)]));
  };
}

// The kit takes this for a node without bindings; its types know only the other case.
const none = null as unknown as BindingAccessors;

function bindingsText(node: Node): string | undefined {
  if (node instanceof Element) return node.getAttribute('data-bind') ?? undefined;
  return node instanceof Comment ? commentPattern.exec(node.data)?.[1] : undefined;
}

/** The kit names a failing binding by the text of its accessor. */
const accessor = ([, read]: ExpressionMember, scope: readonly object[], text: string) =>
  Object.assign(() => read(scope), { toString: () => text });
