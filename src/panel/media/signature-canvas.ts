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

function setAttributes(element: Element, attributes: Record<string, string | number>): void {
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
}

/**
 * What a finger or a pen writes. It is drawn as the SVG that is stored, so it is sharp on any screen, and a turn of
 * the device scales it.
 */
export class SignatureCanvas {
  /** Holds the ink, over the drawing that was loaded. */
  private readonly drawing = document.createElementNS(svgNamespace, 'g');
  private readonly ink = document.createElementNS(svgNamespace, 'path');
  private strokes = '';
  /** The one pointer that writes: a palm beside it leaves no trace. */
  private writer: { readonly pointerId: number; last: DOMPoint } | undefined;

  constructor(
    private readonly surface: SVGSVGElement,
    lifetime: Lifetime,
  ) {
    setAttributes(this.ink, pen);
    this.drawing.append(this.ink);
    surface.append(this.drawing);
    lifetime.listen(surface, 'pointerdown', this.begin);
    lifetime.listen(surface, 'pointermove', this.extend);
    lifetime.listen(surface, 'lostpointercapture', this.end);
  }

  isEmpty(): boolean {
    return this.strokes === '' && this.drawing.firstChild === this.ink;
  }

  clear(): void {
    this.writer = undefined;
    this.strokes = '';
    this.ink.removeAttribute('d');
    this.drawing.replaceChildren(this.ink);
  }

  /** As large as the writing, with a margin. */
  getSvg(): string {
    const margin = 4 * penWidth;
    const box = this.drawing.getBBox();
    const [left, top] = [box.x - margin, box.y - margin].map(Math.floor);
    const [width, height] = [box.width + 2 * margin, box.height + 2 * margin].map(Math.ceil);
    return `<svg xmlns="${svgNamespace}" viewBox="${left} ${top} ${width} ${height}" width="${width}" height="${height}">${this.drawing.innerHTML}</svg>`;
  }

  /** Takes the place of what is written. It comes in as a picture, so nothing in it can run. */
  setSvg(svgText: string): void {
    if (svgText === '') return;
    this.clear();
    const { width, height } = this.fitSheet();
    const picture = document.createElementNS(svgNamespace, 'image');
    setAttributes(picture, { width, height, href: `data:image/svg+xml,${encodeURIComponent(svgText)}` });
    this.drawing.prepend(picture);
  }

  /** The sheet keeps the size that it has when its writing begins. */
  private fitSheet(): { width: number; height: number } {
    const { clientWidth: width, clientHeight: height } = this.surface;
    this.surface.setAttribute('viewBox', `0 0 ${width} ${height}`);
    return { width, height };
  }

  private readonly begin = (event: PointerEvent): void => {
    if (this.writer !== undefined || event.button !== 0) return;
    if (this.isEmpty()) this.fitSheet();
    this.surface.setPointerCapture(event.pointerId);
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
