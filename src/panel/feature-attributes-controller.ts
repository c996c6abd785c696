import { type ChangeShare, type Chunk, type CombinedFeatureSetChangeHandle, FeatureReference } from '../data';
import type { Feature } from '../geo';
import type { FeatureWithTypeMetadata } from '../interaction/feature-info/completion';
import { checkIfIsObjectWithMethods, checkThat, hasMethod, isAbsent, isObject } from '../kernel/checks';
import { EventSourceMixin } from '../kernel/events';
import type { ActiveModelHandle, EntrySetHandle } from '../kernel/handles';
import { LatestRun } from '../kernel/latest-run';
import { PromiseLocker } from '../kernel/locks';
import { getLogger, logFailure } from '../kernel/logging';
import type { FeatureTypeMetadataModel } from '../model/attributes/feature-type-metadata';
import { quoteMoniker } from '../model/sources/source-kit';

/** One page of the panel: a feature, and the metadata under which it is shown. */
export class FeatureProjection {
  constructor(
    private readonly featureReference: FeatureReference,
    private readonly featureTypeMetadata: FeatureTypeMetadataModel,
    readonly layerName?: Promise<string | undefined>,
  ) {}

  getFeatureReference(): FeatureReference {
    return this.featureReference;
  }

  getFeatureTypeMetadata(): FeatureTypeMetadataModel {
    return this.featureTypeMetadata;
  }

  equals(other: FeatureProjection): boolean {
    return other.getFeatureReference().equals(this.featureReference);
  }
}

export interface FeatureAttributesInputs {
  readonly featureAttributesHandle: EntrySetHandle<FeatureProjection>;
  readonly currentFeatureHandle: ActiveModelHandle<FeatureReference>;
  readonly modeController: { setMode(modeName: string): Promise<unknown> };
  readonly showFeaturesPanelModeName: string;
  readonly hideFeaturesPanelModeName: string;
  readonly combinedFeatureSetChangeHandle: CombinedFeatureSetChangeHandle;
}

const logger = getLogger('FeatureAttributesController');

/**
 * The way into the panel. The shown features become base features of their sources' change handles, so that each is
 * read with its pending edits.
 */
export class FeatureAttributesController extends EventSourceMixin<{ commit: readonly string[] }> {
  private readonly locker = new PromiseLocker('FeatureAttributesController');
  /** Features don't open the panel when it has been shown, hidden or cleared since they were given. */
  private readonly wishes = new LatestRun();
  private clearings = 0;
  /** Sources whose features others have replaced in the open panel. Their edits last as long as it does. */
  private formerMonikers: readonly string[] = [];
  private hiding: Promise<unknown> = Promise.resolve();
  private readonly share: ChangeShare;

  constructor(private readonly inputs: FeatureAttributesInputs) {
    super('FeatureAttributesController');
    this.share = inputs.combinedFeatureSetChangeHandle.createShare();
  }

  /**
   * Shows these features in place of the former ones, in this order: each as it is given, unless an earlier copy has
   * pending edits. Fails when none of them can be shown.
   */
  readonly showPanel = async (featureWithTypeMetadata: readonly FeatureWithTypeMetadata[]): Promise<void> => {
    checkFeatures(featureWithTypeMetadata);
    const isLatest = this.wishes.begin();
    // Hiding clears, and must not take these features with it.
    await this.hiding;
    if (!isLatest()) return;
    const clearings = this.clearings;
    const isAnyShown = await this.replaceFeatures(featureWithTypeMetadata);
    // Modes are set outside the lock, since the hidden one takes it to clear.
    if (!isLatest() || clearings !== this.clearings) return;
    if (isAnyShown) {
      await this.inputs.modeController.setMode(this.inputs.showFeaturesPanelModeName);
    } else {
      await this.hidePanel();
      throw new Error('InvalidState: none of the features can be shown');
    }
  };

  readonly hidePanel = async (): Promise<void> => {
    this.wishes.overtake();
    const hidden = this.inputs.modeController.setMode(this.inputs.hideFeaturesPanelModeName);
    this.hiding = Promise.allSettled([this.hiding, hidden]).then(() => {});
    await hidden;
  };

  /** Drops the shown features and those that they replaced, with this panel's edits. What others have edited stays. */
  readonly clear = (): Promise<void> => {
    this.clearings++;
    return this.dropFeatures();
  };

  /** Takes the features out of the panel. Their edits stay in the change handles. */
  readonly removeFeatures = (): Promise<void> => {
    this.clearings++;
    return this.dropPages();
  };

  readonly setCurrentFeature = async (featureReference: FeatureReference): Promise<void> => {
    checkReference(featureReference);
    checkThat(
      (await this.getReferences()).some((shown) => shown.equals(featureReference)),
      'featureProjection refers a feature that is not a member of the featureAttributesHandle',
    );
    await this.inputs.currentFeatureHandle.loadModel(featureReference);
  };

  /** Opens a page that has been shown. One that has left the panel since comes back as the last. */
  readonly returnTo = async (page: FeatureProjection): Promise<void> => {
    await this.inputs.featureAttributesHandle.add([page]);
    await this.setCurrentFeature(page.getFeatureReference());
  };

  /** With its pending edits; null when it is deleted. */
  readonly getFeatureByReference = async (featureReference: FeatureReference): Promise<Feature | null> => {
    checkReference(featureReference);
    return this.changes.getReducedFeatureAtLatestRevision(featureReference);
  };

  readonly getEditedAttributes = (featureReference: FeatureReference): Promise<string[]> =>
    this.changes.getEditedPropertyNames(featureReference);

  readonly updateFeature = async (featureReference: FeatureReference, featureChunk: Chunk): Promise<void> => {
    checkIfIsObjectWithMethods('featureChunk', featureChunk, ['getGeometry']);
    checkThat(isAbsent(featureChunk.getGeometry()), 'featureChunk must not contain geometry');
    checkReference(featureReference);
    await this.share.updateFeature(featureReference, featureChunk);
  };

  readonly clearChanges = async (): Promise<void> => {
    const monikers = await this.getMonikers();
    await Promise.all(monikers.map((moniker) => this.changes.resetPropertiesOfAllFeatures(moniker)));
  };

  readonly commitChanges = async (): Promise<void> => {
    await this._emit('commit', await this.getMonikers());
  };

  readonly hasPendingChanges = async (): Promise<boolean> =>
    this.changes.haveFeaturesPropertiesPendingChanges(await this.getReferences());

  private readonly replaceFeatures = this.locker.liftToLocked(
    async (records: readonly FeatureWithTypeMetadata[]): Promise<boolean> => {
      const { featureAttributesHandle, currentFeatureHandle } = this.inputs;
      const pages = await this.register(records);
      if (pages[0] === undefined) return false;
      this.formerMonikers = await this.getHeldMonikers();
      await featureAttributesHandle.clear();
      await Promise.all([
        currentFeatureHandle.loadModel(pages[0].getFeatureReference()),
        featureAttributesHandle.loadModel(pages),
      ]);
      return true;
    },
  );

  private readonly dropFeatures = this.locker.liftToLocked(async (): Promise<void> => {
    await this.dropSources(await this.getHeldMonikers());
    await this.inputs.featureAttributesHandle.clear();
  });

  private readonly dropPages = this.locker.liftToLocked(async (): Promise<void> => {
    await this.inputs.featureAttributesHandle.clear();
  });

  /** The pages of those features that have an id and that their source's change handle has taken. */
  private async register(records: readonly FeatureWithTypeMetadata[]): Promise<FeatureProjection[]> {
    const named = records.filter(({ feature, moniker }) => {
      if (!feature.getId())
        logger.warn(`A feature of ${quoteMoniker(moniker)} has no id and cannot be shown`);
      return feature.getId();
    });
    const taken = await Promise.all(
      [...new Set(named.map(({ moniker }) => moniker))].map((moniker) => {
        const features = named.filter((record) => record.moniker === moniker).map(({ feature }) => feature);
        return this.share
          .renewBaseFeatures(moniker, features)
          .then(() => moniker, logFailure(logger, `Showing the features of ${quoteMoniker(moniker)}`));
      }),
    );
    return named
      .filter(({ moniker }) => taken.includes(moniker))
      .map(
        ({ feature, moniker, featureTypeMetadata, layerName }) =>
          new FeatureProjection(
            new FeatureReference(feature.getId()!, moniker),
            featureTypeMetadata,
            layerName,
          ),
      );
  }

  private async dropSources(monikers: readonly string[]): Promise<void> {
    await Promise.all(
      monikers.map((moniker) =>
        this.share
          .withdraw(moniker)
          .catch((error) => logger.warn(`The features of ${quoteMoniker(moniker)} stay`, error)),
      ),
    );
  }

  private get changes(): FeatureAttributesInputs['combinedFeatureSetChangeHandle'] {
    return this.inputs.combinedFeatureSetChangeHandle;
  }

  private async getReferences(): Promise<FeatureReference[]> {
    return (await this.inputs.featureAttributesHandle.getModel()).map((page) => page.getFeatureReference());
  }

  private async getMonikers(): Promise<string[]> {
    return monikersOf(await this.getReferences());
  }

  /** Of all sources that were shown since the panel was last empty. */
  private async getHeldMonikers(): Promise<string[]> {
    const shown = await this.getMonikers();
    return shown.length === 0 ? [] : [...new Set([...this.formerMonikers, ...shown])];
  }
}

const monikersOf = (references: readonly FeatureReference[]): string[] => [
  ...new Set(references.map((reference) => reference.getMoniker())),
];

function checkReference(featureReference: unknown): void {
  checkThat(isObject(featureReference), 'featureReference must be provided');
  checkThat(hasMethod(featureReference, 'equals'), 'featureReference must have equals method');
}

function checkFeatures(records: readonly FeatureWithTypeMetadata[]): void {
  checkThat(Array.isArray(records), 'featureWithTypeMetadata must be an array');
  checkThat(records.length > 0, 'featureWithTypeMetadata must not be empty');
  records.forEach((record, index) => {
    const name = `featureWithTypeMetadata[${index}]`;
    checkThat(isObject(record), `${name} must be an object`);
    const { feature, featureTypeMetadata, moniker } = record as FeatureWithTypeMetadata;
    checkThat(isObject(feature), `${name} must have feature property that is an object`);
    checkThat(hasMethod(feature, 'getId'), `${name} must have feature property that has getId method`);
    checkThat(
      isObject(featureTypeMetadata),
      `${name} must have featureTypeMetadata property that is an object`,
    );
    checkThat(typeof moniker === 'string', `${name} must have moniker property that is a string`);
  });
}
