import type { Declarations } from './css.ts'
import { diagonalReference, parseColor, parseFraction, parseLength, type Size } from './values.ts'

/** The properties that an element's children inherit. */
export interface Style {
  fill: string
  fillOpacity: number
  fillRule: string
  stroke: string
  strokeOpacity: number
  strokeWidth: number
  cap: string
  join: string
  miter: number
  dash: string
  dashOffset: number
  color: string
  visibility: string
}

export const INITIAL_STYLE: Style = {
  fill: 'black',
  fillOpacity: 1,
  fillRule: 'nonzero',
  stroke: 'none',
  strokeOpacity: 1,
  strokeWidth: 1,
  cap: 'butt',
  join: 'miter',
  miter: 4,
  dash: 'none',
  dashOffset: 0,
  color: 'black',
  visibility: 'visible',
}

export function computeStyle(declared: Declarations, parent: Style, viewport: Size): Style {
  const text = (property: string) => {
    const value = declared.get(property)
    return value === 'inherit' ? undefined : value
  }
  const number = (property: string, read: (value: string) => number) => {
    const value = text(property)
    return value === undefined ? undefined : read(value)
  }
  // Ignore invalid colours, as browsers do. The shape then keeps the inherited colour instead of disappearing.
  const paint = (property: string) => {
    const value = resolveCssVariable(text(property))
    return value && isValidPaint(value) ? value : undefined
  }
  const color = resolveCssVariable(text('color'))
  return {
    fill: paint('fill') ?? parent.fill,
    fillOpacity: number('fill-opacity', parseFraction) ?? parent.fillOpacity,
    fillRule: text('fill-rule') ?? parent.fillRule,
    stroke: paint('stroke') ?? parent.stroke,
    strokeOpacity: number('stroke-opacity', parseFraction) ?? parent.strokeOpacity,
    strokeWidth:
      number('stroke-width', (value) => Math.max(0, parseLength(value, 1, diagonalReference(viewport)))) ??
      parent.strokeWidth,
    cap: text('stroke-linecap') ?? parent.cap,
    join: text('stroke-linejoin') ?? parent.join,
    miter: number('stroke-miterlimit', (value) => parseLength(value, 4)) ?? parent.miter,
    dash: text('stroke-dasharray') ?? parent.dash,
    dashOffset:
      number('stroke-dashoffset', (value) => parseLength(value, 0, diagonalReference(viewport))) ??
      parent.dashOffset,
    // icon sets contain color="currentColor", which means the inherited colour
    color: color === undefined || isCurrentColor(color) ? parent.color : color,
    visibility: text('visibility') ?? parent.visibility,
  }
}

export const isCurrentColor = (value: string): boolean => /^currentcolor$/i.test(value)

const isValidPaint = (value: string): boolean =>
  value === 'none' || value.startsWith('url(') || isCurrentColor(value) || parseColor(value) !== null

/**
 * Returns the fallback of a CSS variable, for example "teal" for `var(--accent, teal)`. Icons that follow the theme of
 * a page contain such values.
 */
const resolveCssVariable = (value: string | undefined): string | undefined =>
  (value && /^var\([^,]*,(.*)\)$/.exec(value)?.[1].trim()) || value
