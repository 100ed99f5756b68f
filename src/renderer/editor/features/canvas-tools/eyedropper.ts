import type { EnginePixels } from '../../../../../engine/index.ts'
import { rgbToHex, rgbToHsl, rgbToHsv } from '../../../../shared/design/color.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { colorVariableId } from '../../../../shared/variables/records.ts'
import { copyTextWithToast, preferredColorFormat } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/** A colour with channels from 0 to 1. */
export interface Rgb {
  r: number
  g: number
  b: number
}
export interface ColorMatch {
  kind: 'variable' | 'style'
  id: string
  name: string
}

const toByte = (channel: number) => Math.round(Math.min(1, Math.max(0, channel)) * 255)
const formatPercent = (share: number) => `${Math.round(share * 100)}%`
const formatDegrees = (hue: number) => `${Math.round(hue) % 360}°`

export function formatColor(color: Rgb, format: string): string {
  const bytes = [color.r, color.g, color.b].map(toByte).join(', ')
  if (format === 'rgb') return bytes
  if (format === 'css') return `rgb(${bytes})`
  if (format === 'hsl') {
    const { h, s, l } = rgbToHsl(color)
    return [formatDegrees(h), formatPercent(s), formatPercent(l)].join(', ')
  }
  if (format === 'hsb') {
    const { h, s, v } = rgbToHsv(color)
    return [formatDegrees(h), formatPercent(s), formatPercent(v)].join(', ')
  }
  return rgbToHex(color).toUpperCase()
}

/** Renders a square of the canvas, `pixelsAcross` device pixels wide, with the pixel at (x, y) in the middle. */
export function renderPixelsAround(
  ed: EditorController,
  canvasX: number,
  canvasY: number,
  pixelsAcross: number,
): EnginePixels | null {
  const camera = ed.engine.getCamera()
  if (!(camera.zoom > 0)) return null
  const ratio = window.devicePixelRatio || 1
  const unit = 1 / (camera.zoom * ratio)
  const snapped = (px: number) => Math.floor(px * ratio) / ratio
  const before = Math.floor(pixelsAcross / 2) * unit
  const side = unit * pixelsAcross
  return ed.engine.renderRegionPixels({
    x: (snapped(canvasX) - camera.x) / camera.zoom - before,
    y: (snapped(canvasY) - camera.y) / camera.zoom - before,
    w: side,
    h: side,
    width: pixelsAcross,
    height: pixelsAcross,
  })
}

const pixelColorAt = ({ pixels }: EnginePixels, pixelIndex: number): Rgb => {
  const [r = 0, g = 0, b = 0] = pixels.subarray(pixelIndex * 4, pixelIndex * 4 + 3)
  return { r: r / 255, g: g / 255, b: b / 255 }
}

export const middlePixelColor = (pixels: EnginePixels): Rgb =>
  pixelColorAt(pixels, Math.floor(pixels.height / 2) * pixels.width + Math.floor(pixels.width / 2))

export function canvasColorAt(ed: EditorController, x: number, y: number): Rgb | null {
  const pixel = renderPixelsAround(ed, x, y, 1)
  return pixel?.width ? pixelColorAt(pixel, 0) : null
}

/** Compares colours as 8-bit values, because picked colours come from pixels. */
const isSameColor = (a: Rgb, b: Rgb) =>
  toByte(a.r) === toByte(b.r) && toByte(a.g) === toByte(b.g) && toByte(a.b) === toByte(b.b)

const isOpaqueColor = (value: unknown): value is Rgb => {
  const color = value as (Rgb & { a?: number }) | null
  return typeof color?.r === 'number' && typeof color.g === 'number' && (color.a ?? 1) >= 1
}

/**
 * Whether a variable or a fill style has this colour. The value of a variable can depend on the mode, so the mode of
 * the layer `contextLayerId` applies.
 */
function resolvesToColor(
  { engine }: EditorController,
  { kind, id }: ColorMatch,
  color: Rgb,
  contextLayerId?: string,
): boolean {
  const isIt = (value: unknown) => isOpaqueColor(value) && isSameColor(value, color)
  if (kind === 'variable') return isIt(engine.resolveVariable(id, contextLayerId))
  const paints = engine.readNode(id, { fields: ['fillPaints'] })?.fillPaints ?? []
  const [paint, ...more] = paints.filter(({ visible }) => visible !== false)
  if (more.length > 0 || paint?.type !== 'SOLID' || (paint.opacity ?? 1) < 1) return false
  const variable = colorVariableId(paint)
  return isIt((variable && engine.resolveVariable(variable, contextLayerId)) ?? paint.color)
}

/**
 * Returns the variable or else the fill style that has exactly this colour, or null. `contextLayerId` is the layer
 * whose variable modes apply.
 */
export function findMatchingVariableOrStyle(
  ed: EditorController,
  color: Rgb,
  contextLayerId?: string,
): ColorMatch | null {
  const { engine } = ed
  for (const { id, name, resolvedType } of engine.variables(null, { includeRemote: true })) {
    const match = { kind: 'variable', id, name } as const
    if (resolvedType === 'COLOR' && resolvesToColor(ed, match, color, contextLayerId)) return match
  }
  for (const { id, name } of engine.styles('FILL', { includeRemote: true })) {
    const match = { kind: 'style', id, name } as const
    if (resolvesToColor(ed, match, color, contextLayerId)) return match
  }
  return null
}

const firstSolidIndex = (paints: readonly { type?: string }[]) => {
  const at = paints.findIndex(({ type }) => type === 'SOLID')
  return at < 0 ? paints.length : at
}

/**
 * Fills the selected layers with a picked colour. If nothing is selected, or in Dev Mode, copies the colour to the
 * clipboard.
 */
export function applyOrCopyPickedColor(ed: EditorController, color: Rgb): void {
  const { engine, selection } = ed
  if (selection.length === 0 || ed.ui.get().mode === 'dev') {
    const text = formatColor(color, preferredColorFormat())
    return void copyTextWithToast(text, t('Copied {color} to clipboard', { color: text }))
  }
  const match = findMatchingVariableOrStyle(ed, color, selection[0])
  const solid = {
    type: 'SOLID',
    color: { ...color, a: 1 },
    opacity: 1,
    visible: true,
    blendMode: 'NORMAL',
  } as const
  const step = match ? (match.kind === 'style' ? 'Apply style' : 'Apply variable') : 'Pick color'
  ed.batch(step, () => {
    for (const { guid, fillPaints = [] } of engine.readNodes(selection, { fields: ['fillPaints'] })) {
      const follows = match && resolvesToColor(ed, match, color, guid)
      if (follows && match.kind === 'style') {
        engine.command('APPLY_STYLE', { refs: [guid], style: match.id, target: 'FILL' })
        continue
      }
      const at = firstSolidIndex(fillPaints)
      const paints = [...fillPaints]
      paints[at] = fillPaints[at] ? { ...fillPaints[at], color: solid.color } : solid
      // Unbind the paint from its previous variable, which would override the picked colour.
      if (!follows) delete paints[at].colorVar
      engine.setProps([guid], { fillPaints: paints })
      if (follows)
        engine.command('BIND_VARIABLE', {
          refs: [guid],
          target: `fillPaints[${at}].color`,
          variable: match.id,
        })
    }
  })
}
