import proj4 from 'proj4';
import type { Turns } from '../kernel/turns';
import { AxisOrderMapperCreator, type EastNorth, type Position } from './axes';
import { type Line, mapPositions, type Structure } from './coordinates';
import type { MapSpaceCRS } from './crs';

/** Converts coordinates between two coordinate systems. */
export interface CoordsTransformer {
  batchTransformSync<S extends Structure>(coordinates: S): S;
  batchTransform(positions: Line): Promise<Line>;
}

type Converter = (position: Position) => Position;

/** In radians. Mercator puts the poles infinitely far away, so what touches one ends some centimetres short of it. */
const lastMercatorLatitude = Math.PI / 2 - 1e-8;

/**
 * No grids of datum shifts come with the page. The library fails at a list that holds only optional ones ("@name"), where
 * it should go on without them, by the definition's other parameters.
 */
const withoutOptionalGrids = (definition: string): string =>
  definition.replace(/\+nadgrids=(\S+)/, (_, list: string) => {
    const grids = list.split(',').filter((grid) => grid === '@null' || !grid.startsWith('@'));
    return grids.length === 0 ? '' : `+nadgrids=${grids.join()}`;
  });

function projectionOf(crs: MapSpaceCRS) {
  const projection = new proj4.Proj(withoutOptionalGrids(crs.getProj4Config()));
  if (!projection.names.includes('merc')) return projection;
  const project = projection.forward;
  projection.forward = (place) => {
    const radians = place as { x: number; y: number };
    radians.y = Math.max(-lastMercatorLatitude, Math.min(radians.y, lastMercatorLatitude));
    return project.call(projection, place) as typeof place;
  };
  return projection;
}

function createConverter(source: MapSpaceCRS, target: MapSpaceCRS): Converter {
  const toEastNorth = AxisOrderMapperCreator(source.getAxes(), 'enu');
  const toTarget = AxisOrderMapperCreator('enu', target.getAxes());
  if (source.getProj4Config() === target.getProj4Config()) {
    return AxisOrderMapperCreator(source.getAxes(), target.getAxes());
  }
  const projection = proj4(projectionOf(source), projectionOf(target));
  return (position) => {
    // Both sides are east, north here: `forward` leaves out the axes that definitions may name.
    const projected = projection.forward(toEastNorth(position) as unknown as number[]);
    // Turns a "-0" into a plain zero.
    projected[0]! += 0;
    projected[1]! += 0;
    return toTarget(projected as unknown as EastNorth);
  };
}

/** Converters are costly to make: one serves all transformations between two coordinate systems. */
const converters = new Map<string, Converter>();

/** For single positions, each in the axis order of its own system. */
export function converterBetween(source: MapSpaceCRS, target: MapSpaceCRS): Converter {
  const key = [source, target].map((crs) => `${crs.getAxes()} ${crs.getProj4Config()}`).join('\n');
  let converter = converters.get(key);
  if (converter === undefined) {
    converter = createConverter(source, target);
    converters.set(key, converter);
  }
  return converter;
}

/** Positions between two looks at the clock. */
const stepSize = 150;

export class MapSpaceCoordsTransformer implements CoordsTransformer {
  private readonly convert: Converter;

  constructor(source: MapSpaceCRS, target: MapSpaceCRS) {
    this.convert = converterBetween(source, target);
  }

  batchTransformSync<S extends Structure>(coordinates: S): S {
    return mapPositions(coordinates, this.convert);
  }

  async batchTransform<S extends Structure>(coordinates: S): Promise<S> {
    return this.batchTransformSync(coordinates);
  }

  /** Gives the page its turn every few milliseconds, so that a large layer does not freeze it. */
  async batchTransformInChunksAsync(lines: readonly Line[], turns: Turns): Promise<Line[]> {
    const result: Line[] = [];
    let sinceLook = 0;
    for (const line of lines) {
      const converted = new Array<Position>(line.length);
      for (let start = 0; start < line.length; start += stepSize) {
        const end = Math.min(start + stepSize, line.length);
        this.convertStep(line, converted, start, end);
        sinceLook += end - start;
        if (sinceLook < stepSize) continue;
        sinceLook = 0;
        if (turns.isOver()) await turns.next();
      }
      result.push(converted);
    }
    return result;
  }

  private convertStep(line: Line, converted: Position[], start: number, end: number): void {
    for (let index = start; index < end; index++) converted[index] = this.convert(line[index]!);
  }
}
