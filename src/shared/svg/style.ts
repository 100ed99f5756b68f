import type { Declarations } from './css.ts'
import { diagonal, num, type Size, share } from './values.ts'

/** What an element hands down to its children. */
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
  color: 'black',
  visibility: 'visible',
}

export function styleOf(declared: Declarations, parent: Style, viewport: Size): Style {
  const text = (property: string) => {
    const value = declared.get(property)
    return value === 'inherit' ? undefined : value
  }
  const number = (property: string, read: (value: string) => number) => {
    const value = text(property)
    return value === undefined ? undefined : read(value)
  }
  const color = text('color')
  return {
    fill: text('fill') ?? parent.fill,
    fillOpacity: number('fill-opacity', share) ?? parent.fillOpacity,
    fillRule: text('fill-rule') ?? parent.fillRule,
    stroke: text('stroke') ?? parent.stroke,
    strokeOpacity: number('stroke-opacity', share) ?? parent.strokeOpacity,
    strokeWidth:
      number('stroke-width', (value) => Math.max(0, num(value, 1, diagonal(viewport)))) ?? parent.strokeWidth,
    cap: text('stroke-linecap') ?? parent.cap,
    join: text('stroke-linejoin') ?? parent.join,
    miter: number('stroke-miterlimit', (value) => num(value, 4)) ?? parent.miter,
    dash: text('stroke-dasharray') ?? parent.dash,
    // icon sets write color="currentColor", which says nothing new
    color: color === undefined || isCurrentColor(color) ? parent.color : color,
    visibility: text('visibility') ?? parent.visibility,
  }
}

export const isCurrentColor = (value: string): boolean => value === 'currentColor' || value === 'currentcolor'
