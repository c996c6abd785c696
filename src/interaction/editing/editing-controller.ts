import { type ChangeHandle, type Data, FeatureChunk, type FeatureReference } from '../../data';
import {
  type CoordsGeometry,
  type Feature,
  type Geometry,
  geometryDimensionHelper,
  latLngOf,
  type Point,
} from '../../geo';
import { checkIfIsObject, checkThat, hasMethod, isAbsent } from '../../kernel/checks';
import { AnnouncingSource } from '../../kernel/events';
import type { ActiveModelHandle } from '../../kernel/handles';
import type { Lifetime } from '../../kernel/lifetime';
import { isEqual } from '../../kernel/objects';
import { SerialQueue } from '../../kernel/queues';
import type { FeatureEvent } from '../../map';
import type { FeaturesProvider } from '../../map/features/features-provider';
import type { MapWidget } from '../../map/map-widget';
import type { LegendEntryModelBase } from '../../model/legends/legends';
import type { Models } from '../../model/models';
import type { FeatureSourceModel } from '../../model/sources/source-kit';
import { DrawingLegendEntryModelFactory, type TemporaryLayers } from '../drawing/temporary-layers';
import {
  type GeometryManipulator,
  geometryManipulatorFactory,
  type ManipulatorOutputs,
  type RemovalFlag,
} from './geometry-manipulator';

export interface EditingControllerInputs {
  readonly models: Pick<Models, 'modelManager' | 'coordinatesTransformer'>;
  readonly data: Pick<Data, 'editingFeatureHandle' | 'featureSetChangeHandleProvider'>;
  readonly featuresProvider: Pick<FeaturesProvider, 'getFeatureByReference'>;
  readonly temporaryLayers: TemporaryLayers;
  readonly isRemoveVertexEnabledHandle: ActiveModelHandle<RemovalFlag>;
  readonly widget: MapWidget<never>;
  /** Shows or hides the button that removes the active vertex. */
  readonly offerRemoval: (isOffered: boolean) => unknown;
  readonly lifetime: Lifetime;
}

/** One feature while it is being edited. */
interface Edit {
  /** As it was drawn at the start. */
  readonly feature: Feature;
  /** Of the feature's source. */
  readonly changeHandle: ChangeHandle;
  readonly manipulator: GeometryManipulator;
  /** Values per position. */
  readonly dimension: number;
  /** As last announced. */
  isModified?: boolean;
}

const zIndexes = { vertices: 400, edges: 395, fill: 390 };

const { detectGeometryDimension, fixGeometryCoordinatesDimension } = geometryDimensionHelper;

/**
 * Lets the user change the geometry of the feature that `editingFeatureHandle` names. The end of each drag writes it
 * to the feature's source as a pending update; storing that is up to whoever started the editing.
 */
export class SingleGeometryEditingController extends AnnouncingSource<{ 'is-modified': boolean }> {
  private readonly legendEntries: { create(): LegendEntryModelBase };
  private readonly startsAndEnds = new SerialQueue();
  /** Of the layers on the map. Empty after a start that failed, and nothing after the end. */
  private layerSources: FeatureSourceModel[] | undefined;
  private edit: Edit | undefined;
  private canRemoveVertex = false;

  constructor(private readonly inputs: EditingControllerInputs) {
    super('SingleGeometryEditingController');
    this.legendEntries = DrawingLegendEntryModelFactory(inputs.models.modelManager, 'editingStyle');
    const { isRemoveVertexEnabledHandle, widget, lifetime } = inputs;
    lifetime.on(isRemoveVertexEnabledHandle, 'model-changed', (_event, { isRemoveVertexEnabled }) => {
      this.canRemoveVertex = isRemoveVertexEnabled === true;
      this.offerRemoval();
    });
    lifetime.on(widget, 'rested', () => this.offerRemoval());
  }

  /** The feature must be drawn. While the handle names none, there are only the empty layers. */
  readonly startEditing = (): Promise<void> => this.start();

  /** Gives the feature this geometry at once, and goes on from there. */
  readonly startEditingWithGeometry = async (geometry: Geometry): Promise<void> => {
    checkGeometry(geometry);
    await this.start(geometry);
  };

  /** A drag that has not ended is dropped. The pending updates stay, and so does the feature in the handle. */
  readonly endEditing = async (): Promise<void> => {
    await this.startsAndEnds.run(async () => {
      if (this.layerSources === undefined) throw new Error('IllegalState: Editing has not been started');
      await this.clear();
      this.layerSources = undefined;
    });
    await this._emit('is-modified', false);
  };

  readonly activateVertex = (event: FeatureEvent): void => {
    this.editOf(event)?.manipulator.activateVertex(event.feature.getId()!);
    this.offerRemoval();
  };

  readonly updateVertexPosition = (event: FeatureEvent): void => {
    const edit = this.editOf(event);
    if (edit === undefined) return;
    const point = fixGeometryCoordinatesDimension(event.position, edit.dimension) as Point;
    edit.manipulator.updateVertexPosition(event.feature.getId()!, point);
  };

  readonly commitUpdateVertexPosition = (): void => {
    const { edit } = this;
    if (edit === undefined) return;
    const { feature, changeHandle, manipulator } = edit;
    const geometry = manipulator.getGeometry();
    // A panel that closes takes its unedited features out of the change handle, which may be after the start.
    changeHandle.addBaseFeature(feature);
    changeHandle.updateFeature(feature.getId()!, new FeatureChunk(geometry));
    const isModified = !areEqual(geometry, feature.getGeometry());
    if (isModified !== edit.isModified) this.announce('is-modified', isModified);
    edit.isModified = isModified;
    this.offerRemoval();
  };

  readonly removeActiveVertex = async (): Promise<void> => {
    this.getManipulator().removeActiveVertex();
    this.commitUpdateVertexPosition();
  };

  readonly getActiveVertexFeatureId = (): string => this.getManipulator().getActiveVertexFeatureId();

  private start(geometry?: Geometry): Promise<void> {
    const { editingFeatureHandle } = this.inputs.data;
    return this.startsAndEnds.run(async () => {
      if (this.layerSources?.length) throw new Error('IllegalState: Editing has been started already');
      this.layerSources = [];
      try {
        const outputs = {
          vertices: await this.addLayer(zIndexes.vertices),
          edges: await this.addLayer(zIndexes.edges),
          fill: await this.addLayer(zIndexes.fill),
          isRemoveVertexEnabledHandle: this.inputs.isRemoveVertexEnabledHandle,
        };
        const reference = (await editingFeatureHandle.hasModel()) && (await editingFeatureHandle.getModel());
        if (!reference) return;
        this.edit = await this.createEdit(reference, outputs, geometry);
        if (geometry !== undefined) this.commitUpdateVertexPosition();
        this.offerRemoval();
      } catch (error) {
        await this.clear();
        throw error;
      }
    });
  }

  private async addLayer(zIndex: number): Promise<ChangeHandle> {
    const legendEntry = this.legendEntries.create();
    const [source] = await (await legendEntry.getDataset()).getSources();
    this.layerSources!.push(source!);
    return this.inputs.temporaryLayers.getItem(source!, legendEntry, zIndex);
  }

  private async createEdit(
    reference: FeatureReference,
    outputs: ManipulatorOutputs,
    givenGeometry: Geometry | undefined,
  ): Promise<Edit> {
    const { models, data, featuresProvider } = this.inputs;
    const [feature, changeHandle] = await Promise.all([
      featuresProvider.getFeatureByReference(reference),
      data.featureSetChangeHandleProvider.getByMoniker(reference.getMoniker()),
    ]);
    // Drags come in the CRS of the drawn features.
    const geometry = givenGeometry
      ? await models.coordinatesTransformer.transformGeometry(givenGeometry, feature.getCRS())
      : feature.getGeometry();
    const manipulator = geometryManipulatorFactory.create(
      { geometryType: geometry.getType() },
      geometry,
      outputs,
    );
    changeHandle.addBaseFeature(feature);
    const dimension = detectGeometryDimension(manipulator.getGeometry());
    return { feature, changeHandle, manipulator, dimension };
  }

  private async clear(): Promise<void> {
    const { temporaryLayers, isRemoveVertexEnabledHandle } = this.inputs;
    this.edit = undefined;
    await Promise.all([
      isRemoveVertexEnabledHandle.loadModel({ isRemoveVertexEnabled: false }),
      ...this.layerSources!.splice(0).map((source) => temporaryLayers.disposeItem(source)),
    ]);
  }

  /** Only for a vertex that the user sees: the first is active from the start, wherever it lies. */
  private offerRemoval(): void {
    const { widget, offerRemoval } = this.inputs;
    const manipulator = this.canRemoveVertex && this.edit?.manipulator;
    if (!manipulator) return void offerRemoval(false);
    const axes = manipulator.getGeometry().getCRS().getAxes();
    const { x, y } = widget.toScreenPoint(latLngOf(manipulator.getActivePosition(), axes));
    const size = widget.getSize();
    offerRemoval(x >= 0 && y >= 0 && x <= size.x && y <= size.y);
  }

  /** Nothing unless the event is of one of its handles: the drags of all layers come here. */
  private editOf(event: FeatureEvent): Edit | undefined {
    checkEvent(event);
    return this.edit?.manipulator.hasVertex(event.feature.getId()!) ? this.edit : undefined;
  }

  private getManipulator(): GeometryManipulator {
    if (this.edit === undefined) throw new Error('IllegalState: A geometry manipulator is not initialized');
    return this.edit.manipulator;
  }
}

const areEqual = (geometry: CoordsGeometry, other: Geometry): boolean =>
  geometry.getType() === other.getType() &&
  isEqual(geometry.getCoords(), (other as CoordsGeometry).getCoords());

function checkGeometry(geometry: Geometry): void {
  checkThat(!isAbsent(geometry), 'baseGeometry must be probided');
  checkIfIsObject('baseGeometry', geometry);
  checkThat(hasMethod(geometry, 'getCRS'), 'baseGeometry must have getCRS method');
  checkThat(hasMethod(geometry, 'getType'), 'baseGeometry myst have getType method');
  checkThat(hasMethod(geometry, 'getCoords'), 'baseGeometry must have getCoords method');
}

function checkEvent(event: FeatureEvent): void {
  checkIfIsObject('event', event);
  const { feature, position } = event;
  checkThat(!isAbsent(feature), 'event must have feature property');
  checkThat(hasMethod(feature, 'getId'), 'event.feature must have getId method');
  checkThat(!isAbsent(position), 'event must have position property');
  checkThat(hasMethod(position, 'getCoords'), 'event.position must have getCoords method');
  checkThat(hasMethod(position, 'getType'), 'event.position must have getType method');
  checkThat(position.getType() === 'Point', "The type of the event.position must be 'Point'");
}
