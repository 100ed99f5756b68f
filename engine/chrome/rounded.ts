/** A length as the canvas tells it. */
export const rounded = (value: number): string => String(Math.round(value * 100) / 100)
