/*
 * Runs a whole load against stubs that note their names in one list, with at most one of them
 * failing. Each row checks the error that comes out, the order of the steps and whether a map
 * counts as running afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Lifetime } from '../kernel/lifetime';
import { Initializer } from './initializer';

afterEach(() => vi.restoreAllMocks());

test.each([
  ['nothing', ['workspace', 'controls', 'scripts']],
  ['workspace', ['workspace']],
  ['controls', ['workspace', 'controls']],
])(
  'a load in which %s fails does %j, and then tells the faults of its document',
  async (failing, expected) => {
    const steps: string[] = [];
    // The name is noted before the throw, so the failing step is listed too: when 'controls'
    // fails, the list holds workspace and controls.
    const step = async (name: string): Promise<void> => {
      await Promise.resolve();
      steps.push(name);
      if (name === failing) throw new Error(name);
    };
    vi.spyOn(console, 'warn').mockImplementation((_logger, text) => {
      if (text.includes('has an invalid format')) steps.push('faults');
    });
    const initializer = new Initializer({
      lifetime: new Lifetime(),
      domElementsRestorer: { restore() {} },
      loadApplication: async () => ({
        webgisApplication: { run() {}, getReadyPromise: () => step('workspace') },
        addControls: () => step('controls'),
        jzt: { version: 'API' },
      }),
      startCustomization: () => [step('scripts')],
    });

    const outcome = await initializer.initialize({ workspaces: 'none' }).then(
      () => 'nothing',
      (error) => error.message,
    );
    expect(outcome).toBe(failing);
    // The outcome does not wait for the check of the document, so 'faults' may come after it.
    await vi.waitFor(() => expect(steps).toEqual([...expected, 'faults']));
    expect(initializer.isMapRunning()).toBe(failing === 'nothing');
  },
);
