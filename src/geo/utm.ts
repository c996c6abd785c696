/*
 * Finds the UTM system for a point or a zone text, and reads the zone back from a system's name. A
 * point is first turned into degrees: its longitude picks the zone, the sign of its latitude the
 * hemisphere. Both ways end in one EPSG code, which the CRS manager resolves.
 */
import { checkThat, isAbsent, isObject } from '../kernel/checks';
import type { CoordinatesTransformer } from './coordinates-transformer';
import type { CrsBase } from './crs';
import { lngLatDefinition } from './crs';
import type { CRSManager } from './crs-manager';
import type { Point } from './geometry';

/** The EPSG codes of the zones of WGS 84 count from these. */
const north = 32600;
const south = 32700;
const zoneWidth = 6;
const lastZone = 60;

function refuseNull(name: string, isNull: boolean): void {
  if (isNull) throw new Error(`ArgumentNull: ${name} is null.`);
}

/** The Universal Transverse Mercator zones of WGS 84, all six degrees wide: Norway and Svalbard are no exceptions. */
export class UtmQuobe {
  constructor(
    private readonly crsManager: Pick<CRSManager, 'getCRS'>,
    private readonly coordinatesTransformer: Pick<CoordinatesTransformer, 'transformGeometry'>,
  ) {
    refuseNull('crsManager', isAbsent(crsManager));
    checkThat(isObject(crsManager), 'Invalid crsManager provided. crsManager must be crsManager');
    refuseNull('coordinatesTransformer', isAbsent(coordinatesTransformer));
    checkThat(isObject(coordinatesTransformer), 'Invalid coordinatesTransformer provided.');
  }

  /** Such as "33N", or " 9N". */
  readonly getZoneForCrs = (crs: CrsBase): string => {
    refuseNull('crs', crs === null);
    checkThat(isObject(crs), 'Invalid crs provided. crs must be CRS');
    const name = crs.getName() ?? '';
    checkThat(name.includes('UTM'), 'Provided CRS is not a UTM CRS');
    // A name that ends in "zone 9N" yields " 9N", blank included, which getCrsForZone accepts
    // again.
    return name.slice(-3);
  };

  readonly getCrsForZone = async (zone: string): Promise<CrsBase> => {
    // Undefined passes here and fails the type check below, so null alone is reported as
    // ArgumentNull.
    refuseNull('zone', zone === null);
    checkThat(typeof zone === 'string', 'Invalid zone provided. zone must be string');
    // Without a match the list is empty, number stays undefined, and the next check refuses the
    // text.
    const [, number, hemisphere] = /^\s*(\d{1,2})([NS])\s*$/.exec(zone.toUpperCase()) ?? [];
    checkThat(number !== undefined, 'Incorrect zone provided.');
    return this.getCrs(Number(number), hemisphere === 'S');
  };

  readonly getUtmCrsForPoint = async (point: Point): Promise<CrsBase> => {
    refuseNull('point', isAbsent(point));
    checkThat(isObject(point), 'Invalid point provided');
    const degrees = await this.crsManager.getCRS(lngLatDefinition);
    const [longitude, latitude] = (
      await this.coordinatesTransformer.transformGeometry(point, degrees)
    ).getCoords();
    // NaN fails these comparisons too, so it stops here instead of ending up in an EPSG code.
    checkThat(
      Math.abs(latitude) <= 90 && Math.abs(longitude) <= 180,
      `Provided (lat, lon) coordinates are invalid (${latitude}, ${longitude})`,
    );
    // For 15 east, floor(195 / 6) + 1 = 33. For 180 east the sum is 61, which the minimum brings
    // back to 60. The equator belongs to the north.
    return this.getCrs(Math.min(Math.floor((longitude + 180) / zoneWidth) + 1, lastZone), latitude < 0);
  };

  /**
   * The degrees serve to choose the zone; the result is converted from the point as it was given.
   */
  readonly getUtmPoint = async (point: Point): Promise<Point> =>
    this.coordinatesTransformer.transformGeometry(point, await this.getUtmCrsForPoint(point));

  private getCrs(zone: number, isSouth: boolean): Promise<CrsBase> {
    return this.crsManager.getCRS({ base: `EPSG:${(isSouth ? south : north) + zone}` });
  }
}
