/*
 * Builds the schemas of vector styles from the inside out. A static style is the leaf;
 * attribute-based and property-value styles wrap it, either in place or by name. A feature style
 * then picks one of these forms for its normal look and one for its selection, and the exported
 * `style` puts that next to the image settings of a legend entry. Each constant uses those above
 * it, so their order matters.
 */
import {
  anyRecord,
  between,
  boolean,
  choice,
  closed,
  integer,
  nonEmptyListOf,
  nonEmptyText,
  number,
  oneOf,
  open,
  pairOf,
  positiveNumber,
  ref,
  refs,
  text,
} from './authoring';
import { filter } from './filters';

/**
 * One range for icons, fills, strokes and texts: opacity is a fraction, so 0.5 passes and 50 does
 * not.
 */
const opacity = between(0, 1);
/**
 * Zero passes and -1 is refused, so a text can be shifted in one direction only on each axis.
 */
const offset = { ...number, minimum: 0 };
/** Lengths of dashes and gaps in turn: "4, 2". */
const dashPattern = { ...text, pattern: '^[0-9]+(\\.[0-9]+)?(, *[0-9]+(\\.[0-9]+)?)*$' };

/**
 * No member is demanded at the top, so an empty record is a valid static style. A `textStyle`,
 * once given, must hold a `style`, though that may be empty. The dash pattern takes "4" and
 * "4,2.5" but refuses "4 2" and "4,", because a comma must stand between two numbers.
 */
export const staticVectorStyle = closed(
  {},
  {
    id: text,
    icon: closed(
      {},
      {
        image: text,
        size: pairOf(integer),
        anchor: pairOf(integer),
        opacity,
        rotationAngle: number,
        rotationOrigin: text,
      },
    ),
    fill: closed({}, { color: text, opacity }),
    stroke: closed({}, { color: text, width: positiveNumber, opacity, pattern: dashPattern }),
    radius: positiveNumber,
    textStyle: open(
      {
        style: open(
          {},
          {
            font: nonEmptyText,
            offsetX: offset,
            offsetY: offset,
            color: nonEmptyText,
            backgroundColor: nonEmptyText,
            opacity,
          },
        ),
      },
      { propertyName: nonEmptyText, value: nonEmptyText },
    ),
  },
);

/** A style is named by a text that is never empty, or stands in place. */
const idOrStaticStyle = oneOf(nonEmptyText, ref({ staticVectorStyle }));

export const attributeBasedVectorStyleEntry = closed(
  { filter: oneOf(nonEmptyText, ref({ filter })), style: idOrStaticStyle },
  { id: text },
);

/**
 * A style without entries is refused, so whoever reads a valid one can count on a first entry.
 */
export const attributeBasedVectorStyle = closed(
  { entries: nonEmptyListOf(ref({ attributeBasedVectorStyleEntry })) },
  { id: text },
);

export const includePropertyValueStyleEntry = closed(
  { styleValueReference: text, propertyName: text },
  { id: text },
);

/**
 * The fallback style is demanded here along with the entries, whereas an attribute-based style
 * carries a style in each entry.
 */
export const includePropertyValueStyle = closed(
  {
    type: choice('includePropertyValueStyle'),
    entries: nonEmptyListOf(ref({ includePropertyValueStyleEntry })),
    style: idOrStaticStyle,
  },
  { id: text },
);

/**
 * The forms exclude each other because they are closed: a static style refuses `entries`, an
 * attribute-based style refuses `type`, and both other forms demand `entries`. Loosening one to an
 * open record could make a style match two branches of `oneOf`.
 */
const vectorStyle = oneOf(
  nonEmptyText,
  ...refs({ staticVectorStyle, attributeBasedVectorStyle, includePropertyValueStyle }),
);

export const featureStyle = closed({}, { id: text, primary: vectorStyle, selection: vectorStyle });

/** How a legend entry is drawn. A static style in place of a feature style is the older form. */
export const style = open(
  {},
  {
    image: closed(
      {},
      {
        singleTile: boolean,
        transparent: boolean,
        format: text,
        styleName: text,
        styleParameters: anyRecord,
      },
    ),
    vector: oneOf(ref({ staticVectorStyle }), nonEmptyText, ref({ featureStyle })),
    display: text,
  },
);
