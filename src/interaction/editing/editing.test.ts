/*
 * These tests drive the geometry editing controller end to end on a Leaflet map, through the same
 * drag and dragend entry points that map events use. The prepare helper draws one feature, names
 * it in the editing handle, adds the removal button to the document and returns the controls with
 * probes. A test usually starts editing, drags handles found by their position, ends the drags and
 * then reads three traces: the updates written to the source's change handle, the announced
 * is-modified values and the number of temporary layers left. Handles and announcements may arrive
 * later than the call that causes them, so many checks poll.
 */
import { describe, expect, it, vi } from 'vitest';
import { FeatureReference, type FeatureSetChangeHandle } from '../../data';
import { type CoordsGeometry, type Feature, LineString, type Point } from '../../geo';
import { mapCrs } from '../../geo/crs.fixture';
import type { PlainObject } from '../../kernel/checks';
import { featureOf, openMap, pointOf } from '../../map/leaflet/features/layers.fixture';
import { createTemporaryLayers } from '../drawing/temporary-layers';
import { createEditing } from '.';

/**
 * The controller asks for its style under the alias 'editingStyle', so the shorthand key in the
 * assets object must keep this very name. One case below passes no assets to make the start fail.
 */
const editingStyle = { id: 'editing', icon: { image: 'resources/main-vertex.svg', size: [32, 32] } };

// biome-ignore format: one position is no list to be read downwards.
const path = [[52, 18], [52, 19], [53, 19]];
/**
 * Default feature of prepare. With three vertices, exactly one can be spared before the line
 * reaches its minimum of two.
 */
const road = featureOf('road', 'LineString', path);

/** A map that draws the feature, which the handle names. */
async function prepare(feature = road, assets: PlainObject = { editingStyle }, displayCrs = 'EPSG:3857') {
  const rooms = await openMap(displayCrs, {}, assets);
  const { data, lifetime, mapadapter, featuresProvider } = rooms;
  const { shown, moniker, answer, changeHandle } = await rooms.addLayer('things');
  await answer([feature]);
  const [source] = await (await shown.legendEntryModel!.getDataset()).getSources();
  data.featureSourceDescriptionProvider.introduce(moniker, source!);
  // Only loads the reference and doesn't check that such a feature is drawn; a wrong id shows up
  // when editing starts.
  const name = (id: string) => data.editingFeatureHandle.loadModel(new FeatureReference(id, moniker));
  await name(feature.getId()!);

  const button = document.body.appendChild(document.createElement('button'));
  // The button is in the document under this id before createEditing runs. Its visible binding
  // acts through style.display, which the tests read.
  button.id = 'remove-vertex-button';
  button.dataset.bind = 'click: onClick, visible: isVisible';
  // Goes with the lifetime, so that a later test doesn't meet two buttons with the same id.
  lifetime.add(() => button.remove());
  const map = { getContext: async () => rooms, getMapAdapter: async () => mapadapter };
  const temporaryLayers = createTemporaryLayers({ data, map, lifetime });
  const control = createEditing({ ...rooms, map, temporaryLayers });
  const controller = await control.editing.singleGeometryEditingController();
  const told: boolean[] = [];
  controller.on('is-modified', (_event, isModified) => told.push(isModified));
  // The spy still calls through, and it sits on the handle of the feature's own source. Updates to
  // the handles, edges and fill go to other change handles and are not counted here.
  const updates = vi.spyOn(changeHandle, 'updateFeature');

  // Sends a drag at once for whatever feature it is given, drawn or not, which is how the tests
  // produce events that the controller must ignore.
  const dragFeature = (dragged: Feature, to: number[]) =>
    control.drag({ feature: dragged, position: pointOf('', {}, to).getGeometry() as Point });
  return {
    ...rooms,
    ...control,
    controller,
    changeHandle,
    button,
    told,
    name,
    dragFeature,
    // One class is the layer of the feature itself, so the rest are the temporary ones: 3 while
    // editing, 0 before and after.
    countLayers: () => featuresProvider.getEnabledFeatureClassIds().length - 1,
    // Counts marker elements in the page, not features: a handle outside the view has a feature
    // but no element.
    countHandles: () => rooms.container.querySelectorAll('.leaflet-marker-draggable').length,
    getWritten: () =>
      updates.mock.calls.map(([, chunk]) => (chunk.getGeometry() as CoordsGeometry).getCoords()),
    /** Once the handle is drawn there. */
    async drag(from: number[], to: number[]) {
      // Compared as text with all values, so a handle with a height is only found by a position
      // that has it too: [52, 18, 7] gives "52,18,7".
      const isThere = (each: Feature) =>
        each.getProperties().draggable && `${(each.getGeometry() as Point).getCoords()}` === `${from}`;
      const found = await vi.waitUntil(
        async () => (await featuresProvider.filterFeaturesAndMetadataByPredicate(isThere))[0],
      );
      dragFeature(found.feature, to);
      // The feature as it was before the drag. Its id stays that of the handle, even after the
      // vertex is removed.
      return found.feature;
    },
  };
}

describe('editing a geometry', () => {
  // Four drags but only three ends, so three writes. The first end announces true, the second says
  // nothing because the line still differs, the third announces false as the line is back. The
  // fourth drag is dropped by endEditing, which announces false once more whatever the state.
  it('writes at the end of each drag, and tells when it comes to differ and when it is back', async () => {
    const { controller, drag, dragend, getWritten, told, countLayers } = await prepare();
    await controller.startEditing();
    await drag([53, 19], [53, 20]);
    expect(getWritten()).toEqual([]);
    dragend();
    await drag([53, 20], [53, 18]);
    dragend();
    await drag([53, 18], [53, 19]);
    dragend();
    await drag([53, 19], [51, 20]);
    await controller.endEditing();
    expect(getWritten().map((line) => `${line.at(-1)}`)).toEqual(['53,20', '53,18', '53,19']);
    expect([told, countLayers()]).toEqual([[true, false, false], 0]);
  });

  it('gives a dragged vertex the height 0, and takes a change of one of several lines for a change', async () => {
    const high = path.map((position) => [...position, 7]);
    const { controller, drag, dragend, getWritten, told } = await prepare(
      featureOf('river', 'MultiLineString', [high, high.slice(1)]),
    );
    await controller.startEditing();
    // Ending a drag that never began commits the unchanged geometry. No state was announced
    // before, so this first comparison already tells false.
    dragend();
    // The target has two values but the edited geometry has three per position, so the missing one
    // is filled with 0 instead of keeping the 7.
    await drag([52, 18, 7], [51, 18]);
    dragend();
    expect(getWritten().at(-1)).toEqual([[[51, 18, 0], ...high.slice(1)], high.slice(1)]);
    await expect.poll(() => told).toEqual([false, true]);
  });

  it('starts from a given geometry, in whatever CRS that is', async () => {
    const { controller, drag, dragend, getWritten, told } = await prepare();
    // Same places as the road but with east before north, so the start has to convert positions to
    // the CRS of the drawn feature.
    const eastFirst = mapCrs('EPSG:4326').withAxes('enu');
    const given = new LineString(
      eastFirst,
      path.map(([north, east]) => [east!, north!]),
    );
    await controller.startEditingWithGeometry(given);
    await drag([53, 19], [53, 20]);
    dragend();
    // The first write comes from the start itself, which commits a given geometry without waiting
    // for a drag. It equals the road after conversion, hence the false that is told first.
    expect(getWritten()).toEqual([path, [...path.slice(0, 2), [53, 20]]]);
    await expect.poll(() => told).toEqual([false, true]);
  });

  it('commits even when the panel has emptied the source’s change handle since the start', async () => {
    const { controller, changeHandle, drag, dragend } = await prepare();
    await controller.startEditing();
    // Takes the feature out of the change handle after the start had added it. The commit succeeds
    // because it adds the base feature again before each update.
    (changeHandle as FeatureSetChangeHandle).clearBaseFeatureSet();
    await drag([53, 19], [53, 20]);
    dragend();
    expect(changeHandle.getUpdatedFeatureChunks(changeHandle.getCurrentRevision())).toHaveLength(1);
  });

  it('offers the button while a vertex can be spared, and not after the end', async () => {
    const { controller, button, drag, getWritten } = await prepare();
    const isShown = () => button.style.display !== 'none';
    expect(isShown()).toBe(false);
    await controller.startEditing();
    await expect.poll(isShown).toBe(true);
    // Removes the first vertex, active from the start, and commits without any dragend. Two
    // vertices remain, so none can be spared and the button goes.
    button.click();
    await expect.poll(isShown).toBe(false);
    expect(getWritten()).toEqual([path.slice(1)]);
    // This is the midpoint between the two vertices left. Dragging it makes it a third vertex, so
    // one can be spared again even before the drag ends.
    await drag([52.5, 19], [52.5, 20]);
    await expect.poll(isShown).toBe(true);
    await controller.endEditing();
    expect(isShown()).toBe(false);
  });

  it.each([
    ['EPSG:3857', 23.4],
    ['EPSG:2180', 23.6],
  ])('offers it only for a vertex on the screen itself: %s', async (crs, justBeside) => {
    // biome-ignore format: one position is no list to be read downwards.
    const long = featureOf('long', 'LineString', [[52, 18.99], [52, 19], [52, 23], [52, 24]]);
    const { controller, widget, button, drag, dragend, countHandles } = await prepare(
      long,
      { editingStyle },
      crs,
    );
    const look = (east: number) => widget.getMap().setView([52, east], 10, { animate: false });
    const expectOffered = (isOffered: boolean) =>
      expect.poll(() => button.style.display !== 'none').toBe(isOffered);
    look(23);
    await controller.startEditing();
    // The button is hidden from the outset, so without this wait the next check could pass before
    // anything is drawn. It then holds because the active vertex is the first, at 18.99, far west
    // of the view.
    await expect.poll(countHandles).toBeGreaterThan(0);
    await expectOffered(false);
    await drag([52, 23], [52, 23.1]);
    dragend();
    await expectOffered(true);
    // At zoom 10 in EPSG:3857 a degree of longitude takes about 728 pixels, so the vertex at 23.1
    // lies some 218 pixels from the centre at 23.4: near enough to keep a handle in the margin,
    // yet off the screen.
    look(justBeside);
    await expectOffered(false);
    look(23.1);
    await expectOffered(true);
    // Three vertices remain, so one could still be spared. The button goes because the next
    // vertex, at 24, becomes active and is out of view.
    button.click();
    await expectOffered(false);
  });

  it('passes over drags of other features, of a removed vertex, and while nothing is edited', async () => {
    const { controller, drag, dragFeature, dragend, getWritten } = await prepare();
    dragFeature(pointOf('pin'), [50, 20]);
    dragend();
    await controller.startEditing();
    dragFeature(pointOf('pin'), [50, 20]);
    const removed = await drag([52, 18], [51, 18]);
    await controller.removeActiveVertex();
    // The id is no longer among the manipulator's handles, so the drag changes nothing, and the
    // dragend after it writes the same line a second time.
    dragFeature(removed, [50, 20]);
    dragend();
    await controller.endEditing();
    dragend();
    // The method is async, so the missing manipulator shows as a rejection and not as a throw at
    // the call.
    await expect(controller.removeActiveVertex()).rejects.toThrow('IllegalState');
    expect(getWritten()).toEqual([path.slice(1), path.slice(1)]);
  });

  it.each([
    ['several points', featureOf('road', 'MultiPoint', path), { editingStyle }, 'No match was made'],
    ['a feature that is not drawn', pointOf('other'), { editingStyle }, 'does not exist on the map'],
    ['no style for editing', road, {}, 'Asset with the provided alias does not exist: editingStyle'],
  ])('leaves nothing of a start that fails: %s', async (_case, feature, assets, message) => {
    const { editing, name, countLayers } = await prepare(feature, assets);
    // In the second case this names a feature that isn't drawn; in the others it names the same
    // one again.
    await name('road');
    await expect(editing.editingFeatureGeometryModeController.activate()).rejects.toThrow(message);
    expect(countLayers()).toBe(0);
    // Must not reject: a failed start leaves an empty list of layers, not an absent one, and
    // ending is allowed from there.
    await editing.editingFeatureGeometryModeController.deactivate();
  });

  it('has only its layers while no feature is named, and keeps starts and ends in turn', async () => {
    const { controller, data, countLayers } = await prepare();
    await expect(controller.endEditing()).rejects.toThrow('IllegalState');
    await data.editingFeatureHandle.unsetModel();
    await controller.startEditing();
    // The refusal comes before the new start touches anything, so the three layers of the first
    // remain.
    await expect(controller.startEditing()).rejects.toThrow('IllegalState');
    expect(countLayers()).toBe(3);
    expect(controller.getActiveVertexFeatureId).toThrow('A geometry manipulator is not initialized');
    // Called together, they work only in turn: the start needs the old layers gone, and the last
    // end needs the start to be done.
    await Promise.all([controller.endEditing(), controller.startEditing(), controller.endEditing()]);
    expect(countLayers()).toBe(0);
  });

  it.each(['EPSG:3857', 'EPSG:2180'])('gives elements only to the handles in view: %s', async (crs) => {
    // biome-ignore format: one position is no list to be read downwards.
    const long = featureOf('long', 'LineString', [[52, 18.99], [52, 19], [52, 23]]);
    const { controller, widget, countHandles, drag } = await prepare(long, { editingStyle }, crs);
    const look = (east: number) => widget.getMap().setView([52, east], 10, { animate: false });
    look(19);
    await controller.startEditing();
    // The vertices at 18.99 and 19 and the midpoint between them. The other midpoint, at 21, is
    // far outside.
    await expect.poll(countHandles).toBe(3);
    look(23);
    await expect.poll(countHandles).toBe(1);
    // The midpoint follows into the view, and the dragged handle stays when it leaves.
    await drag([52, 23], [52, 27]);
    // The midpoint between 19 and 27 now lies at 23, the centre of the view, and the dragged
    // handle keeps its element at 27.
    await expect.poll(countHandles).toBe(2);
    look(19);
    await expect.poll(countHandles).toBe(3);
  });

  it('thins out handles that crowd the view, and has them all again from nearer', async () => {
    const positions = Array.from({ length: 1001 }, (_, at) => [52, 19 + at / 1000]);
    const { controller, widget, countHandles } = await prepare(featureOf('fine', 'LineString', positions));
    await controller.startEditing();
    // There are 2001 handles in all, 1001 vertices and 1000 midpoints, of which only a part gets
    // elements.
    await expect.poll(countHandles).toBe(401);
    // The view and its margin reach 240 pixels to each side, where handles lie 23.3 pixels apart.
    widget.getMap().setView([52, 19.5], 16, { animate: false });
    // 240 / 23.3 is a little over 10, so ten handles on each side and the one at the centre
    // itself.
    await expect.poll(countHandles).toBe(21);
  });
});
