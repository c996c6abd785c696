import type L from 'leaflet';
import { checkThat, isAbsent } from '../../../kernel/checks';
import { PromiseMemo } from '../../../kernel/memoizator';
import type { Pending } from '../../../kernel/promises';
import type { ImageProvider } from '../../../services';
import { isColor } from '../../styles/colors';
import type { StaticStyle } from '../../styles/composers';
import { CssTooltipClassNameProvider } from './label-classes';

/** A composed style in the widget's terms, with every value checked. */

type Pixels = readonly [x: number, y: number];

export interface IconLook {
  readonly address: string;
  readonly size: Pixels | undefined;
  /** From the upper left corner; the middle where only a size is given. */
  readonly anchor: Pixels;
  readonly rotationAngle: number;
  readonly rotationOrigin: string;
}

export interface LabelLook {
  /** For features that lack the property, or where none is named. */
  readonly text: unknown;
  readonly propertyName: string | undefined;
  readonly className: string;
  readonly font: string | undefined;
  readonly offset: Pixels;
  readonly opacity: number;
}

export interface Look {
  /** Has every member, so that nothing of a shape's former look stays. */
  readonly path: L.CircleMarkerOptions & { readonly opacity: number };
  /** Points are drawn as circles without it. */
  readonly icon: IconLook | undefined;
  readonly label: LabelLook | undefined;
}

function text(name: string, value: unknown): string | undefined {
  if (isAbsent(value)) return undefined;
  checkThat(typeof value === 'string', `map2dStyle.${name} must be a string`);
  return value;
}

function number(name: string, value: unknown): number | undefined {
  if (isAbsent(value)) return undefined;
  checkThat(typeof value === 'number' && Number.isFinite(value), `map2dStyle.${name} must be a number`);
  return value;
}

function fraction(name: string, value: unknown): number | undefined {
  const checked = number(name, value);
  checkThat(
    checked === undefined || (checked >= 0 && checked <= 1),
    `map2dStyle.${name} must be in range [0, 1]`,
  );
  return checked;
}

function length(name: string, value: unknown): number | undefined {
  const checked = number(name, value);
  checkThat(checked === undefined || checked > 0, `map2dStyle.${name} must be greater than zero`);
  return checked;
}

function color(name: string, value: unknown): string | undefined {
  const checked = text(name, value);
  checkThat(
    checked === undefined || isColor(checked),
    `map2dStyle.${name} must be a colour, not "${checked}"`,
  );
  return checked;
}

/** Services hand numbers over as texts; what is no number is none. */
const toNumber = (value: unknown): number => Number(value) || 0;

const toPixels = (value: unknown): Pixels | undefined =>
  Array.isArray(value) ? [toNumber(value[0]), toNumber(value[1])] : undefined;

/** What neither the style nor the default style says is as the widget has it. */
function translatePath({ fill, stroke, icon, radius }: StaticStyle, hasIcon: boolean): Look['path'] {
  return {
    color: color('color', stroke?.color) ?? '#3388ff',
    fillColor: color('fillColor', fill?.color),
    opacity: fraction('opacity', (hasIcon ? icon : stroke)?.opacity) ?? 1,
    fillOpacity: fraction('fillOpacity', fill?.opacity) ?? 0.2,
    weight: length('weight', stroke?.width) ?? 3,
    radius: length('radius', radius) ?? 10,
    dashArray: text('dashArray', stroke?.pattern),
    // Taps are matched to shapes by our own rules.
    interactive: false,
  };
}

function translateIcon({ icon = {} }: StaticStyle, address: string): IconLook {
  const size = toPixels(icon.size);
  return {
    address,
    size,
    anchor: toPixels(icon.anchor) ?? (size ? [size[0] / 2, size[1] / 2] : [0, 0]),
    rotationAngle: toNumber(icon.rotationAngle),
    rotationOrigin: typeof icon.rotationOrigin === 'string' ? icon.rotationOrigin : 'center center',
  };
}

/** Serves all layers of a map, and works each style out once. */
export class Map2DStyleHelper {
  private readonly looks = new WeakMap<StaticStyle, Look>();
  private readonly images = new PromiseMemo<string, string>();
  private readonly classNames = new CssTooltipClassNameProvider();

  constructor(private readonly imageProvider: ImageProvider) {}

  /** Only the first feature of a style with an icon has to wait. A value that cannot be drawn throws. */
  translate(style: StaticStyle): Pending<Look> {
    const known = this.looks.get(style);
    if (known !== undefined) return known;
    const image = style.icon?.image;
    const hasIcon = typeof image === 'string' && image !== '';
    const [path, label] = [translatePath(style, hasIcon), this.translateLabel(style)];
    const keep = (icon?: IconLook): Look => {
      const look = { path, icon, label };
      this.looks.set(style, look);
      return look;
    };
    if (!hasIcon) return keep();
    return this.images
      .get(image, () => this.findImage(image))
      .then((address) => keep(translateIcon(style, address)));
  }

  private async findImage(reference: string): Promise<string> {
    const address = await this.imageProvider.getImage(reference);
    if (address === undefined) throw new Error(`There is no image ${reference}`);
    return address;
  }

  private translateLabel({ textStyle = {} }: StaticStyle): LabelLook | undefined {
    const { value, style = {} } = textStyle;
    const propertyName = text('label.propertyName', textStyle.propertyName);
    if (propertyName === undefined && isAbsent(value)) return undefined;
    const font = text('label.font', style.font);
    const opacity = fraction('label.opacity', style.opacity);
    const className = this.classNames.getName({
      font,
      color: color('label.color', style.color),
      backgroundColor: color('label.backgroundColor', style.backgroundColor),
      opacity,
    });
    const offset = [toNumber(style.offsetX), toNumber(style.offsetY)] as const;
    return { text: value, propertyName, className, font, offset, opacity: opacity ?? 0.9 };
  }
}
