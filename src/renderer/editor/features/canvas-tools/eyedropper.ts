import type { EnginePixels } from '../../../../../engine/index.ts'
import { rgbToHex, rgbToHsl, rgbToHsv } from '../../../../shared/design/color.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { colorFormat, showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/** Channels from 0 to 1. */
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

const byte = (channel: number) => Math.round(Math.min(1, Math.max(0, channel)) * 255)
const percent = (share: number) => `${Math.round(share * 100)}%`
const degrees = (hue: number) => `${Math.round(hue) % 360}°`

export function formatColor(color: Rgb, format: string): string {
  const bytes = [color.r, color.g, color.b].map(byte).join(', ')
  if (format === 'rgb') return bytes
  if (format === 'css') return `rgb(${bytes})`
  if (format === 'hsl') {
    const { h, s, l } = rgbToHsl(color)
    return [degrees(h), percent(s), percent(l)].join(', ')
  }
  if (format === 'hsb') {
    const { h, s, v } = rgbToHsv(color)
    return [degrees(h), percent(s), percent(v)].join(', ')
  }
  return rgbToHex(color).toUpperCase()
}

/** The canvas's own pixels around one of its points; the point's pixel stands in the middle. */
export function canvasPixelsAround(
  ed: EditorController,
  x: number,
  y: number,
  size: number,
): EnginePixels | null {
  const camera = ed.engine.getCamera()
  if (!(camera.zoom > 0)) return null
  const ratio = window.devicePixelRatio || 1
  const unit = 1 / (camera.zoom * ratio)
  const snapped = (px: number) => Math.floor(px * ratio) / ratio
  const before = Math.floor(size / 2) * unit
  const side = unit * size
  return ed.engine.renderRegionPixels({
    x: (snapped(x) - camera.x) / camera.zoom - before,
    y: (snapped(y) - camera.y) / camera.zoom - before,
    w: side,
    h: side,
    width: size,
    height: size,
  })
}

const colorIn = ({ pixels }: EnginePixels, at: number): Rgb => {
  const [r = 0, g = 0, b = 0] = pixels.subarray(at * 4, at * 4 + 3)
  return { r: r / 255, g: g / 255, b: b / 255 }
}

export const middleColor = (pixels: EnginePixels): Rgb =>
  colorIn(pixels, Math.floor(pixels.height / 2) * pixels.width + Math.floor(pixels.width / 2))

export function canvasColorAt(ed: EditorController, x: number, y: number): Rgb | null {
  const pixel = canvasPixelsAround(ed, x, y, 1)
  return pixel?.width ? colorIn(pixel, 0) : null
}

/** Picked colours come from pixels: what gives the same pixel is the same colour. */
const same = (a: Rgb, b: Rgb) => byte(a.r) === byte(b.r) && byte(a.g) === byte(b.g) && byte(a.b) === byte(b.b)

const opaque = (value: unknown): value is Rgb => {
  const color = value as (Rgb & { a?: number }) | null
  return typeof color?.r === 'number' && typeof color.g === 'number' && (color.a ?? 1) >= 1
}

/** The variable, else the fill style, that a colour stands for in this file. */
export function matchColor({ engine }: EditorController, color: Rgb): ColorMatch | null {
  for (const { id, name, resolvedType } of engine.variables(null, { includeRemote: true })) {
    if (resolvedType !== 'COLOR') continue
    const value = engine.resolveVariable(id)
    if (opaque(value) && same(value, color)) return { kind: 'variable', id, name }
  }
  for (const { id, name } of engine.styles('FILL', { includeRemote: true })) {
    const paints = engine.readNode(id, { fields: ['fillPaints'] })?.fillPaints ?? []
    const [paint, ...more] = paints.filter(({ visible }) => visible !== false)
    if (more.length > 0 || paint?.type !== 'SOLID' || (paint.opacity ?? 1) < 1) continue
    if (opaque(paint.color) && same(paint.color, color)) return { kind: 'style', id, name }
  }
  return null
}

const firstSolid = (paints: readonly { type?: string }[]) => {
  const at = paints.findIndex(({ type }) => type === 'SOLID')
  return at < 0 ? paints.length : at
}

/** Gives the selection a picked colour; without one, or while inspecting, the clipboard gets it. */
export function applyPickedColor(ed: EditorController, color: Rgb): void {
  const { engine, selection } = ed
  if (selection.length === 0 || ed.ui.get().mode === 'dev') {
    const text = formatColor(color, colorFormat())
    navigator.clipboard?.writeText(text).catch(() => {})
    showToast({ message: t('Copied {color} to clipboard', { color: text }) })
    return
  }
  const match = matchColor(ed, color)
  if (match?.kind === 'style')
    return void engine.command('APPLY_STYLE', { refs: selection, style: match.id, target: 'FILL' })
  const solid = {
    type: 'SOLID',
    color: { ...color, a: 1 },
    opacity: 1,
    visible: true,
    blendMode: 'NORMAL',
  } as const
  ed.batch(match ? 'Apply variable' : 'Pick color', () => {
    for (const { guid, fillPaints = [] } of engine.readNodes(selection, { fields: ['fillPaints'] })) {
      const at = firstSolid(fillPaints)
      const paints = [...fillPaints]
      paints[at] = fillPaints[at] ? { ...fillPaints[at], color: solid.color } : solid
      // a paint that follows another variable would keep that one's colour
      if (!match) delete paints[at].colorVar
      engine.setProps([guid], { fillPaints: paints })
      if (match)
        engine.command('BIND_VARIABLE', {
          refs: [guid],
          target: `fillPaints[${at}].color`,
          variable: match.id,
        })
    }
  })
}
