/*
 * Runs the manager on a one-asset repository and a trivial model class, so the cases show only the
 * lookup: from category to factory, from reference to asset, and then to a new model. The later
 * cases cover aliases and the errors for bad categories, references and factories.
 */
import { describe, expect, it, vi } from 'vitest';
import { Factory, NewModelCreator } from '../../kernel/factories';
import { ModelManager } from './model-manager';

class Note {
  constructor(
    readonly asset: { id: string },
    readonly modelManager: ModelManager,
  ) {}
}

const note = { id: 'l1' };

/**
 * The repository stub knows only `l1` and throws for anything else. `config` is set after
 * construction, as a composition does, and is a spy so that its calls can be counted.
 */
function createManager(factories: object = { note: new Factory([{ creator: NewModelCreator(Note) }]) }) {
  const manager = new ModelManager({
    getAsset: async (category, id) => {
      if (category !== 'note' || id !== 'l1') throw new Error(`unknown ${category} ${id}`);
      return note;
    },
    getRawAsset: async () => ({ startNote: 'l1', ui: { note: { id: 'inline' } } }),
  });
  const config = vi.fn(() => factories as never);
  manager.config = config;
  return { manager, config };
}

describe('ModelManager', () => {
  it('builds a new model on each call, from an id, an inline asset or a promise of either', async () => {
    const { manager, config } = createManager();
    const first = (await manager.getModel('note', 'l1')) as Note;
    const second = (await manager.getModel(Promise.resolve('note'), Promise.resolve('l1'))) as Note;
    const inline = (await manager.getModel('note', { id: 'x' })) as Note;
    expect(first).not.toBe(second);
    expect([first.asset, second.asset, inline.asset]).toEqual([note, note, { id: 'x' }]);
    expect(first.modelManager).toBe(manager);
    // Three models were built, but the factories were asked for once: the manager keeps the
    // promise of them.
    expect(config).toHaveBeenCalledOnce();
  });

  it('follows a top-level setting, or a dotted path, to the asset that it names', async () => {
    const { manager } = createManager();
    expect(await manager.getModelByAlias('note', 'startNote')).toMatchObject({ asset: note });
    expect(await manager.getModelByAlias('note', 'ui.note')).toMatchObject({ asset: { id: 'inline' } });
    // Only own members count as aliases, so the inherited `toString` is not found.
    await expect(manager.getModelByAlias('note', 'toString')).rejects.toThrow(
      'InvalidArgument: Asset with the provided alias does not exist: toString',
    );
    // The argument checks run before any promise exists, so this throws at once and needs a
    // wrapping function instead of `rejects`.
    expect(() => manager.getModelByAlias('note', 5 as never)).toThrow('Expected alias to be a string');
  });

  // The rows fail at different steps: the asset lookup, the check of the reference, the search for
  // a factory, the type of the category and the finished model. `constructor` shows that inherited
  // names are not categories.
  it.each([
    [['note', 'l2'], 'unknown note l2'],
    [['note', 42], 'Provided definition is not valid (42)'],
    [['constructor', {}], 'no model factory registered for provided model category (category="constructor")'],
    [[7, {}], 'Model category should be a string or a promise for a string (provided: 7).'],
    [['empty', {}], 'Model factory did not provide model (null or undefined).'],
  ])('rejects getModel%j', async ([category, reference], message) => {
    // `note` has no `create` here, yet its rows never get that far, because the asset is resolved
    // before the factory is called.
    const { manager } = createManager({ note: {}, empty: { create: async () => null } });
    await expect(manager.getModel(category as string, reference as string)).rejects.toThrow(message);
  });

  it('finds a category whose factory cannot create', async () => {
    await expect(createManager().manager.validateConfig()).resolves.toBeUndefined();
    // `getModel` does not check the factories' shape beforehand; `validateConfig` goes through all
    // of them without building a model.
    await expect(createManager({ note: {} }).manager.validateConfig()).rejects.toThrow(
      'Invalid model factory configuration. Model factory should be an object with create method.',
    );
  });
});
