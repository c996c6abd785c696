import proj4 from 'proj4';
import { AxisOrderMapperCreator, type EastNorth, type Position } from './axes';
import { mapPositions, type Structure } from './coordinates';
import type { MapSpaceCRS } from './crs';

/** Converts coordinates between two coordinate systems. */
export interface CoordsTransformer {
  batchTransformSync<S extends Structure>(coordinates: S): S;
  batchTransform<S extends Structure>(coordinates: S): Promise<S>;
}

type Projection = (position: EastNorth) => EastNorth;

/** Converters are costly to make: one serves all transformations between two definitions. */
const projections = new Map<string, Projection>();

function projectionBetween(source: string, target: string): Projection {
  if (source === target) return (position) => position;
  const key = `${source}\n${target}`;
  let projection = projections.get(key);
  if (projection === undefined) {
    const converter = proj4(source, target);
    // The axes of the definitions stay out of it (false), and adding zero turns a "-0" into a plain zero.
    projection = (position) => {
      const projected = converter.forward(position as unknown as number[], false);
      projected[0]! += 0;
      projected[1]! += 0;
      return projected as unknown as EastNorth;
    };
    projections.set(key, projection);
  }
  return projection;
}

export class MapSpaceCoordsTransformer implements CoordsTransformer {
  private readonly convert: (position: Position) => Position;

  constructor(source: MapSpaceCRS, target: MapSpaceCRS) {
    const toEastNorth = AxisOrderMapperCreator(source.getAxes(), 'enu');
    const project = projectionBetween(source.getProj4Config(), target.getProj4Config());
    const toTarget = AxisOrderMapperCreator('enu', target.getAxes());
    this.convert = (position) => toTarget(project(toEastNorth(position)));
  }

  batchTransformSync<S extends Structure>(coordinates: S): S {
    return mapPositions(coordinates, this.convert);
  }

  async batchTransform<S extends Structure>(coordinates: S): Promise<S> {
    return this.batchTransformSync(coordinates);
  }

  /** Gives the page its turn after every step, so that a large layer does not freeze it. */
  async batchTransformInChunksAsync<S extends Structure>(list: readonly S[], stepSize = 150): Promise<S[]> {
    const result: S[] = [];
    const turns = new Turns();
    try {
      while (result.length < list.length) {
        const end = Math.min(result.length + stepSize, list.length);
        for (let index = result.length; index < end; index++) {
          result.push(mapPositions(list[index]!, this.convert));
        }
        await turns.next();
      }
    } finally {
      turns.end();
    }
    return result;
  }
}

/** Waits for a task of its own. A timer would do, but browsers stretch timers that follow each other to 4 ms. */
class Turns {
  private readonly channel = new MessageChannel();

  next(): Promise<void> {
    const { port1, port2 } = this.channel;
    return new Promise((resolve) => {
      port1.onmessage = () => resolve();
      port2.postMessage(null);
    });
  }

  end(): void {
    this.channel.port1.close();
  }
}
