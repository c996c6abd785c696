import L from 'leaflet';
import type { Steps } from '../../kernel/turns';

/** The steps of the widget's canvas that are changed here. */
interface CanvasSteps {
  _redraw(): void;
  _requestRedraw(shape: L.Path): void;
  _extendRedrawBounds(shape: L.Path): void;
}

const {
  _redraw: redraw,
  _requestRedraw: requestRedraw,
  _extendRedrawBounds: extendRedrawBounds,
} = L.Canvas.prototype as unknown as CanvasSteps;

type PathOptions = L.PathOptions & { readonly _dashArray?: number[] | null };

const isSamePen = (a: PathOptions, b: PathOptions): boolean =>
  a.color === b.color &&
  a.weight === b.weight &&
  a.dashArray === b.dashArray &&
  a.lineCap === b.lineCap &&
  a.lineJoin === b.lineJoin;

/** From so many changed shapes on, finding the part of the canvas that they cover costs more than it saves. */
const manyChanges = 200;

/** The one canvas of all shapes of a map. A second one would swallow the taps for the first. */
export class ShapeCanvas extends L.Canvas implements CanvasSteps {
  /** Null for the whole canvas. */
  declare _redrawBounds: L.Bounds | null;
  /** Of the canvas, in the same pixels. */
  declare _bounds: L.Bounds | undefined;
  private changes = 0;
  /** Whose stroke the context is set up for. */
  private pen: PathOptions | undefined;
  /** During a step that is to be painted later: the last shape that it has changed. */
  private unpainted: { shape?: L.Path } | undefined;

  /** The same steps, whose changes ask for no frame before their end: each frame would paint all shapes anew. */
  *paintAfter(steps: Steps<void>): Steps<void> {
    const unpainted: { shape?: L.Path } = {};
    try {
      for (;;) {
        this.unpainted = unpainted;
        if (steps.next().done) return;
        this.unpainted = undefined;
        yield;
      }
    } finally {
      this.unpainted = undefined;
      steps.return();
      // Many are painted here: the frame has enough to do with turning them into pixels.
      if (unpainted.shape && this.changes >= manyChanges) this._redraw();
      else if (unpainted.shape) this._requestRedraw(unpainted.shape);
    }
  }

  _requestRedraw(shape: L.Path): void {
    if (this.unpainted === undefined) {
      requestRedraw.call(this, shape);
    } else {
      this.unpainted.shape = shape;
      this._extendRedrawBounds(shape);
    }
  }

  /** The widget loses track of a frame that it has asked for, and would draw it after the map has gone. */
  _redraw(): void {
    this.changes = 0;
    this.pen = undefined;
    this._redrawBounds &&= this.partOnCanvas(this._redrawBounds);
    if (this._map) redraw.call(this);
  }

  _extendRedrawBounds(shape: L.Path): void {
    if (++this.changes < manyChanges) extendRedrawBounds.call(this, shape);
    else this._redrawBounds = null;
  }

  /** As the widget paints, but the stroke is set up only when it differs from the last: mostly it does not. */
  _fillStroke(context: CanvasRenderingContext2D, shape: L.Path): void {
    const options = shape.options as PathOptions;
    if (options.fill) {
      context.globalAlpha = options.fillOpacity!;
      context.fillStyle = options.fillColor || options.color!;
      context.fill(options.fillRule as CanvasFillRule);
    }
    if (!options.stroke || options.weight === 0) return;
    if (this.pen === undefined || !isSamePen(this.pen, options)) {
      context.setLineDash(options._dashArray ?? []);
      Object.assign(context, {
        lineWidth: options.weight,
        strokeStyle: options.color,
        lineCap: options.lineCap,
        lineJoin: options.lineJoin,
      });
      this.pen = options;
    }
    context.globalAlpha = options.opacity!;
    context.stroke();
  }

  /** A shape may lie so far off that the context can't reckon with its pixels, and would paint nothing at all. */
  private partOnCanvas({ min, max }: L.Bounds): L.Bounds | null {
    const canvas = this._bounds;
    if (canvas === undefined) return null;
    const clamp = ({ x, y }: L.Point): L.Point =>
      L.point(
        Math.min(Math.max(x, canvas.min!.x), canvas.max!.x),
        Math.min(Math.max(y, canvas.min!.y), canvas.max!.y),
      );
    return L.bounds(clamp(min!), clamp(max!));
  }
}
