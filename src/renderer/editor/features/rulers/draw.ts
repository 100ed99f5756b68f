import { canvasChrome, canvasChromeMetrics } from '../../../../shared/design/chrome.ts'
import { fontFamily, text } from '../../../../shared/design/tokens.ts'
import { labelOpacity, type RulerAxis, rulerLabel, rulerTickValues, valueToPx } from './ticks.ts'

export const RULER_THICKNESS = canvasChromeMetrics.ruler.thickness
const TICK_LENGTH = canvasChromeMetrics.ruler.tick
/** Distance from the ruler's outer edge to the baseline of its labels, in px. */
const BASELINE = 11
/**
 * Minimum space in px between the labels for the two edges of the selection. If the selection is small, they are moved
 * apart.
 */
const EDGE_LABEL_GAP = 6
const STYLE = text['body-ruler']
const FONT = `${STYLE.weight} ${STYLE.size}px ${fontFamily.sans}`

/** The extent of the selection along a ruler, in document units. */
export interface SelectionSpan {
  from: number
  to: number
}

export interface Palette {
  bg: string
  tick: string
  text: string
  band: string
  edge: string
  border: string
}

export function rulerColors(theme: 'light' | 'dark', element: Element, isDevMode: boolean): Palette {
  const at = theme === 'dark' ? 1 : 0
  const style = getComputedStyle(element)
  const own = (name: string) => style.getPropertyValue(name).trim()
  const tick = canvasChrome.rulerTick[at]
  return {
    bg: canvasChrome.rulerBg[at],
    tick,
    text: canvasChrome.rulerText[at],
    band: (isDevMode && own('--ds-color-devmode-ruler-band')) || canvasChrome.rulerSelectionBand[at],
    edge: (isDevMode && own('--ds-color-devmode-text')) || canvasChrome.rulerSelectionText[at],
    border: own('--vuzir-color-border') || tick,
  }
}

/** Resizes a canvas for the screen's pixel density. Returns its context, in which lengths are CSS pixels. */
export function resizeCanvasAndGetContext(
  surface: HTMLCanvasElement,
  width: number,
  height: number,
): CanvasRenderingContext2D | null {
  const ratio = window.devicePixelRatio || 1
  const [w, h] = [Math.max(1, Math.round(width * ratio)), Math.max(1, Math.round(height * ratio))]
  if (surface.width !== w) surface.width = w
  if (surface.height !== h) surface.height = h
  const context = surface.getContext('2d')
  context?.setTransform(ratio, 0, 0, ratio, 0, 0)
  return context
}

interface RulerOptions {
  length: number
  axis: RulerAxis
  span: SelectionSpan | null
  colors: Palette
  /** Ticks before this position, in px, aren't drawn, because the square in the corner covers them. */
  start: number
  /** The selection's edges aren't marked if they are before this position, in px. */
  edgeStart: number
}

type Context = CanvasRenderingContext2D

/** Draws a ruler. The left ruler is drawn like the top one, but rotated, so that its labels read from bottom to top. */
function drawRuler(context: Context, options: RulerOptions, isVertical: boolean) {
  const { length, axis, span, colors, start, edgeStart } = options
  /**
   * Fills a rectangle. `along` is its position in the direction of the ruler, and `across` its distance from the
   * ruler's outer edge.
   */
  const fill = (color: string, along: number, across: number, long: number, thick: number) => {
    context.fillStyle = color
    if (isVertical) context.fillRect(across, along, thick, long)
    else context.fillRect(along, across, long, thick)
  }
  const write = (label: string, along: number) => {
    if (!isVertical) return context.fillText(label, along, BASELINE)
    context.save()
    context.translate(BASELINE, along)
    context.rotate(-Math.PI / 2)
    context.fillText(label, 0, 0)
    context.restore()
  }
  if (isVertical) context.clearRect(0, 0, RULER_THICKNESS, length)
  else context.clearRect(0, 0, length, RULER_THICKNESS)
  fill(colors.bg, 0, 0, length, RULER_THICKNESS)

  context.font = FONT
  context.textAlign = 'center'
  context.textBaseline = 'alphabetic'
  const edges: { at: number; label: string; labelAt: number }[] = []
  if (span) {
    const [from, to] = [span.from - axis.origin, span.to - axis.origin]
    const [a, b] = [Math.round(valueToPx(axis, from)), Math.round(valueToPx(axis, to))]
    fill(colors.band, a, 0, Math.max(1, b - a), RULER_THICKNESS)
    const [first, last] = [rulerLabel(from), rulerLabel(to)]
    const apart = (context.measureText(first).width + context.measureText(last).width) / 2 + EDGE_LABEL_GAP
    const aside = first === last ? 0 : Math.max(0, (apart - (b - a)) / 2)
    edges.push({ at: a, label: first, labelAt: a - aside }, { at: b, label: last, labelAt: b + aside })
  }
  const places = edges.map(({ labelAt }) => labelAt)
  for (const value of rulerTickValues(axis, length)) {
    const at = Math.round(valueToPx(axis, value)) + 0.5
    if (at < start) continue
    fill(colors.tick, at - 0.5, RULER_THICKNESS - TICK_LENGTH, 1, TICK_LENGTH)
    const alpha = labelOpacity(at, places)
    if (alpha === 0) continue
    context.globalAlpha = alpha
    context.fillStyle = colors.text
    write(rulerLabel(value), at)
    context.globalAlpha = 1
  }
  for (const { at, label, labelAt } of edges) {
    if (at < edgeStart) continue
    fill(colors.edge, at, RULER_THICKNESS - TICK_LENGTH, 1, TICK_LENGTH)
    context.fillStyle = colors.edge
    write(label, labelAt + 0.5)
  }
  fill(colors.border, 0, RULER_THICKNESS - 1, length, 1)
}

export const drawTopRuler = (
  context: Context,
  length: number,
  axis: RulerAxis,
  selectionSpan: SelectionSpan | null,
  colors: Palette,
  firstTickPx: number,
): void =>
  drawRuler(
    context,
    { length, axis, span: selectionSpan, colors, start: firstTickPx, edgeStart: firstTickPx - 20 },
    false,
  )

export const drawLeftRuler = (
  context: Context,
  length: number,
  axis: RulerAxis,
  selectionSpan: SelectionSpan | null,
  colors: Palette,
): void =>
  drawRuler(
    context,
    { length, axis, span: selectionSpan, colors, start: RULER_THICKNESS, edgeStart: 0 },
    true,
  )
