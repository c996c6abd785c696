import { checkThat } from '../../kernel/checks';
import { EventSourceMixin } from '../../kernel/events';
import { Factory } from '../../kernel/factories';
import type { DescriptionAsset } from '../../services';
import { described } from './patterns';
import type { ChangeEmitter, SourceChange } from './recordset';

/** Through this, whoever writes to a source tells those who read it. */
export class FsdChangeEmitter extends EventSourceMixin<{ change: SourceChange }> {
  constructor(readonly asset: DescriptionAsset) {
    super('FsdChangeEmitter');
  }

  readonly notifyInsert = this.notifier('insert');
  readonly notifyUpdate = this.notifier('update');
  readonly notifyDelete = this.notifier('delete');

  private notifier(type: SourceChange['type']) {
    return (items: readonly unknown[], context?: unknown) => this._emit('change', { type, items, context });
  }
}

export interface ChangeEmitterProvider {
  getChangeEmitters(description: DescriptionAsset): FsdChangeEmitter[];
}

/** A file has one emitter, however it is reached; what is built on other descriptions has theirs. */
export function createChangeEmitterProvider(): ChangeEmitterProvider {
  const emitters = new Map<string, FsdChangeEmitter>();
  const ownEmitter = (asset: DescriptionAsset): FsdChangeEmitter[] => {
    checkThat(typeof asset.id === 'string', 'Invalid asset provided.');
    if (!emitters.has(asset.id)) emitters.set(asset.id, new FsdChangeEmitter(asset));
    return [emitters.get(asset.id)!];
  };
  const getChangeEmitters = (asset: DescriptionAsset): FsdChangeEmitter[] => table.create(asset);
  const table = new Factory<FsdChangeEmitter[]>([
    { pattern: described(['geoJsonFile'], 'geoJsonFileService'), creator: ownEmitter },
    { pattern: [{ sources: [] }], creator: ({ sources }) => sources.flatMap(getChangeEmitters) },
    { pattern: [{ source: {} }], creator: ({ source }) => getChangeEmitters(source) },
    { creator: () => [] },
  ]);
  return { getChangeEmitters };
}

/**
 * The base of recordsets that pass on the changes of their sources. Listeners go straight to the emitters: a layer
 * makes a recordset at every move of the map, and an emitter that held them all would never let one go.
 */
export class ChangeRelay implements ChangeEmitter {
  constructor(private readonly changeEmitters: readonly ChangeEmitter[]) {
    checkThat(Array.isArray(changeEmitters), 'Bad changeEmmiters given');
  }

  readonly on: ChangeEmitter['on'] = (event, handler) => {
    for (const emitter of this.changeEmitters) emitter.on(event, handler);
  };

  readonly off: ChangeEmitter['off'] = (event, handler) => {
    for (const emitter of this.changeEmitters) emitter.off(event, handler);
  };
}
