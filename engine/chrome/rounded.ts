/** Formats a length for labels on the canvas, with up to two decimals. */
export const rounded = (value: number): string => String(Math.round(value * 100) / 100)
