/*
 * Converts CSS colours and shadows to the form that capture boxes use. Each new colour is painted
 * on one shared pixel and read back, and the result is cached by its CSS text.
 */
import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { parsePixels } from './geometry.ts'

let canvas: OffscreenCanvasRenderingContext2D | undefined
/**
 * Returns a canvas with one pixel. Painting on it converts colours from any CSS notation to RGBA. It also measures
 * text.
 */
export const canvasContext = () =>
  (canvas ??= new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!)

const hexByColor = new Map<string, string>()

export const toHexColor = (color: string): string => {
  const before = hexByColor.get(color)
  if (before !== undefined) return before
  const pixel = canvasContext()
  pixel.clearRect(0, 0, 1, 1)
  // The canvas ignores a colour it can't parse. Without this reset, the colour of the previous
  // call would stay.
  pixel.fillStyle = '#000'
  pixel.fillStyle = color
  pixel.fillRect(0, 0, 1, 1)
  const [r = 0, g = 0, b = 0, a = 0] = pixel.getImageData(0, 0, 1, 1).data
  const digits = [r, g, b, ...(a < 255 ? [a] : [])].map((byte) => byte.toString(16).padStart(2, '0'))
  const found = `#${digits.join('')}`.toUpperCase()
  hexByColor.set(color, found)
  return found
}

/**
 * Returns undefined for full transparency: "rgba(0, 0, 0, 0)" becomes "#00000000". The length
 * check keeps opaque colours such as "#FFFF00", which has no alpha digits.
 */
export const visibleColor = (color: string): string | undefined => {
  const found = toHexColor(color)
  return found.length === 9 && found.endsWith('00') ? undefined : found
}

export const parseShadows = (text: string): CaptureBox['sh'] =>
  text === 'none'
    ? []
    : text.split(/,(?![^(]*\))/).map((one) => {
        // The colour is removed before the lengths are read, so its digits can't be taken for an
        // offset.
        const color = /(?:[a-z-]+\([^)]*\)|#[\da-f]+)/i.exec(one)?.[0] ?? '#000'
        const [x = 0, y = 0, blur = 0, spread = 0] =
          one
            .replace(color, '')
            .match(/-?[\d.]+px/g)
            ?.map(parsePixels) ?? []
        return { x, y, blur, spread, color: toHexColor(color), ...(one.includes('inset') && { inset: true }) }
      })
