/*
 * Turns one painted path and its graphics state into a single SVG path element.
 */
import type { Subpath } from '../../../shared/look/paths-to-network.ts'
import { type GraphicsState, meanScale } from './state.ts'
import { formatNumber, toPathData } from './svg-markup.ts'

const CAPS = ['', 'round', 'square']
const JOINS = ['', 'round', 'bevel']

interface PathPaint {
  /** The fill as an SVG attribute, for example "#ff0000" or "url(#g1)"; null if the path isn't filled */
  fill: string | null
  /** The stroke as an SVG attribute; null if the path isn't stroked */
  stroke: string | null
  evenOdd: boolean
}

export function createPathElement(
  subpaths: readonly Subpath[],
  gs: GraphicsState,
  { fill, stroke, evenOdd }: PathPaint,
): string {
  const attributes: string[] = []
  const write = (name: string, value: string | number) => attributes.push(`${name}="${value}"`)
  // SVG fills a path with black when the attribute is missing, so an unfilled path must say
  // "none".
  write('fill', fill ?? 'none')
  if (fill && gs.fillAlpha < 1) write('fill-opacity', formatNumber(gs.fillAlpha))
  if (fill && evenOdd) write('fill-rule', 'evenodd')
  if (stroke) {
    // The line width and dashes are stored before the matrix is applied. A matrix that scales by 2
    // and 8 gives a factor of 4, so a width of 3 becomes 12.
    const k = meanScale(gs.ctm)
    write('stroke', stroke)
    // A width of 0 means the thinnest line in a PDF but no line in SVG.
    write('stroke-width', gs.lw > 0 ? formatNumber(gs.lw * k) : 1)
    if (gs.strokeAlpha < 1) write('stroke-opacity', formatNumber(gs.strokeAlpha))
    if (CAPS[gs.cap]) write('stroke-linecap', CAPS[gs.cap])
    if (JOINS[gs.join]) write('stroke-linejoin', JOINS[gs.join])
    // SVG assumes a limit of 4, while a PDF starts with 10, so even an unchanged state needs the
    // attribute.
    if (gs.join === 0 && gs.miter !== 4) write('stroke-miterlimit', formatNumber(gs.miter))
    if (gs.dash.some((length) => length > 0))
      write('stroke-dasharray', gs.dash.map((length) => formatNumber(length * k)).join(' '))
  }
  return `<path d="${toPathData(subpaths)}" ${attributes.join(' ')}/>`
}
