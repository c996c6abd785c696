/*
 * Sets up a live Leaflet map in the page and lets a test play the feature service behind it. Every
 * read that a layer subscribes to lands in a queue, from which the test takes it and answers with
 * features or an error. Further helpers move the map, collect the drawn shapes and read colours
 * off the canvas. The container goes away with the lifetime of the data context.
 */
import L from 'leaflet';
import { Observable, type Subscriber } from 'rxjs';
import { expect, vi } from 'vitest';
import { described } from '../../../data';
import { createDataContext } from '../../../data/data.fixture';
import { NetworkConnectionStatusEmitter } from '../../../device/network';
import { type CoordsType, Feature, geometryKinds, type Properties } from '../../../geo';
import { crsAssets, mapCrs, projectedCrsAssets } from '../../../geo/crs.fixture';
import type { PlainObject } from '../../../kernel/checks';
import type { BboxFilter } from '../../../model/filters/filter-tree';
import { monikerOf } from '../../../model/sources/source-kit';
import { createMapGestures } from '../../gestures';
import { createMapAdapter, type MapInputs } from '..';

/** Coordinates are degrees, latitude first. */
export const featureOf = (id: string, type: CoordsType, coordinates: unknown, properties: Properties = {}) =>
  new Feature(new geometryKinds[type](mapCrs('EPSG:4326'), coordinates as never), properties, id);

export const pointOf = (id: string, properties: Properties = {}, position = [52, 19]) =>
  featureOf(id, 'Point', position, properties);

/** A read that waits for the test's answer. */
export interface Read {
  /**
   * The lower corner's coordinates, then the upper corner's, in the order the filter has them.
   */
  readonly box: readonly number[];
  readonly subscriber: Subscriber<Feature>;
}

/**
 * The name is the id as well, so layers added under one name describe the same source.
 */
const wfsSource = (localName: string) => ({
  id: localName,
  type: 'wfsFeatureType',
  typeName: { namespace: 'urn:test', localName },
  service: { id: 'wfs', type: 'wfsService', url: 'https://wfs.example' },
});

/** A real map of 400 by 400 pixels around 52° north, 19° east, whose feature services the test plays. */
export async function openMap(
  displayCRS = 'EPSG:3857',
  extensions: Partial<MapInputs> = {},
  assets: PlainObject = {},
) {
  const reads: Read[] = [];
  const creator = ({ filter }: { filter: BboxFilter }) => {
    const { lowerCorner, upperCorner } = filter.operands[0].value.envelope;
    const box = [...lowerCorner.coordinates, ...upperCorner.coordinates] as number[];
    return {
      // A read is queued on subscription, not when getRecords is called. The void keeps push's
      // number from being returned to RxJS, which expects a teardown there.
      getRecords: () => new Observable<Feature>((subscriber) => void reads.push({ box, subscriber })),
    };
  };
  // The CRS assets are cloned so that changes to them cannot leak into another test. The caller's
  // assets are spread last and replace defaults of the same key.
  const rooms = createDataContext(
    {
      crses: structuredClone([...crsAssets, ...projectedCrsAssets]),
      defaultStyle: {
        id: 'default',
        fill: { color: '#0000ff' },
        stroke: { color: '#0000ff', width: 2 },
        radius: 4,
      },
      defaultSelectionStyle: {
        id: 'selection',
        fill: { color: '#00ff00' },
        stroke: { pattern: '2, 2' },
        radius: 9,
      },
      ...assets,
    },
    { extendedRecordsetFactoryPatterns: [{ pattern: described(['query', 'wfsFeatureType']), creator }] },
  );
  const { models, workspace, data, lifetime } = rooms;
  const container = document.body.appendChild(document.createElement('div'));
  container.style.cssText = 'position: absolute; inset: 0 auto auto 0; width: 400px; height: 400px';
  lifetime.add(() => container.remove());
  // Takes the place of the browser's own event source, so that comeOnline can announce a
  // connection at will.
  const networkIndicator = new EventTarget();
  const network = new NetworkConnectionStatusEmitter(networkIndicator, lifetime);
  const gestures = createMapGestures();
  const context = await createMapAdapter({ ...rooms, gestures, network, container, ...extensions });
  const { mapadapter, widget } = context;
  const geoPosition = { type: 'point', crsCode: 'EPSG:4326', coords: [52, 19] };
  await rooms.show();
  // The display CRS reaches the map with this camera position, while the position itself stays in
  // EPSG:4326.
  await workspace.activeCameraPositionHandleMain.loadModel(
    await models.modelManager.getModel('cameraPosition', {
      id: 'start',
      displayCRS,
      geoPosition,
      height: 1_000_000,
    }),
  );
  await mapadapter.getInitializedPromise();

  const nextRead = async (): Promise<Read> => {
    // Reads begin asynchronously, so this polls; if none comes, vitest's timeout fails the test.
    // The oldest read is handed out first, and only once.
    await vi.waitUntil(() => reads.length > 0, { interval: 1 });
    return reads.shift()!;
  };

  let entryCount = 0;
  /** A name stands for a feature type of a service. */
  async function addLayer(source: string | PlainObject, vector: PlainObject = {}, zIndex = 1) {
    const id = `entry${entryCount++}`;
    const dataset = { id, sources: [typeof source === 'string' ? wfsSource(source) : source] };
    const entry = await models.modelManager.getModel('legendEntry', { id, dataset, style: { vector } });
    const shown = await mapadapter.addTemporaryFeatureLayer(entry as never, zIndex);
    const description = await rooms.describe(dataset.sources[0]!);
    const moniker = await monikerOf(description);
    const told: string[] = [];
    // Events are noted in the order they fire, but only from here on: what the layer told while it
    // was being added is not in the list.
    shown.layer.on('load failure recovery', ({ type }) => told.push(type));
    /** Answers a read, and waits until the layer has taken it in. */
    const answer = async (outcome: readonly Feature[] | Error, read?: Read): Promise<void> => {
      const { subscriber } = read ?? (await nextRead());
      // The listener has to stand before the answer goes out, or a quick "load" would be missed. A
      // failed read ends in "load" too, whereas one that has been superseded brings none of its
      // own.
      const loaded = new Promise((resolve) => shown.layer.once('load', resolve));
      if (outcome instanceof Error) subscriber.error(outcome);
      else for (const feature of outcome) subscriber.next(feature);
      // Needed even after the last feature, since the layer collects them until the stream ends.
      // After an error it does nothing.
      subscriber.complete();
      await loaded;
    };
    const changeHandle = await data.changeHandleTransitorySetManager.getItem(description);
    const getIds = async () =>
      (await context.featuresProvider.filterFeaturesByPredicate(moniker)).map((each) => each.getId());
    return { shown, moniker, told, answer, changeHandle, getIds };
  }

  const getShapes = (): L.Layer[] => {
    const shapes: L.Layer[] = [];
    // The map also lists renderers, groups and tooltips, which are left out here.
    widget
      .getMap()
      .eachLayer(
        (layer) => void ((layer instanceof L.Path || layer instanceof L.Marker) && shapes.push(layer)),
      );
    return shapes;
  };

  const pixelOf = (position: readonly number[]) => widget.getMap().latLngToContainerPoint(position as never);

  /** What the canvas shows at a place, as "#rrggbb"; nothing where it is clear. */
  function colorAt(position: readonly number[]): string | undefined {
    const canvas = container.querySelector('canvas')!;
    // The canvas may be larger than the view and have several pixels to a CSS pixel. If it starts
    // at -40 with a ratio of 2, container pixel 200 becomes (200 + 40) * 2 = 480. Subtracting page
    // positions from container ones works because the container sits in the page's corner.
    const { left, top, width } = canvas.getBoundingClientRect();
    const { x, y } = pixelOf(position)
      .subtract([left, top])
      .multiplyBy(canvas.width / width);
    // Canvas data comes without alpha multiplied in, so a half transparent blue still reads as
    // "#0000ff".
    const [red, green, blue, alpha] = canvas.getContext('2d')!.getImageData(x, y, 1, 1).data;
    return alpha === 0
      ? undefined
      : `#${[red, green, blue].map((part) => part!.toString(16).padStart(2, '0')).join('')}`;
  }

  return {
    ...rooms,
    ...context,
    container,
    gestures,
    reads,
    nextRead,
    addLayer,
    getShapes,
    pixelOf,
    colorAt,
    // Leaflet paints its canvas in a later animation frame, so the colour is polled; the caller
    // must await the result.
    expectColor: (position: readonly number[], color: string | undefined) =>
      expect.poll(() => colorAt(position)).toBe(color),
    // Without animation "moveend" has fired by the time this returns. A positive x moves the view
    // to the right: 100 is a quarter of its width.
    pan: (x: number) => widget.getMap().panBy([x, 0], { animate: false }),
    comeOnline: () => networkIndicator.dispatchEvent(new Event('online')),
  };
}
