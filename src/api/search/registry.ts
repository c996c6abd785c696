/*
 * Keeps the search sources that scripts define, and puts them into or takes them out of the active
 * search handles. A source is stored under its id with the handles that hold it; registering
 * inserts its searchable into a handle, and removing takes it out of each of them before the
 * source is forgotten. Everything but adding goes through a queue keyed by the source id, so each
 * check sees the outcome of the operation before it.
 */
import { checkThat } from '../../kernel/checks';
import { IdGen } from '../../kernel/ids';
import { ownMember } from '../../kernel/objects';
import { KeyedQueue } from '../../kernel/queues';
import type { SearchableModelBase } from '../../model/application/searches';
import type { Models } from '../../model/models';
import type { CustomSearchHandler } from '../../model/sources/search-sources';
import type { ActiveSearchHandle } from '../../search';

interface Source {
  readonly searchable: SearchableModelBase;
  /**
   * Stays the same when a copy replaces the searchable in a handle, so takeOut compares this and
   * not the searchable's own id.
   */
  readonly datasetId: string;
  /** Those in which it is registered. */
  readonly handles: Set<ActiveSearchHandle>;
}

/** The search sources of a script, and where each is registered. Operations on one source take turns. */
export class SearchRegistry {
  private readonly sources = new Map<string, Source>();
  private readonly turns = new KeyedQueue();

  constructor(
    private readonly activeSearchHandles: Readonly<Record<string, ActiveSearchHandle>>,
    private readonly modelManager: Models['modelManager'],
  ) {}

  /**
   * Needs no turn in the queue: the id is new, and the caller learns it only once the source is
   * stored. If the model can't be made, nothing is stored.
   */
  readonly addSource = async (name: string, handler: CustomSearchHandler): Promise<string> => {
    const id = IdGen();
    const dataset = { id: IdGen(), sources: [{ id: IdGen(), type: 'customSearchDataset', name, handler }] };
    const searchable = await this.modelManager.getModel('searchable', { id, isEnabled: true, name, dataset });
    this.sources.set(id, { searchable, datasetId: dataset.id, handles: new Set() });
    return id;
  };

  readonly removeSource = (sourceId: string): Promise<void> =>
    this.turns.run(sourceId, async () => {
      const source = this.sources.get(sourceId);
      // A bare text, which scripts are told without "Error: " before it.
      if (source === undefined) throw "InvalidArgument: the source with the provided sourceId doesn't exits";
      await Promise.all([...source.handles].map((handle) => takeOut(source, handle)));
      this.sources.delete(sourceId);
    });

  readonly registerSource = (sourceId: string, handleName: string): Promise<void> =>
    this.turns.run(sourceId, async () => {
      // Looked up inside the turn, so a registration queued behind a removal finds the source gone
      // and is refused.
      const [source, handle] = this.find(sourceId, handleName);
      if (source.handles.has(handle)) {
        throw new Error(`InvalidOperation: source ${sourceId} is already registered in ${handleName}`);
      }
      // The handle is recorded only after the insertion; if that fails, the source can be
      // registered again.
      await handle.insertSearchable(source.searchable);
      source.handles.add(handle);
    });

  readonly unregisterSource = (sourceId: string, handleName: string): Promise<void> =>
    this.turns.run(sourceId, async () => {
      const [source, handle] = this.find(sourceId, handleName);
      if (!source.handles.has(handle)) {
        throw new Error(`InvalidOperation: source ${sourceId} isn't registered in ${handleName}`);
      }
      await takeOut(source, handle);
    });

  private find(sourceId: string, handleName: string): [Source, ActiveSearchHandle] {
    const source = this.sources.get(sourceId);
    checkThat(source !== undefined, "source with provided sourceId doesn't exits");
    const handle = ownMember(this.activeSearchHandles, handleName) as ActiveSearchHandle | undefined;
    checkThat(handle !== undefined, "handle with provided searchHandleId doesn't exits");
    return [source, handle];
  }
}

/** The user's switch puts a copy with another id in a searchable's place. Only the dataset tells whose copy it is. */
async function takeOut(source: Source, handle: ActiveSearchHandle): Promise<void> {
  const { modifier, transaction } = await handle.openTransaction({ holder: 'unregistering a source' });
  try {
    for (const searchable of await modifier.getSearchables()) {
      // A searchable whose dataset can't be read counts as not belonging to the source and stays,
      // and the loop goes on.
      const dataset = await searchable.getSearchDataset().catch(() => null);
      if (dataset?.getId() === source.datasetId) await modifier.removeSearchable(searchable);
    }
    // Reached only if every removal went through. After a failure the handle stays recorded, so
    // unregistering can be tried again, though the transaction is still committed.
    source.handles.delete(handle);
  } finally {
    await transaction.commit();
  }
}
