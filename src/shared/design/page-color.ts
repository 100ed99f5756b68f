import { DEFAULT_PAGE_COLOR } from '../document/new-document.ts'
import { canvasChrome } from './chrome.ts'
import { hexToRgba } from './color.ts'

/**
 * Converts between the stored colour of a page and the displayed colour. They only differ for the default colour, which
 * depends on the theme.
 */

export interface Rgba {
  r: number
  g: number
  b: number
  a: number
}

const isSameColor = (a: Rgba, b: Rgba) =>
  (['r', 'g', 'b'] as const).every((channel) => Math.round(a[channel] * 255) === Math.round(b[channel] * 255))

export const DEFAULT_STORED_PAGE_COLOR: Rgba = DEFAULT_PAGE_COLOR
/**
 * The dark theme shows this colour for pages with the default colour. Files always contain the light default colour.
 */
export const DEFAULT_DARK_PAGE_COLOR: Rgba = readDefaultDarkColor()

function readDefaultDarkColor(): Rgba {
  const [, hex] = canvasChrome.canvasDefault
  return { ...(hexToRgba(hex) ?? DEFAULT_STORED_PAGE_COLOR), a: 1 }
}

export const isDefaultPageColor = (color: Rgba): boolean => isSameColor(color, DEFAULT_STORED_PAGE_COLOR)

/**
 * Returns the colour to store when the user picks one. In the dark theme, the dark default is stored as the light one.
 */
export const pageColorToStore = (color: Rgba, theme: 'light' | 'dark'): Rgba =>
  theme === 'dark' && isSameColor(color, DEFAULT_DARK_PAGE_COLOR)
    ? { ...DEFAULT_STORED_PAGE_COLOR, a: color.a }
    : color

export const pageColorToShow = (stored: Rgba, theme: 'light' | 'dark'): Rgba =>
  theme === 'dark' && isDefaultPageColor(stored) ? { ...DEFAULT_DARK_PAGE_COLOR, a: stored.a } : stored
