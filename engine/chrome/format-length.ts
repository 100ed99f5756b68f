/** Formats a length for labels on the canvas, with up to two decimals. */
export const formatLength = (value: number): string => String(Math.round(value * 100) / 100)
