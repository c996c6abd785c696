/*
 * Turns the description of a drawing into a flat list of steps. The factory picks an operation by
 * its type, and the operation checks its style and fixes its id when it is made, but runs the
 * callback only in `initialize`. The callback calls back into the operation, where each acquire
 * call appends one step, so the order of those calls is the order in which points are asked for.
 * Point styles and messages travel in the steps as functions, to be called while the drawing goes
 * on.
 */
import { Factory } from '../../kernel/factories';

/** An operation is the script of one shape: it opens the shape, asks for its points and closes it. */

type Shape = 'point' | 'line' | 'polygon';

export interface PointStyleOptions {
  readonly symbol?: string;
  readonly color?: string;
  readonly size?: number;
  readonly image?: string;
  readonly opacity?: number;
}

/**
 * One type serves all shapes, and each parser reads only its part: a line takes `width`, a polygon
 * the three stroke options instead. The rest is dropped without an error, so `symbol` is checked
 * only where a point style is parsed.
 */
export interface ShapeStyleOptions extends PointStyleOptions {
  readonly width?: number;
  readonly strokeWidth?: number;
  readonly strokeColor?: string;
  readonly strokeOpacity?: number;
}

export interface OperationOptions {
  readonly id?: string;
  readonly style?: ShapeStyleOptions;
}

/** A generator is asked anew for each point, and goes before the plain value. */
export interface AcquireOptions {
  /** Only for a single point of a line. */
  readonly id?: string;
  readonly idGenerator?: () => string;
  readonly style?: PointStyleOptions;
  readonly styleGenerator?: () => object;
  readonly message?: string;
  readonly messageGenerator?: () => string;
}

interface Generators {
  readonly styleGenerator: () => object;
  readonly messageGenerator: () => string;
}

export type AcquireStep =
  | (Generators & { readonly type: 'acquire-point'; readonly id?: string })
  | (Generators & {
      readonly type: 'acquire-multipoint';
      readonly idGenerator: () => string;
      readonly minimumPointsNumber: number;
    });

export type Step =
  | { readonly type: `open-${Shape}`; readonly id: string; readonly style: object }
  | AcquireStep
  | { readonly type: 'close' };

let lastId = 0;
/**
 * Shapes and points share one counter: in a fresh module a default polygon and then a default
 * point get `polygon-1` and `point-2`.
 */
const nextId = (shape: Shape): string => `${shape}-${++lastId}`;

const black = '#000000';
const symbols = ['circle', 'triangle', 'icon', 'none'];

function parsePointStyle(style: PointStyleOptions = {}) {
  const { symbol = 'none', color = black, size = 5, image, opacity = 1 } = style;
  if (!symbols.includes(symbol)) throw new Error(`ArgumentError: Possible symbols are ${symbols.join(', ')}`);
  return { type: symbol, color, size, image, opacity };
}

function parseStrokeStyle({ width = 2, color = black, opacity = 1 }: ShapeStyleOptions = {}) {
  return { width, color, opacity };
}

function parsePolygonStyle(style: ShapeStyleOptions = {}) {
  const { color = black, opacity = 1, strokeWidth = 1, strokeColor = black, strokeOpacity = 1 } = style;
  return { color, opacity, strokeWidth, strokeColor, strokeOpacity };
}

const shapes = {
  point: { fewestPoints: 1, parseStyle: parsePointStyle },
  line: { fewestPoints: 2, parseStyle: parseStrokeStyle },
  polygon: { fewestPoints: 3, parseStyle: parsePolygonStyle },
};

/**
 * A `styleGenerator` wins, and the plain style is then not even checked. Otherwise the style is
 * parsed once, here, so an unknown symbol throws while the steps are collected, and all points of
 * a run share one style object.
 */
function generatorsOf(options: AcquireOptions): Generators {
  const { style, styleGenerator, message = 'Select point', messageGenerator = () => message } = options;
  if (styleGenerator !== undefined) return { styleGenerator, messageGenerator };
  const parsed = parsePointStyle(style);
  return { styleGenerator: () => parsed, messageGenerator };
}

export type StepsCallback = (operation: DrawingOperation) => unknown;

export class DrawingOperation {
  private readonly openStep: Step;
  private acquireSteps: AcquireStep[] = [];

  constructor(
    private readonly shape: Shape,
    { id = nextId(shape), style }: OperationOptions,
    private readonly stepsCallback: StepsCallback,
  ) {
    this.openStep = { type: `open-${shape}`, id, style: shapes[shape].parseStyle(style) };
  }

  /** Runs the script, and answers the steps that it asked for between those that open and close the shape. */
  initialize(): Step[] {
    // Without this reset a second call would double the steps. The opening step keeps the id it
    // got in the constructor.
    this.acquireSteps = [];
    this.stepsCallback(this);
    return [this.openStep, ...this.acquireSteps, { type: 'close' }];
  }

  /** Asks for one point. Those of a line have an id, and a fixed message. */
  acquirePoint(options: AcquireOptions = {}): this {
    const { messageGenerator: _unused, id, ...fixed } = options;
    this.acquireSteps.push(
      this.shape === 'line'
        ? { type: 'acquire-point', id: id ?? nextId('point'), ...generatorsOf(fixed) }
        : { type: 'acquire-point', ...generatorsOf(options) },
    );
    return this;
  }

  /** Asks for points until the user closes the run. */
  acquireMultiPoint(options: AcquireOptions = {}): this {
    // Only single points asked for before this call count. After one of them a polygon still needs
    // 3 - 1 = 2; after four, `Math.max` turns -1 into 0.
    const singlePoints = this.acquireSteps.filter(({ type }) => type === 'acquire-point').length;
    this.acquireSteps.push({
      type: 'acquire-multipoint',
      idGenerator: options.idGenerator ?? (() => nextId('point')),
      minimumPointsNumber: Math.max(shapes[this.shape].fewestPoints - singlePoints, 0),
      ...generatorsOf(options),
    });
    return this;
  }
}

/**
 * Both `pointz` and `point` lead to the same shape. The keys are also the types that callers may
 * pass, so an entry added here extends `OperationType` and the factory together.
 */
const shapeOfType = { pointz: 'point', point: 'point', line: 'line', polygon: 'polygon' } as const;

export type OperationType = keyof typeof shapeOfType;

export const drawingOperationFactory = new Factory<DrawingOperation>(
  Object.entries(shapeOfType).map(([type, shape]) => ({
    pattern: [{ type }],
    creator: (_pattern: unknown, options: OperationOptions, stepsCallback: StepsCallback) =>
      new DrawingOperation(shape, options, stepsCallback),
  })),
);
