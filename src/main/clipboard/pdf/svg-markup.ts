import type { ColorTriple } from '../../../shared/design/color.ts'
import { rgbToHex } from '../../../shared/design/color.ts'
import type { Matrix, Point } from '../../../shared/geometry/matrix.ts'
import type { Subpath } from '../../../shared/look/paths-to-network.ts'

export interface ClipRecord {
  id: number
  paths: readonly Subpath[]
  evenOdd: boolean
}

/** A group around painted elements: a clip, or an opacity that applies to all of them together. */
export type SurroundingGroup = ClipRecord | { opacity: number }

export interface PaintedElement {
  /** The groups around the element, from the outermost to the innermost */
  clips: readonly SurroundingGroup[]
  el: string
}

/**
 * Largest coordinate that is written. Larger values are errors in the file, and JavaScript would write them with an
 * exponent.
 */
const MAX_COORDINATE = 1e12

/** Formats a number for SVG, rounded to three decimal places. */
export function formatNumber(value: number): string {
  if (Number.isNaN(value)) return '0'
  return String(Math.round(Math.max(-MAX_COORDINATE, Math.min(MAX_COORDINATE, value)) * 1000) / 1000 + 0)
}

export const rgbHex = ([r, g, b]: ColorTriple): string => rgbToHex({ r, g, b })

/**
 * Formats a matrix for SVG with nine significant digits. Three decimal places, as for other numbers, would be too few:
 * a gradient's own coordinates may be a thousand times as large as the page.
 */
export const formatMatrix = (m: Matrix): string =>
  `matrix(${[m.m00, m.m10, m.m01, m.m11, m.m02, m.m12].map((part) => Number(part.toPrecision(9))).join(' ')})`

export function toPathData(
  subpaths: readonly Subpath[],
  format: (value: number) => string = formatNumber,
): string {
  const at = ({ x, y }: Point) => `${format(x)} ${format(y)}`
  return subpaths
    .map(({ start, segs, closed }) => {
      const drawn = segs.map(({ c1, c2, p }) => (c1 && c2 ? `C${at(c1)} ${at(c2)} ${at(p)}` : `L${at(p)}`))
      return `M${at(start)}${drawn.join('')}${closed ? 'Z' : ''}`
    })
    .join('')
}

/** Creates the SVG document. Consecutive elements with the same clips share the same groups. */
export function createSvgDocument(
  size: { w: number; h: number },
  defs: readonly string[],
  painted: readonly PaintedElement[],
): string {
  const parts: string[] = []
  let open: readonly SurroundingGroup[] = []
  const turnTo = (clips: readonly SurroundingGroup[]) => {
    let shared = 0
    while (shared < open.length && open[shared] === clips[shared]) shared++
    parts.push('</g>'.repeat(open.length - shared))
    for (const one of clips.slice(shared))
      parts.push(
        'id' in one ? `<g clip-path="url(#c${one.id})">` : `<g opacity="${formatNumber(one.opacity)}">`,
      )
    open = clips
  }
  for (const { clips, el } of painted) {
    turnTo(clips)
    parts.push(el)
  }
  turnTo([])
  const definitions = defs.length > 0 ? `<defs>${defs.join('')}</defs>` : ''
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${formatNumber(size.w)} ${formatNumber(size.h)}">${definitions}${parts.join('')}</svg>`
}
