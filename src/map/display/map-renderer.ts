import {
  type BoundingBoxConverter,
  type Box,
  type CoordinatesTransformer,
  type CRSManager,
  type CrsBase,
  type CrsRequest,
  latLngDefinition,
  latLngOf,
  type Wgs84Box,
} from '../../geo';
import type { Listenable } from '../../kernel/contracts';
import { LatestRun } from '../../kernel/latest-run';
import type { Lifetime } from '../../kernel/lifetime';
import { PromiseLocker } from '../../kernel/locks';
import { getLogger, logFailure } from '../../kernel/logging';
import { isEqual } from '../../kernel/objects';
import { createDeferred, nextTask, waitAtMost } from '../../kernel/promises';
import type { CameraBox, CameraPositionModelBase } from '../../model/application/camera-positions';
import { tellEntriesApart } from '../../model/legends/legends';
import type { CameraEvents } from '../../workspace/active-camera';
import type { ActiveLegendHandle, LegendEvents } from '../../workspace/active-legend';
import type { MapCompositionEvents } from '../../workspace/map-composition-change';
import type { CameraTarget, MapWidget } from '../map-widget';
import type { CrsAwareCluster } from './clusters';
import type { LegendClusterer } from './legend-clusterer';
import type { LegendDisplay } from './legend-display';

export interface RendererInputs<L> {
  readonly activeLegendHandle: Listenable<LegendEvents> &
    Pick<ActiveLegendHandle, 'getFlattenedLegendEntries'>;
  readonly activeCameraPositionHandle: Listenable<CameraEvents> & {
    getCameraPosition(): Promise<CameraPositionModelBase>;
  };
  readonly mapCompositionChangeController: Listenable<MapCompositionEvents> & { isChanging(): boolean };
  readonly crsManager: Pick<CRSManager, 'getCRS'>;
  readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometry' | 'transformSync'>;
  readonly boundingBoxConverter: Pick<BoundingBoxConverter, 'convert'>;
  readonly createLegendClusterer: (crs: CrsBase) => LegendClusterer;
  readonly widget: MapWidget<L>;
  readonly lifetime: Lifetime;
}

const logger = getLogger('MapRenderer');
/** Milliseconds that a change of the map composition waits for slow services: nobody waits longer for the app. */
const patience = 5000;
/** Of these, for the layers: one that takes longer comes when it comes, and the others are the user's. */
const patienceWithLayers = 1000;
/** Milliseconds between the questions to a service that has failed. Poor reception comes and goes without an event. */
const servicePause = 30_000;

/**
 * Keeps the map in step with the active camera position and the active legend. What belongs to one change of the map
 * composition is drawn once, at its end.
 */
export class MapRenderer<L> {
  private readonly renderings = new PromiseLocker('force_rendering_lock');
  private readonly firstView = createDeferred();
  private camera: CameraPositionModelBase | undefined;
  /** The map does not stand yet where the camera position says. */
  private isCameraDue = false;
  private isDrawingDue = false;
  private displayCrs: CrsRequest | undefined;
  private legendClusterer: LegendClusterer | undefined;
  /** Updates may overlap while services are slow: the last one that has read the legend counts. */
  private readonly updates = new LatestRun();

  /**
   * @param owner the context that tells the map's own reports to the camera handle from the changes of others
   * @param onCameraMoved is called whenever the map has gone to a camera position
   */
  constructor(
    private readonly inputs: RendererInputs<L>,
    private readonly display: LegendDisplay<L>,
    owner: object,
    private readonly onCameraMoved: () => void,
  ) {
    const { activeLegendHandle, activeCameraPositionHandle, mapCompositionChangeController, lifetime } =
      inputs;
    let isFollowing = false;
    const follow = (model: CameraPositionModelBase): void => {
      isFollowing = true;
      this.camera = model;
      this.isCameraDue = true;
      this.drawSoon();
    };

    lifetime.on(activeLegendHandle, 'legendModified', () => this.updateLegend());
    lifetime.on(activeCameraPositionHandle, 'cameraPositionChanged', (_event, { model, context }) => {
      if (context !== owner) follow(model);
    });
    lifetime.on(mapCompositionChangeController, 'mapCompositionChangeBegin', (_event, context) => {
      if (!context) this.camera = undefined;
    });
    lifetime.on(mapCompositionChangeController, 'mapCompositionChangeEnd', (_event, context) => {
      if (context) this.isCameraDue = false;
      if (mapCompositionChangeController.isChanging()) return undefined;
      const drawing = this.draw();
      // Before its first view there is no map to go on with, however long that takes or fails.
      return Promise.race([drawing, this.firstView.promise]).then(() => waitAtMost(patience, drawing));
    });
    lifetime.interval(() => this.retryServices(({ isVisible }) => isVisible), servicePause);
    lifetime.add(() => display.clear());
    // A map that comes after the workspace was opened hears of no change.
    activeCameraPositionHandle
      .getCameraPosition()
      .then((model) => {
        if (!isFollowing && !lifetime.hasEnded) follow(model);
      })
      .catch(logFailure(logger, 'Reading the camera position'));
  }

  /** Fulfilled when the map shows its first camera position. */
  readonly getFirstViewPromise = (): Promise<void> => this.firstView.promise;

  /** Done when the map stands where the camera position says; it fails when the map cannot go there. */
  readonly waitForCamera = async (): Promise<void> => {
    await this.firstView.promise;
    if (this.isCameraDue && !this.inputs.mapCompositionChangeController.isChanging())
      await this.applyCamera();
  };

  readonly getDisplayCrs = (): CrsRequest | undefined => this.displayCrs;

  /** Shows and hides what has limits of height or scale, as the map stands now. */
  readonly updateReach = (): Promise<void> => {
    const { widget } = this.inputs;
    return this.display.setReach({ height: widget.getHeight(), scale: widget.getScale() });
  };

  /** Asks the services again that could not say what they can do. Each one's layers come as soon as it answers. */
  retryServices(isWanted: (cluster: CrsAwareCluster) => boolean = () => true): void {
    for (const cluster of this.display.getClusters().filter(isWanted)) {
      this.legendClusterer
        ?.askAgain(cluster)
        .then((hasAnswered) => hasAnswered && this.drawSoon())
        .catch(logFailure(logger, 'Asking a service again'));
    }
  }

  /** What is asked for at once is drawn once: no tile is fetched for a place that the camera only passes. */
  private drawSoon(): void {
    const { mapCompositionChangeController, lifetime } = this.inputs;
    if (this.isDrawingDue || mapCompositionChangeController.isChanging()) return;
    this.isDrawingDue = true;
    nextTask().then(() => {
      this.isDrawingDue = false;
      if (!lifetime.hasEnded && !mapCompositionChangeController.isChanging()) this.draw();
    });
  }

  private draw(): Promise<void> {
    const drawing = this.render();
    // Whoever waits for it may have lost patience by then.
    drawing.catch(logFailure(logger, 'Drawing the map'));
    return drawing;
  }

  /** Without a camera position there is nothing to draw. */
  private async render(): Promise<void> {
    if (this.camera === undefined) return;
    await this.applyCamera();
    const update = this.updateLegend().catch((error) => {
      logger.error('The legend cannot be shown', error);
      return this.display.setClusters([]);
    });
    await waitAtMost(patienceWithLayers, update);
  }

  private readonly applyCamera = this.renderings.liftToLocked(async (): Promise<void> => {
    const { camera } = this;
    const displayCrs = await camera?.getDisplayCRS();
    if (camera === undefined || displayCrs === undefined) return;
    const isOtherMap = !isEqual(displayCrs, this.displayCrs);
    if (isOtherMap || this.isCameraDue) {
      const [crs, target] = await Promise.all([
        this.inputs.crsManager.getCRS(displayCrs),
        this.findTarget(camera),
      ]);
      if (this.inputs.lifetime.hasEnded) return;
      if (isOtherMap) this.replaceMap(displayCrs, crs);
      await this.inputs.widget.moveCamera(target);
      if (camera === this.camera) this.isCameraDue = false;
      this.firstView.resolve();
      this.onCameraMoved();
    }
    this.updateReach().catch(logFailure(logger, 'Following the camera'));
  });

  private replaceMap(displayCrs: CrsRequest, crs: CrsBase): void {
    this.inputs.widget.prepare(crs);
    this.displayCrs = displayCrs;
    this.legendClusterer = this.inputs.createLegendClusterer(crs);
    this.display.clear();
  }

  /** Done when all layers that can be shown are on the map, or when the legend has changed again. */
  private async updateLegend(): Promise<void> {
    const { legendClusterer, display } = this;
    const { activeLegendHandle, lifetime } = this.inputs;
    if (legendClusterer === undefined) return;
    const isLatest = this.updates.begin();
    const entries = await activeLegendHandle.getFlattenedLegendEntries();
    tellEntriesApart(entries);
    // Clusters of the former coordinate system must not reach a map that has replaced it meanwhile.
    const isCurrent = (): boolean =>
      isLatest() && legendClusterer === this.legendClusterer && !lifetime.hasEnded;
    let shown: Promise<void> | undefined;
    const show = async (isWhole: boolean): Promise<void> => {
      const lists = legendClusterer.calculateClusters(entries, display.getClusters(), isWhole);
      for await (const clusters of lists) {
        if (!isCurrent()) return;
        shown = display.setClusters(clusters);
      }
    };
    display.retryFailures();
    await show(false);
    // Nobody waits for layers that are switched off, nor for their services.
    if (isCurrent()) show(true).catch(logFailure(logger, 'Looking at the layers that are switched off'));
    await shown;
  }

  private async findTarget(camera: CameraPositionModelBase): Promise<CameraTarget> {
    const { crsManager, coordinatesTransformer } = this.inputs;
    const [latLng, position, height, bbox, animationTime] = await Promise.all([
      crsManager.getCRS(latLngDefinition),
      camera.getGeoPosition(),
      camera.getHeight(),
      camera.getBoundingBox(),
      camera.getAnimationTime(),
    ]);
    const degrees = coordinatesTransformer.transformSync(position.getCRS(), latLng, position.getCoords());
    const center = latLngOf(degrees, latLng.getAxes());
    const box = bbox && (await this.findBox(bbox, position.getCRS(), latLng));
    return { center, height: height as number, box, animationTime };
  }

  /** A stored box names its own CRS; one that was set later is in that of the centre. */
  private async findBox(bbox: CameraBox, centerCrs: CrsBase, latLng: CrsBase): Promise<Wgs84Box> {
    const { crsManager, boundingBoxConverter } = this.inputs;
    let [corners, crs] = [bbox as Box, centerCrs];
    if ('envelope' in bbox) {
      const { lowerCorner, upperCorner } = bbox.envelope as Record<string, StoredCorner>;
      corners = [...lowerCorner!.coordinates, ...upperCorner!.coordinates];
      crs = await crsManager.getCRS(lowerCorner!.crs);
    }
    const [south, west, north, east] = await boundingBoxConverter.convert(corners, crs, latLng);
    return { south, west, north, east };
  }
}

interface StoredCorner {
  readonly crs: string;
  readonly coordinates: readonly [number, number];
}
