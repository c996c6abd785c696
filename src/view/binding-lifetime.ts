import * as ko from 'knockout';
import { Lifetime } from '../kernel/lifetime';

/** Ends when the element's bindings are removed. */
export function lifetimeOfBindings(element: Element): Lifetime {
  const lifetime = new Lifetime();
  ko.utils.domNodeDisposal.addDisposeCallback(element, () => lifetime.end());
  return lifetime;
}
