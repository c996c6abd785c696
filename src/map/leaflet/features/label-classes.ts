/*
 * Turns the look of a label into a CSS class name and writes the matching rules into one style
 * element in the head. The name is a hash of the look, so equal looks share a class, and a set of
 * selectors tells which rules are already written. A new provider takes over the element and the
 * rules that an earlier one left.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';

export interface LabelStyle {
  readonly font: string | undefined;
  readonly color: string | undefined;
  readonly backgroundColor: string | undefined;
  readonly opacity: number | undefined;
}

const elementId = 'tooltip-styles';

/** Gives each look of labels a class. The rules stay in the page, across configuration loads. */
export class CssTooltipClassNameProvider {
  private readonly element: HTMLStyleElement;
  private readonly selectors: Set<string>;

  constructor() {
    this.element =
      document.querySelector<HTMLStyleElement>(`style#${elementId}`) ??
      document.head.appendChild(Object.assign(document.createElement('style'), { id: elementId }));
    // An element has a sheet only once it is in the document, hence the append before this read.
    const rules = [...this.element.sheet!.cssRules] as CSSStyleRule[];
    this.selectors = new Set(rules.map(({ selectorText }) => selectorText));
  }

  getName(style: LabelStyle): string {
    // The hash covers the JSON text, where undefined members are missing and the order of members
    // counts.
    const name = `tooltip-custom-class-${bytesToHex(sha256(utf8ToBytes(JSON.stringify(style))))}`;
    if (this.selectors.has(`.${name}`)) return name;
    const { font, color, backgroundColor, opacity } = style;
    this.addRule(`.${name}`, {
      border: 'none',
      'background-color': backgroundColor,
      color,
      opacity,
      'font-family': font,
    });
    // Leaflet draws a tooltip's tip as a border of its ::before, which does not follow the
    // background by itself.
    for (const side of ['right', 'left', 'top', 'bottom']) {
      this.addRule(`.leaflet-tooltip-${side}.${name}::before`, {
        [`border-${side}-color`]: backgroundColor ?? '#FFFFFF',
      });
    }
    return name;
  }

  /** The values may be a feature's attributes: set one by one, they cannot reach beyond their declaration. */
  private addRule(
    selector: string,
    declarations: Readonly<Record<string, string | number | undefined>>,
  ): void {
    const sheet = this.element.sheet!;
    // insertRule returns the index of the new, still empty rule, by which it is fetched and
    // filled.
    const { style } = sheet.cssRules[
      sheet.insertRule(`${selector} {}`, sheet.cssRules.length)
    ] as CSSStyleRule;
    for (const [name, value] of Object.entries(declarations)) {
      if (value !== undefined) style.setProperty(name, String(value));
    }
    this.selectors.add(selector);
  }
}
