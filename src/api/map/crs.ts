/*
 * Lets scripts read and change the CRS in which the map is displayed, and transform points or
 * GeoJSON between two of them. The current CRS is kept here: it is filled in by a promise that is
 * handed on to createMember, and replaced after the map has really switched. Transformations fall
 * back on it when the script leaves out the source or the target. The registration methods store
 * nothing and only log a warning and answer.
 */
import type { AxisOrder, CrsBase, CrsRequest } from '../../geo';
import { GeoJsonToInternal, InternalToGeoJson } from '../../geo/formats';
import { checkThat, isAbsent, isObject } from '../../kernel/checks';
import { getLogger } from '../../kernel/logging';
import { cloneObject } from '../../kernel/objects';
import type { GeoJson } from '../contract/geojson';
import type { CrsApi, CrsName, CrsTransformation, MapPoint } from '../contract/map';
import { hasPlace } from '../geojson-output';
import { createMember } from '../members';
import {
  ApiFailure,
  createOperations,
  later,
  refuseUnless,
  textAfter,
  textForm,
  unchecked,
} from '../operations';
import { checkIsPlace, placeRule, type ScriptView, toMapPoint, toPoint, type ViewRooms } from './view';

const logger = getLogger('CRS');
const noRegistration = "Application API doesn't have a concept of CRS registration.";

/**
 * Gives undefined for null or for a record without a code, so the check in setCurrent can refuse
 * it instead of throwing.
 */
const codeOf = (crs: CrsName): string => (typeof crs === 'string' ? crs : crs?.code);

function toRequest(base: string, isEastFirst: unknown, axes: unknown): CrsRequest {
  // An explicit false leaves the axes as the CRS defines them. Otherwise they are fixed: true
  // gives 'enu' whatever the axes say, a missing flag with axes 'neu' gives 'neu', and with
  // neither of them the result is 'enu'.
  if (isEastFirst === false) return base;
  return { base, fixedAxes: isEastFirst !== true && typeof axes === 'string' ? (axes as AxisOrder) : 'enu' };
}

function checkTransformation(config: CrsTransformation): void {
  refuseUnless(!isAbsent(config), 'Invalid parameter: config is not defined');
  const { points, geojson } = config;
  // One of the two is enough, and a null counts as missing.
  refuseUnless(!isAbsent(points ?? geojson), 'Either points or geojson must be present in the config');
  refuseUnless(
    isAbsent(points) || Array.isArray(points),
    'Invalid parameter: config points should be an array',
  );
  refuseUnless(
    isAbsent(geojson) || Array.isArray(geojson) || (isObject(geojson) && !isAbsent(geojson.type)),
    'Invalid GeoJSON',
  );
}

export function createCrsApi({ models, workspace, lifetime }: ViewRooms, view: ScriptView): CrsApi {
  const { crsManager, coordinatesTransformer } = models;
  const operation = createOperations('CRS', lifetime, { ...later, errback: unchecked, callback: unchecked });
  // Has no value until the promise below resolves, and the methods read it without a test of their
  // own.
  let current: CrsBase;
  const ready = workspace.currentCrsProvider.getCurrentDisplayCrs().then((crs) => {
    current = crs;
  });

  const display = (code: string) =>
    view.inTurn(async (adapter, former) => {
      const crs = await crsManager.getCRS(code);
      // The requested CRS is already shown, so the map is left alone and the call still succeeds.
      if (crs.equalsTo(current)) return;
      const { setDisplayCRS } = workspace.activeCameraPositionHandleMain;
      await setDisplayCRS(crs.getDefinition());
      try {
        // Setting the CRS does not prove that the map can show it; that is known when the camera
        // has followed.
        await adapter.waitForCamera();
      } catch (failure) {
        // With a CRS that the map cannot show, the camera would never move it again.
        await setDisplayCRS(former.getDefinition());
        throw failure;
      }
      // Reached only after the camera has followed, so a failed switch leaves the old value in
      // place.
      current = crs;
    });

  function transformPoints(points: MapPoint[], source: CrsBase, target: CrsBase, crsId: string) {
    const moved = points.map((point) =>
      coordinatesTransformer.transformGeometrySync(toPoint(point, source), target),
    );
    // The coordinates of all points are checked together, so a single one without a valid place
    // refuses the whole call.
    checkIsPlace(moved.flatMap((point) => point.getCoords()));
    return moved.map((point) => ({ ...toMapPoint(point), crsId }));
  }

  async function transformGeoJson(
    given: GeoJson | GeoJson[],
    source: CrsBase,
    target: CrsBase,
    name: string,
  ) {
    // A collection is unpacked into its features and packed again at the end. A list comes back as
    // a list, and a single object as the first and only result.
    const isCollection = !Array.isArray(given) && given.type === 'FeatureCollection';
    const items = GeoJsonToInternal((isCollection ? given.features : given) as never, source);
    const moved = await Promise.all(
      items.map((item) => coordinatesTransformer.transformGeometry(item, target)),
    );
    // Each result names the target as it was asked for, since the coordinates alone do not tell
    // which CRS they are in.
    const written = InternalToGeoJson(moved).map((item) => ({
      ...item,
      crs: { type: 'name', properties: { name } },
    }));
    checkThat(written.every(hasPlace), placeRule);
    if (isCollection) return { type: 'FeatureCollection', features: written } as GeoJson;
    return (Array.isArray(given) ? written : written[0]) as GeoJson | GeoJson[];
  }

  async function transform(config: CrsTransformation) {
    const { points, geojson } = cloneObject(config);
    // The current CRS stands in for a missing source or target, so points with just a targetCrsId
    // are taken to be in the displayed one.
    const sourceCrs = config.sourceCrsId ?? current.getCode();
    const targetCrs = config.targetCrsId ?? current.getCode();
    const [source, target] = await Promise.all([
      crsManager.getCRS(toRequest(sourceCrs, config.sourceCrsFixedAxesEnu, config.sourceCrsFixedAxes)),
      crsManager.getCRS(toRequest(targetCrs, config.targetCrsFixedAxesEnu, config.targetCrsFixedAxes)),
    ]).catch((failure) => {
      // The failure carries the input and both codes, with the defaults filled in, next to its
      // text.
      const details = { points, geojson, sourceCrs, targetCrs };
      throw new ApiFailure(`Error while resolving CRS: ${textForm(failure)}`, details);
    });
    // If both are given, the GeoJSON is transformed and the points are left out of the answer.
    return isAbsent(geojson)
      ? { points: transformPoints(points!, source, target, targetCrs) }
      : { geojson: await transformGeoJson(geojson, source, target, targetCrs) };
  }

  const operations: CrsApi = {
    getCurrent: () => current.getCode(),

    setCurrent: operation({
      takes: 1,
      check: (crs) => refuseUnless(typeof codeOf(crs) === 'string', 'Invalid parameter: crs is not defined'),
      async run(crs: CrsName) {
        const crsId = codeOf(crs);
        await display(crsId);
        return { crsId };
      },
      failure(failure, [crs]) {
        // The script gets the same text whatever went wrong, so the real cause goes to the debug
        // log. A rejection may come without a value, hence the optional access.
        logger.debug((failure as Error | undefined)?.stack);
        return `Invalid parameter: CRS ${codeOf(crs)} is not supported`;
      },
    }),

    transform: operation({
      takes: 1,
      check: checkTransformation,
      run: transform,
      failure: textAfter('Error while transforming: '),
    }),

    // No CRS is looked up: the two values are compared as they stand, so two codes for the same
    // system are not equal.
    equal: (a, b) => a === b,

    register: operation({
      takes: 1,
      run(crs: CrsName) {
        logger.warn(`${noRegistration} Firing success callback`);
        // The code is simply handed back; a later getRegistered still gives an empty array.
        return { crsIds: [codeOf(crs)] };
      },
    }),

    getRegistered() {
      logger.warn(`${noRegistration} Returning an empty array`);
      return [];
    },
  };
  return createMember('CRS', operations, ready);
}
