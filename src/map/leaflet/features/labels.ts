import L from 'leaflet';
import './features.css';
import type { Feature } from '../../../geo';
import { isAbsent } from '../../../kernel/checks';
import { ownAtPath, ownMember } from '../../../kernel/objects';
import type { LabelLook } from './looks';
import { isPointShape, type Shape } from './shapes';

/**
 * The labels of features. Only those are in the page that are in view and cover no other: thousands of them on top of
 * each other could not be read, and the map would no longer follow the finger.
 */

type Side = Exclude<L.Direction, 'auto'>;

export interface Label {
  readonly text: string;
  readonly look: LabelLook;
  /** Without one it stands towards the middle of the map, or else where there is room. */
  readonly side: Side | undefined;
  readonly shape: Shape;
  /** Worked out when they are first needed. */
  anchor?: L.LatLng;
  width?: number;
}

/** How much of its own width and height a label lies left of and above its anchor, and where its pointer takes it. */
const sides: Readonly<Record<Side, readonly [left: number, above: number, x: number, y: number]>> = {
  right: [0, 0.5, 6, 0],
  left: [1, 0.5, -6, 0],
  top: [0.5, 1, 0, -6],
  bottom: [0.5, 0, 0, 6],
  center: [0.5, 0.5, 0, 0],
};

/** As the style sheet has them, in pixels. */
const metrics = { font: '600 14px', height: 22, padding: 6, longestText: 220 };
/** Pixels of map that stay between two labels. */
const gap = 12;

export function createLabel(feature: Feature, look: LabelLook | undefined, shape: Shape): Label | undefined {
  if (look === undefined) return undefined;
  const properties = feature.getProperties();
  const { propertyName: name } = look;
  const value = name === undefined ? undefined : (ownMember(properties, name) ?? ownAtPath(properties, name));
  const content = value ?? look.text;
  if (isAbsent(content) || content === '') return undefined;
  const direction = String(properties.tooltipDirection);
  return {
    text: String(content),
    look,
    shape,
    side: Object.hasOwn(sides, direction) ? (direction as Side) : undefined,
  };
}

/** Of several lines or polygons the largest bears the label, not whichever islet comes first. */
function findAnchor(shape: Shape, map: L.Map): L.LatLng {
  if (isPointShape(shape)) return shape.getLatLng();
  const extentOf = (line: L.LatLng[]): number => {
    const bounds = L.latLngBounds(line);
    return bounds.isValid() ? bounds.getEast() - bounds.getWest() + bounds.getNorth() - bounds.getSouth() : 0;
  };
  const largest = linesOf(shape.getLatLngs()).reduce((a, b) => (extentOf(b) > extentOf(a) ? b : a));
  const findCenter = shape instanceof L.Polygon ? L.PolyUtil.polygonCenter : L.LineUtil.polylineCenter;
  try {
    return findCenter(largest, map.options.crs!);
  } catch {
    // It reaches beyond what the map's coordinate system can show.
    return shape.getBounds().getCenter();
  }
}

const linesOf = (positions: readonly unknown[]): L.LatLng[][] =>
  Array.isArray(positions[0]) ? (positions as unknown[][]).flatMap(linesOf) : [positions as L.LatLng[]];

const ruler = document.createElement('canvas').getContext('2d')!;

function measure({ text, look }: Label, pageFont: string): number {
  ruler.font = `${metrics.font} ${pageFont}`;
  if (look.font !== undefined) ruler.font = `${metrics.font} ${look.font}`;
  return Math.min(ruler.measureText(text).width, metrics.longestText) + 2 * metrics.padding;
}

/** A label that turns to the left by itself takes its offset along. */
const offsetOf = ({ look: { offset }, side: own }: Label, side: Side): L.PointTuple => [
  own === undefined && side === 'left' ? -offset[0] : offset[0],
  offset[1],
];

function boxOf(label: Label, at: L.Point, side: Side): L.Bounds {
  const [left, above, x, y] = sides[side];
  const size = L.point(label.width!, metrics.height);
  const corner = at.add(offsetOf(label, side)).add([x - left * size.x, y - above * size.y]);
  return L.bounds(corner, corner.add(size));
}

function createTooltip(label: Label, side: Side): L.Tooltip {
  const { className, opacity } = label.look;
  return L.tooltip({
    permanent: true,
    direction: side,
    offset: offsetOf(label, side),
    opacity,
    className: `feature-label ${className}`,
  })
    .setLatLng(label.anchor!)
    .setContent(Object.assign(document.createElement('span'), { textContent: label.text }));
}

/** Keeps the labels of all vector layers of a map. */
export class LabelPlacer {
  private shown = new Map<Label, { readonly side: Side; readonly tooltip: L.Tooltip }>();

  /** Earlier labels win over later ones; in each list, those that stand already keep their place. */
  place(map: L.Map | undefined, lists: readonly (readonly Label[])[]): void {
    const former = this.shown;
    this.shown = new Map();
    // By their shapes: a feature that is styled anew has a new label.
    const labelled = new Set([...former.keys()].map(({ shape }) => shape));
    const isShown = ({ shape }: Label): boolean => labelled.has(shape);
    const labels = lists.flatMap((list) => [
      ...list.filter(isShown),
      ...list.filter((each) => !isShown(each)),
    ]);
    if (map !== undefined && labels.length > 0) {
      for (const [label, side] of this.choose(map, labels, former)) {
        const kept = former.get(label);
        const tooltip = kept?.side === side ? kept.tooltip : createTooltip(label, side);
        this.shown.set(label, { side, tooltip: tooltip.addTo(map) });
      }
    }
    for (const [label, { tooltip }] of former) {
      if (this.shown.get(label)?.tooltip === tooltip) continue;
      // The widget would let it fade under the one that takes its place.
      tooltip.remove().getElement()?.remove();
    }
  }

  private choose(map: L.Map, labels: readonly Label[], former: typeof this.shown): Map<Label, Side> {
    const view = L.bounds([0, 0], map.getSize());
    const pageFont = getComputedStyle(map.getContainer()).fontFamily;
    const chosen = new Map<Label, Side>();
    const taken: L.Bounds[] = [];
    for (const label of labels) {
      label.anchor ??= findAnchor(label.shape, map);
      const at = map.latLngToContainerPoint(label.anchor);
      if (!view.contains(at) || taken.some((box) => box.contains(at))) continue;
      label.width ??= measure(label, pageFont);
      const [inward, outward] =
        at.x < view.getCenter().x ? (['right', 'left'] as const) : (['left', 'right'] as const);
      const wishes = label.side ? [label.side] : [former.get(label)?.side ?? inward, inward, outward];
      const side = wishes.find((wish) => {
        const box = boxOf(label, at, wish);
        const fits = wish === (label.side ?? inward) || view.contains(box);
        return fits && !taken.some((other) => other.overlaps(box));
      });
      if (side === undefined) continue;
      const box = boxOf(label, at, side);
      taken.push(L.bounds(box.min!.subtract([gap, gap]), box.max!.add([gap, gap])));
      chosen.set(label, side);
    }
    return chosen;
  }
}
