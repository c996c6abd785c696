import type { FeatureReference } from '../../data';
import type { Feature } from '../../geo';
import { errorText } from '../../kernel/errors';
import type { ActiveModelHandle, EntrySetHandle } from '../../kernel/handles';
import type { Lifetime } from '../../kernel/lifetime';
import { getLogger } from '../../kernel/logging';
import type { FeatureState } from '../styles/composers';

/** A vector layer that is on the map. */
export interface RegisteredLayer {
  /** Of its feature source; also called its feature class id. */
  readonly moniker: string;
  /** Higher ones cover lower ones, and all cover those without. */
  readonly priority: number | undefined;
  /** Those that are drawn, or some of them, in EPSG:4326 with the latitude first. */
  getFeatures(featureIds?: ReadonlySet<string>): Feature[];
  /** Styles those of the features anew that the layer holds. */
  refreshFeatures(featureIds: readonly string[]): Promise<void>;
  bringToFront(): void;
}

export interface RegistryInputs {
  readonly selectedFeaturesHandle: EntrySetHandle<FeatureReference>;
  readonly editingFeatureHandle: ActiveModelHandle<FeatureReference>;
}

const logger = getLogger('Map2DWfsLayerManager');

/** The ids of the features by the monikers of their sources, in the order of first mention. */
export function groupByMoniker(references: readonly FeatureReference[]): Map<string, Set<string>> {
  const groups = new Map<string, Set<string>>();
  for (const reference of references) {
    const moniker = reference.getMoniker();
    groups.set(moniker, (groups.get(moniker) ?? new Set<string>()).add(reference.getFeatureId()));
  }
  return groups;
}

/** Knows the vector layers on the map: keeps them in order, and their styles in step with selection and editing. */
export class Map2DWfsLayerManager<L extends RegisteredLayer = RegisteredLayer> {
  private readonly layers = new Set<L>();
  /** What the handles hold, at hand without waiting: each feature that is drawn asks. */
  private selected = groupByMoniker([]);
  private edited: FeatureReference | undefined;

  constructor({ selectedFeaturesHandle, editingFeatureHandle }: RegistryInputs, lifetime: Lifetime) {
    for (const event of ['entries-added', 'entries-removed'] as const) {
      lifetime.on(selectedFeaturesHandle, event, async (_event, references) => {
        this.selected = groupByMoniker(await selectedFeaturesHandle.getModel());
        this.restyle(references);
      });
    }
    for (const event of ['model-changed', 'model-unset'] as const) {
      lifetime.on(editingFeatureHandle, event, async () => {
        const edited = await editingFeatureHandle.getModel();
        const touched = [this.edited, edited].filter((reference) => reference !== undefined);
        this.edited = edited;
        this.restyle(touched);
      });
    }
  }

  addLayer(layer: L): void {
    this.layers.add(layer);
  }

  removeLayer(layer: L): void {
    this.layers.delete(layer);
  }

  /** By ascending priority, those without one last. */
  getLayers(): L[] {
    return this.sorted(Number.MAX_SAFE_INTEGER);
  }

  /** As they are drawn, from the lowest up. */
  getStack(): L[] {
    return this.sorted(Number.MIN_SAFE_INTEGER);
  }

  /** New shapes lie on top of all. Given the layer that has them, only those above it need to move. */
  updateOrder(grownLayer?: L): void {
    const stack = this.getStack();
    for (const layer of stack.slice(grownLayer ? stack.indexOf(grownLayer) + 1 : 1)) layer.bringToFront();
  }

  getFeatureState(moniker: string, featureId: string): FeatureState {
    if (this.edited?.getFeatureId() === featureId && this.edited.getMoniker() === moniker) return 'editing';
    return this.selected.get(moniker)?.has(featureId) ? 'selection' : 'primary';
  }

  private sorted(withoutPriority: number): L[] {
    return [...this.layers].sort((a, b) => (a.priority ?? withoutPriority) - (b.priority ?? withoutPriority));
  }

  private restyle(references: readonly FeatureReference[]): void {
    const groups = groupByMoniker(references);
    for (const layer of this.layers) {
      const featureIds = groups.get(layer.moniker);
      if (featureIds === undefined) continue;
      layer
        .refreshFeatures([...featureIds])
        .catch((error) => logger.error(`Updating feature style has failed: ${errorText(error)}`));
    }
  }
}
