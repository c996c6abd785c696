import { expect, vi } from 'vitest';

export type AnyOperation = (...args: never[]) => unknown;

/** Answers what reaches the callback or the errback. */
export const answerOf = <Answer = Record<string, unknown>>(operation: AnyOperation, ...args: unknown[]) =>
  new Promise<Answer>((resolve) => Reflect.apply(operation, undefined, [...args, resolve, resolve]));

/** The message reaches the errback, and without one the console. */
export async function expectRefusal(operation: AnyOperation, args: unknown[], message: string) {
  expect(await answerOf(operation, ...args)).toEqual({ message, success: false });
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  try {
    Reflect.apply(operation, undefined, [...args, () => {}]);
    const line = `Firing [ERROR] (errback not defined): ${message}`;
    await vi.waitFor(() => expect(log).toHaveBeenCalledExactlyOnceWith(expect.any(String), line));
  } finally {
    log.mockRestore();
  }
}
