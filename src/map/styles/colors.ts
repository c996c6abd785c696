const palette = document.createElement('canvas').getContext('2d')!;

/** A canvas passes over a colour that it does not know, and would paint with that of the shape before. */
export function isColor(value: unknown): boolean {
  if (typeof value !== 'string') return false;
  const paintedAfter = (former: string): unknown => {
    palette.fillStyle = former;
    palette.fillStyle = value;
    return palette.fillStyle;
  };
  return paintedAfter('#000') === paintedAfter('#fff');
}
