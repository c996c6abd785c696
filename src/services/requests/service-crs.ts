import { AxisOrderMapperCreator, type CrsBase, type CrsDefinition, crsCodeOf, reorderBox } from '../../geo';
import { mapPositions } from '../../geo/coordinates';
import type { FilterAsset } from '../../model/filters/filter-tree';
import type { ServiceRecord } from '../../model/services/services';
import { mapFilterGeometries } from '../filters/filter-geometries';

export interface ServiceCrs {
  /** How the service takes the coordinates of requests. */
  readonly reads: CrsDefinition;
  /** How it means those of its answers. */
  readonly writes: CrsDefinition;
}

/**
 * What a service means by the name of a CRS. Servers differ on the axis order of one code, so their records may
 * tell it; else it is the code's own, except that JSON has the longitude first, whatever the CRS is called.
 */
export function serviceCrs(crsName: string, serviceAsset: ServiceRecord, answerFormat = ''): ServiceCrs {
  const base = crsCodeOf(crsName);
  const ofFormat = /json/i.test(answerFormat) ? 'enu' : undefined;
  return {
    reads: { base, fixedAxes: serviceAsset.expectsInputWithAxes },
    writes: { base, fixedAxes: serviceAsset.providesOutputWithAxes ?? ofFormat },
  };
}

/** A filter as one service wants it written: in its axis order and with its name for the CRS. For requests only. */
export function inServiceTerms(
  filter: FilterAsset,
  own: CrsBase,
  read: CrsBase,
  crsCode: string,
): Promise<FilterAsset> {
  const [from, to] = [own.getAxes(), read.getAxes()];
  const reorder = AxisOrderMapperCreator(from, to);
  return mapFilterGeometries(filter, {
    box: ({ box }) => ({ box: reorderBox(box, from, to), crsCode }),
    geometry: ({ type, coordinates }) => ({ type, coordinates: mapPositions(coordinates, reorder), crsCode }),
  });
}
