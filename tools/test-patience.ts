import { vi } from 'vitest';

/**
 * Runs ahead of each test file. `vi.waitFor` and `vi.waitUntil` give up after a second, which a busy machine may spend
 * on one frame, and have no setting of their own: here they get the time that `expect.poll` has.
 */

type WaitOptions = Parameters<typeof vi.waitFor>[1];

const timeout = 30_000;
const patiently = (options: WaitOptions): WaitOptions =>
  typeof options === 'number' ? options : { timeout, ...options };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, patiently(options));
vi.waitUntil = (check, options) => waitUntil(check, patiently(options));
