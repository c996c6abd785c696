import type { Lifetime } from '../../kernel/lifetime';

const svgNamespace = 'http://www.w3.org/2000/svg';
const penWidth = 3;
const pen = {
  fill: 'none',
  stroke: '#000',
  'stroke-width': penWidth,
  'stroke-linecap': 'round',
  'stroke-linejoin': 'round',
};

const coordinates = ({ x, y }: { x: number; y: number }): string => `${x.toFixed(1)} ${y.toFixed(1)}`;

/**
 * What a finger or a pen writes. It is drawn as the SVG that is stored, so it is sharp on any screen, and a turn of
 * the device scales it.
 */
export class SignatureCanvas {
  private readonly ink = document.createElementNS(svgNamespace, 'path');
  private strokes = '';
  /** The one pointer that writes: a palm beside it leaves no trace. */
  private writer: { readonly pointerId: number; last: DOMPoint } | undefined;

  constructor(
    private readonly surface: SVGSVGElement,
    lifetime: Lifetime,
  ) {
    for (const [name, value] of Object.entries(pen)) this.ink.setAttribute(name, String(value));
    surface.append(this.ink);
    lifetime.listen(surface, 'pointerdown', this.begin);
    lifetime.listen(surface, 'pointermove', this.extend);
    lifetime.listen(surface, 'lostpointercapture', this.end);
  }

  isEmpty(): boolean {
    return this.strokes === '';
  }

  clear(): void {
    this.writer = undefined;
    this.strokes = '';
    this.ink.removeAttribute('d');
  }

  /** As large as the writing, with a margin. */
  getSvg(): string {
    const margin = 4 * penWidth;
    const box = this.ink.getBBox();
    const [left, top] = [box.x - margin, box.y - margin].map(Math.floor);
    const [width, height] = [box.width + 2 * margin, box.height + 2 * margin].map(Math.ceil);
    return `<svg xmlns="${svgNamespace}" viewBox="${left} ${top} ${width} ${height}" width="${width}" height="${height}">${this.ink.outerHTML}</svg>`;
  }

  private readonly begin = (event: PointerEvent): void => {
    if (this.writer !== undefined || event.button !== 0) return;
    const { surface } = this;
    if (this.isEmpty()) surface.setAttribute('viewBox', `0 0 ${surface.clientWidth} ${surface.clientHeight}`);
    surface.setPointerCapture(event.pointerId);
    const point = this.pointOf(event);
    this.writer = { pointerId: event.pointerId, last: point };
    // A line of no length is a dot.
    this.write(`M${coordinates(point)}l0 0`);
  };

  /** Curves from the middle of one step to the middle of the next leave no corners. */
  private readonly extend = (event: PointerEvent): void => {
    if (this.writer?.pointerId !== event.pointerId) return;
    const { last } = this.writer;
    const point = this.pointOf(event);
    this.write(
      `Q${coordinates(last)} ${coordinates({ x: (last.x + point.x) / 2, y: (last.y + point.y) / 2 })}`,
    );
    this.writer.last = point;
  };

  private readonly end = (event: PointerEvent): void => {
    if (this.writer?.pointerId !== event.pointerId) return;
    this.write(`L${coordinates(this.writer.last)}`);
    this.writer = undefined;
  };

  private pointOf({ clientX, clientY }: PointerEvent): DOMPoint {
    return new DOMPoint(clientX, clientY).matrixTransform(this.surface.getScreenCTM()?.inverse());
  }

  private write(step: string): void {
    this.strokes += step;
    this.ink.setAttribute('d', this.strokes);
  }
}
