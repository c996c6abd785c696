import { InvalidArgument } from '../kernel/checks';

/** For rules that have a text of their own. */
export function checkThat(holds: boolean, rule: string): void {
  if (!holds) throw new InvalidArgument(rule);
}
