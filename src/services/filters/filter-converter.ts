import {
  type Box,
  type CoordsGeometry,
  type CrsBase,
  converterBetween,
  encloseBox,
  geometryFactory,
  MapSpaceCRS,
  type Position,
  wgs84,
} from '../../geo';
import { linesOf, mapPositions, type Structure } from '../../geo/coordinates';
import { checkThat, hasMethod, isObject } from '../../kernel/checks';
import { cloneObject } from '../../kernel/objects';
import type { Pending } from '../../kernel/promises';
import type {
  BboxFilter,
  ComparisonFilter,
  ComparisonOperator,
  FilterAsset,
} from '../../model/filters/filter-tree';
import type { ExpressionOperandModel, OperandModel } from '../../model/filters/operands';
import type { Models } from '../../model/models';
import { bboxFilterOf, mapFilterGeometries } from './filter-geometries';

export interface Comparison {
  readonly valueReference: string;
  readonly literal: unknown;
}

interface FilterParameters {
  bbox: { readonly coordinates: Box; readonly crsCode: string };
  propertyIsLike: Comparison;
  propertyIsEqualTo: Comparison;
  and: { readonly operands: readonly OperandModel[] };
  or: { readonly operands: readonly OperandModel[] };
}
type FilterType = keyof FilterParameters;

const comparing =
  (operator: ComparisonOperator) =>
  (parameters: Comparison): ComparisonFilter => {
    checkThat(isObject(parameters), 'filterParameters must be an object');
    return {
      operator,
      operands: [
        { operator: 'valueReference', value: parameters.valueReference },
        { operator: 'literal', value: parameters.literal },
      ],
    };
  };

const joining =
  (operator: 'and' | 'or') =>
  async ({ operands }: FilterParameters['and']): Promise<object> => ({
    operator,
    operands: await Promise.all(operands.map((operand) => operand.toAsset())),
  });

/** What a position gains by going eastwards round the earth at its latitude: nothing unless the date line tears the CRS. */
function lapAt(position: Position, crs: MapSpaceCRS): readonly [number, number] {
  try {
    const [, latitude] = converterBetween(crs, wgs84('enu'))(position);
    const toPlane = converterBetween(wgs84('enu'), crs);
    const [start, end] = [toPlane([-180, latitude]), toPlane([180, latitude])];
    return [end[0] - start[0], end[1] - start[1]];
  } catch {
    // The date line lies beyond what the projection knows.
    return [0, 0];
  }
}

/**
 * The coordinates of a moved shape. In degrees and on flat maps of the world, what reaches past the date line lands at
 * the other end, and the shape would become a band round the earth: its positions are kept on the side of its middle.
 */
function inOnePiece(moved: CoordsGeometry, given: CoordsGeometry): Structure {
  const [source, target] = [given.getCRS(), moved.getCRS()];
  if (!(source instanceof MapSpaceCRS && target instanceof MapSpaceCRS)) return moved.getCoords();
  const positions = linesOf(given.getCoords()).flat();
  if (positions.length === 0) return moved.getCoords();
  const middleAlong = (axis: 0 | 1) => {
    const values = positions.map((position) => position[axis]).sort((a, b) => a - b);
    return (values[0]! + values.at(-1)!) / 2;
  };
  const middle = converterBetween(source, target)([middleAlong(0), middleAlong(1)]);
  const [lapX, lapY] = lapAt(middle, target);
  return mapPositions<Structure>(moved.getCoords(), (position): Position => {
    const [x, y, ...height] = position;
    const laps = ((middle[0] - x) * lapX + (middle[1] - y) * lapY) / (lapX ** 2 + lapY ** 2);
    if (!(Math.abs(laps) > 0.5)) return position;
    return [x + Math.sign(laps) * lapX, y + Math.sign(laps) * lapY, ...height];
  });
}

type FilterModels = Pick<Models, 'modelManager' | 'crsManager' | 'coordinatesTransformer'>;

/** Builds the common filters, and moves the places in a filter into another CRS. */
export class FilterConverter {
  constructor(private readonly models: FilterModels) {}

  /** The box stands in the code's own axis order. */
  readonly createBBOXFilter = (bboxCoordinates: Box, crsCode: string): BboxFilter => {
    checkThat(Array.isArray(bboxCoordinates), 'bboxCoordinates provided. It must be an array');
    checkThat(typeof crsCode === 'string', 'crsCode is provided. It must be a string');
    return bboxFilterOf({ box: bboxCoordinates, crsCode });
  };

  readonly createPropertyIsLikeFilter = comparing('propertyIsLike');
  readonly createPropertyIsEqualToFilter = comparing('propertyIsEqualTo');

  private readonly builders: { [T in FilterType]: (parameters: FilterParameters[T]) => Pending<object> } = {
    bbox: ({ coordinates, crsCode }) => this.createBBOXFilter(coordinates, crsCode),
    propertyIsLike: this.createPropertyIsLikeFilter,
    propertyIsEqualTo: this.createPropertyIsEqualToFilter,
    and: joining('and'),
    or: joining('or'),
  };

  readonly createFilterModel = async <T extends FilterType>(
    filterType: T,
    parameters: FilterParameters[T],
  ): Promise<ExpressionOperandModel> => {
    checkThat(typeof filterType === 'string', 'filterType must be provided');
    checkThat(filterType.length > 0, 'filterType must be a non-empty string');
    checkThat(isObject(parameters), 'parameters must be provided');
    checkThat(Object.keys(parameters).length > 0, 'parameters must be a non-empty object');
    checkThat(Object.hasOwn(this.builders, filterType), 'provided filterType is not supported');
    return this.models.modelManager.getModel('filter', await this.builders[filterType](parameters));
  };

  /**
   * A copy whose places stand in the CRS of that code. A filter names no more than the code, so they stand in the
   * code's own axis order, also when the given CRS has another. Boxes grow to enclose their whole edge.
   */
  readonly transformFilterGeometries = async (
    filter: FilterAsset,
    outputCrs: Pick<CrsBase, 'getCode'>,
  ): Promise<FilterAsset> => {
    checkThat(isObject(filter), 'filter must be an object');
    checkThat(Object.hasOwn(filter, 'operator'), 'filter must have operator property');
    checkThat(Object.hasOwn(filter, 'operands'), 'filter must have operands property');
    checkThat(isObject(outputCrs), 'outputCrs must be an object');
    checkThat(hasMethod(outputCrs, 'getCode'), 'outputCrs must have getCode method');
    const { crsManager, coordinatesTransformer } = this.models;
    const code = outputCrs.getCode();
    return mapFilterGeometries(cloneObject(filter), {
      async box({ box, crsCode }) {
        if (crsCode === code) return undefined;
        const [source, target] = await Promise.all([crsManager.getCRS(crsCode), crsManager.getCRS(code)]);
        const enclosing = encloseBox(box, source, target);
        checkThat(enclosing !== undefined, `the box ${box} of ${crsCode} has no place in ${code}`);
        return { box: enclosing, crsCode: code };
      },
      async geometry({ type, coordinates, crsCode }) {
        if (crsCode === code) return undefined;
        const given = geometryFactory.create({ type }, await crsManager.getCRS(crsCode), coordinates);
        const moved = await coordinatesTransformer.transformGeometry(given, crsManager.getCRS(code));
        return {
          coordinates: inOnePiece(moved as CoordsGeometry, given as CoordsGeometry),
          crsCode: code,
          type,
        };
      },
    });
  };
}
