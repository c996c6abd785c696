import type { Logger } from '../kernel/logging';

const patience = 20_000;

/**
 * Runs one step of the start under a name, so that the log tells where a start fails or hangs. The failure itself is
 * logged by whoever handles it.
 */
export async function logStep<T>(
  logger: Logger,
  name: string,
  step: () => T | Promise<T>,
): Promise<Awaited<T>> {
  logger.debug(`${name} [START]`);
  const timer = setTimeout(() => logger.warn(`${name} has not ended yet`), patience);
  try {
    const result = await step();
    logger.debug(`${name} [STOP]`);
    return result;
  } catch (error) {
    logger.warn(`${name} failed`);
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
